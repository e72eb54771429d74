/*
 * Serves the two REST operations by which a session reserves a block of object ids and returns it.
 * Each handler makes an IdReservation for its one call. Begin reads the parameters and checks the
 * layer, the table does the work, and CheckStore turns a failure there into an answer.
 */
#include "edit/edit_answers.h"
#include "edit/edit_parameters.h"
#include "edit/handlers.h"
#include "edit/rows/edit_steps.h"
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

  void Reserve();
  void Return();

 private:
  const GraphicFeatureLayer& Begin(const ParameterTable<ReservationParameters>& keys);
  void CheckStore(HRESULT result) const;

  ServiceCall& m_call;
  const char* m_method;
  const ServerAndRestLogReporter m_reporter;
  // Empty until Begin has filled it, so Reserve and Return must call Begin before they use it.
  ReservationParameters m_parameters;
};

void IdReservation::Reserve() {
  const GraphicFeatureLayer& layer = Begin(kReserveParameters);
  if (m_parameters.sessionId.empty()) {
    Fail(m_reporter.RefuseWithStatus(400, "Invalid request: sessionId is missing."));
  }
  IdRange ids;
  const ComPtr<ITable> table = OpenTable(layer, m_method, {.gdbVersion = m_parameters.gdbVersion});
  // `ids` may be used only after CheckStore has let the result through.
  CheckStore(GuardedOut(&ids, [&] { return table->ReserveIds(m_parameters.sessionId, m_parameters.requestedCount); }));
  const auto answer = MakeJSONObject();
  answer->Put("firstObjectId", ids.first);
  // The count comes from the range that the table returned, not from requestedCount.
  answer->Put("allocatedCount", ids.count);
  AnswerDocument(m_call.response, answer);
}

void IdReservation::Return() {
  const GraphicFeatureLayer& layer = Begin(kReturnParameters);
  const ComPtr<ITable> table = OpenTable(layer, m_method, {.gdbVersion = m_parameters.gdbVersion});
  CheckStore(Guarded([&] { table->ReturnIds(m_parameters.sessionId, m_parameters.startingId); }));
  AnswerDocument(m_call.response, R"({"success":true})");
}

// The caller's table of keys decides which parameters are read, which lets both operations share
// these checks.
const GraphicFeatureLayer& IdReservation::Begin(const ParameterTable<ReservationParameters>& keys) {
  keys.Read(m_call.request.input, &m_parameters);
  const GraphicFeatureLayer& layer = GetDataTable(m_call);
  if (!layer.versioning.supportsOidReservation) Fail(m_reporter.RefuseWithStatus(400, kNoIdReservation));
  // A layer must support edits by global id as well, even though only object ids are handled here.
  if (!layer.versioning.supportsApplyEditsWithGlobalIds) Fail(m_reporter.RefuseWithStatus(400, kNoEditsByGlobalId));
  return layer;
}

void IdReservation::CheckStore(HRESULT result) const {
  if (Succeeded(result)) return;
  String words;
  // LogFailure is called for the words it fills in, which become the text of the answer; the code
  // of the answer is the original `result`.
  Ignore(LogFailure(result, m_method, &words));
  Fail(AnswerError(m_call.response, 400, words, {.code = result}));
}

}  // namespace

void HandleREST_ReserveObjectIds(ServiceCall& call) {
  IdReservation(call, "GraphicOrvane::HandleREST_ReserveObjectIds").Reserve();
}

void HandleREST_ReturnObjectIds(ServiceCall& call) {
  IdReservation(call, "GraphicOrvane::HandleREST_ReturnObjectIds").Return();
}

}  // namespace orvane
