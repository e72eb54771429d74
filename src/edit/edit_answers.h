#pragma once

#include <functional>
#include <string_view>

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
// report gives E_ANSWERED, and the first one stays.
class EditAnswers {
 public:
  // Answers directly. `method` is for the log and must outlive it.
  EditAnswers(ServiceCall& call, std::string_view method) : m_call(call), m_method(method) {}

  // For operations that run as jobs, once the checks are passed that their submission has made too.
  void UseResultFileInJob();

  // `write` writes one whole document.
  HRESULT WriteEditResponse(const std::function<void(JSONWriter&)>& write) const;

  // With the thread's error information. A failure that is answered already stays as it is.
  HRESULT ReportErrorCode(HRESULT failure) const;
  // A client's text is an argument, never the format.
  HRESULT RefuseWithText(int32_t status, LogText text, const auto&... arguments) const {
    return Report(status, text.With(arguments...), {});
  }
  HRESULT ReportErrorList(int32_t status, HRESULT failure, std::vector<String> details) const;
  // After the engine has failed: 400 with the rows that did, else the engine's words with 409 or 500.
  HRESULT ReportEditFailure(HRESULT failure, EditErrors errors) const;

  bool HasReported() const { return m_call.response.Answered(); }
  std::string_view Method() const { return m_method; }

 private:
  HRESULT Report(int32_t code, std::string_view message, ErrorDetails more) const;
  HRESULT NameResultFile(ResultFile* file) const;

  ServiceCall& m_call;
  std::string_view m_method;
  bool m_toResultFile = false;
};

// 409 where the state of the version or session is in the way, as a lock of another session.
int32_t StatusOfEdit(HRESULT failure, int32_t otherwise);

// Both answer their refusal. Dates in an unknown zone may only come from a client that says it knows.
HRESULT CheckTimeReference(const GraphicFeatureLayer& layer, const EditParameters& parameters,
                           const EditAnswers& answers);
HRESULT CheckLayerEditable(const GraphicFeatureLayer& layer, const EditAnswers& answers);

}  // namespace orvane
