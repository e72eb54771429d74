#include "edit/edit_answers.h"
#include "edit/edit_parameters.h"
#include "edit/handlers.h"
#include "geodatabase/table.h"
#include "layer/versioned_table.h"
#include "request/answers.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

// A block of object ids that a session takes from the layer of the address, or hands back.
class IdReservation {
 public:
  IdReservation(ServiceCall& call, const char* method) : m_call(call), m_method(method), m_reporter(call, method) {}

  HRESULT Reserve();
  HRESULT Return();

 private:
  HRESULT Begin(const ParameterTable<ReservationParameters>& keys);
  HRESULT OpenTable(ITable** table) const;
  HRESULT ReportRefusal(HRESULT failure) const;

  ServiceCall& m_call;
  const char* m_method;
  const ServerAndRestLogReporter m_reporter;
  ReservationParameters m_parameters;
  GraphicFeatureLayer* m_layer = nullptr;
};

HRESULT IdReservation::Reserve() {
  RETURN_IF_FAILED(Begin(kReserveParameters));
  if (m_parameters.sessionId.empty()) return m_reporter.RefuseWithStatus(400, "Invalid request: sessionId is missing.");
  ComPtr<ITable> table;
  RETURN_IF_FAILED(OpenTable(table.Out()));
  int64_t first = 0, count = 0;
  const HRESULT reserved = table->ReserveIds(m_parameters.sessionId, m_parameters.requestedCount, &first, &count);
  if (Failed(reserved)) return ReportRefusal(reserved);
  const auto answer = MakeJSONObject();
  answer->Put("firstObjectId", first);
  answer->Put("allocatedCount", count);
  return AnswerDocument(m_call.response, answer);
}

HRESULT IdReservation::Return() {
  RETURN_IF_FAILED(Begin(kReturnParameters));
  ComPtr<ITable> table;
  RETURN_IF_FAILED(OpenTable(table.Out()));
  const HRESULT returned = table->ReturnIds(m_parameters.sessionId, m_parameters.startingId);
  if (Failed(returned)) return ReportRefusal(returned);
  return AnswerDocument(m_call.response, R"({"success":true})");
}

HRESULT IdReservation::Begin(const ParameterTable<ReservationParameters>& keys) {
  RETURN_IF_FAILED(keys.Read(m_call.request.input, &m_parameters));
  RETURN_IF_FAILED(GetDataTable(m_call, &m_layer));
  if (!m_layer->versioning.supportsOidReservation) {
    return m_reporter.RefuseWithStatus(400, kNoIdReservation);
  }
  if (!m_layer->versioning.supportsApplyEditsWithGlobalIds) {
    return m_reporter.RefuseWithStatus(400, kNoEditsByGlobalId);
  }
  return S_OK;
}

HRESULT IdReservation::OpenTable(ITable** table) const {
  return GetTableInVersionAndMoment(*m_layer, m_method, m_parameters.gdbVersion, -1, table);
}

HRESULT IdReservation::ReportRefusal(HRESULT failure) const {
  String words;
  Ignore(LogFailure(failure, m_method, &words));
  return AnswerError(m_call.response, 400, words, {.code = failure});
}

}  // namespace

HRESULT HandleREST_ReserveObjectIds(ServiceCall& call) {
  return IdReservation(call, "GraphicOrvane::HandleREST_ReserveObjectIds").Reserve();
}

HRESULT HandleREST_ReturnObjectIds(ServiceCall& call) {
  return IdReservation(call, "GraphicOrvane::HandleREST_ReturnObjectIds").Return();
}

}  // namespace orvane
