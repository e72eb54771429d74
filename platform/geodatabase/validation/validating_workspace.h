/*
 * Declares a workspace that can also act as IValidation. The file decides whether it does, so
 * Answers is overridden too, and the calls that write error rows themselves share CheckWrites as
 * their guard.
 */
#pragma once

#include "geodatabase/store/store.h"
#include "geodatabase/validation.h"

namespace kelvo {

// What a workspace answers when its file has the error tables.
class ValidatingWorkspace : public Object<IWorkspace, IValidation> {
 public:
  using Object::Object;

  bool Answers(const Guid& iid) override;

  ComPtr<ITable> GetErrorTable(ErrorType type) override;
  EvaluationResult Evaluate(const Evaluation& what) override;
  std::vector<ReviewResult> WriteReviewErrors(std::span<const ReviewError> errors) override;
  void SetException(IRow* error, bool on) override;
  void SetResolved(IRow* error, bool on) override;
  void CopyLevels(ErrorType type, std::span<const FloorLayer> layers) override;

 private:
  void CheckWrites();
};

}  // namespace kelvo
