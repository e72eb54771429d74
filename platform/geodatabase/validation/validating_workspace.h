#pragma once

#include "com/work.h"
#include "geodatabase/store/workspace_object.h"
#include "geodatabase/validation.h"

namespace kelvo {

// What a workspace answers when its file has the error tables.
class ValidatingWorkspace : public Object<Workspace, IValidation> {
 public:
  using Object::Object;

  bool Answers(const Guid& iid) override;

  HRESULT GetErrorTable(ErrorType type, ITable** table) noexcept override;
  HRESULT Evaluate(const Evaluation& what, EvaluationResult* result) noexcept override;
  HRESULT WriteReviewErrors(std::span<const ReviewError> errors, std::vector<ReviewResult>* results) noexcept override;
  HRESULT SetException(IRow* error, bool on) noexcept override;
  HRESULT SetResolved(IRow* error, bool on) noexcept override;
  HRESULT CopyLevels(ErrorType type, std::span<const FloorLayer> layers) noexcept override;

 private:
  HRESULT Write(const Work<void()>& work) noexcept;
};

}  // namespace kelvo
