#pragma once

#include <string_view>

#include "com/work.h"
#include "edit/edit_errors.h"
#include "module/log.h"
#include "service/service_call.h"

// The answers and refusals that the REST edits share.
namespace orvane {

class GraphicFeatureLayer;
struct EditParameters;

inline constexpr char kNoEditsByGlobalId[] = "Invalid request: the layer does not support applyEdits with globalId.";
inline constexpr char kNoIdReservation[] = "Invalid request: the layer does not support object id reservation.";

// How an edit answers: directly, or inside a job through a result file whose address becomes the job's answer. Every
// refusal throws E_ANSWERED, and the first one stays.
class EditAnswers {
 public:
  // Answers directly. `method` is for the log and must outlive it.
  EditAnswers(ServiceCall& call, std::string_view method) : m_call(call), m_method(method) {}

  // For operations that run as jobs, once the checks are passed that their submission has made too.
  void UseResultFileInJob();

  // `write` writes one whole document.
  void WriteEditResponse(const Work<void(JSONWriter&)>& write) const;

  // A failure of `work` is answered, with what each of `details` returns. One that is answered already stays as it is.
  decltype(auto) Answering(const auto& work, const auto&... details) const {
    try {
      return work();
    } catch (...) {
      Report(ResultOfException(), {}, {.details = {details()...}});
    }
  }
  // A client's text is an argument, never the format.
  [[noreturn]] void RefuseWithText(int32_t status, LogText text, const auto&... arguments) const {
    Report(status, text.With(arguments...), {});
  }
  [[noreturn]] void ReportErrorList(int32_t status, HRESULT failure, std::vector<String> details) const;
  // After the engine has failed: 400 with the rows that did, else the engine's words with 409 or 500.
  [[noreturn]] void ReportEditFailure(HRESULT failure, EditErrors errors) const;

  bool HasReported() const { return m_call.response.Answered(); }
  std::string_view Method() const { return m_method; }

 private:
  // With the thread's error information.
  [[noreturn]] void Report(int32_t code, std::string_view message, ErrorDetails more) const;
  ResultFile NameResultFile() const;

  ServiceCall& m_call;
  std::string_view m_method;
  bool m_toResultFile = false;
};

// Both answer their refusal. Dates in an unknown zone may only come from a client that says it knows.
void CheckTimeReference(const GraphicFeatureLayer& layer, const EditParameters& parameters, const EditAnswers& answers);
void CheckLayerEditable(const GraphicFeatureLayer& layer, const EditAnswers& answers);

}  // namespace orvane
