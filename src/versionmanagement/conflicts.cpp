// Looking at the conflicts of the last reconcile, and marking those that were looked at.

#include "base/markup.h"
#include "json/writer.h"
#include "versionmanagement/handlers.h"
#include "versionmanagement/parameter_readers.h"

namespace orvane::versions {

struct ConflictsParameters : SessionParameters {
  ComPtr<ISpatialReference> outSR;
};

struct InspectParameters : SessionParameters {
  struct Mark {
    int32_t layerId = 0;
    int64_t objectId = 0;
    String note;
  };

  // A request that only lists rows marks them as inspected.
  bool setInspected = true, inspectAll = false;
  std::vector<Mark> marks;
};

namespace {

constexpr ParameterKey<ConflictsParameters> kConflictsKeys[] = {
    {c_sessionId, Plain<&ConflictsParameters::sessionId>, Need::Exact},
    {c_outSR, Plain<&ConflictsParameters::outSR>, Need::Exact},
    kOtherKey<ConflictsParameters>,
};

// [{"layerId", "features": [{"objectId", "note"}]}]. A failure names the inner key.
void ReadMarks(InspectParameters& parameters, std::string_view name) {
  // A reference to badKey, set in the same expression that reads each value. When a read fails, it
  // is left naming the key that was being read.
  std::string_view& key = parameters.badKey;
  for (const auto& layer : TakeList<ComPtr<IJSONObject>>(parameters.input, key = name)) {
    // One mark serves the whole layer: layerId stays while each feature overwrites objectId and
    // note, and push_back stores a copy. Layer 2 with the objects 7 and 9 gives the marks (2, 7)
    // and (2, 9).
    InspectParameters::Mark mark;
    mark.layerId = TakeMember<int32_t>(layer, key = c_layerId);
    for (const auto& feature : TakeList<ComPtr<IJSONObject>>(layer, key = c_features)) {
      mark.objectId = TakeMember<int64_t>(feature, key = c_objectId);
      mark.note = TakeMember<String>(feature, key = c_note);
      // The kind is tested as well, so a note that is not a JSON text is refused. The key still
      // names the note at this point.
      if (feature->Kind(c_note) != JSONKind::text || !IsSafeText(mark.note)) Fail(E_PARAMETER_VALUE);
      parameters.marks.push_back(mark);
    }
  }
  // Reached only when the whole list was read, so no key is left to blame.
  key = {};
}

constexpr ParameterName kMarkNames[] = {{c_objectId}, {c_note}};
constexpr ParameterName kLayerMarkNames[] = {{c_layerId}, {c_features, kMarkNames}};

constexpr ParameterKey<InspectParameters> kInspectKeys[] = {
    {c_sessionId, Plain<&InspectParameters::sessionId>, Need::Required},
    {"setInspected", Plain<&InspectParameters::setInspected>, Need::Exact},
    {"inspectAll", Plain<&InspectParameters::inspectAll>, Need::Exact},
    {c_conflicts, Throwing<ReadMarks>, Need::Exact, kLayerMarkNames},
};

// Goes in the order of the request and stops at the first failure; the marks set before it are not
// taken back here.
void MarkRows(const VersionOperation& operation, const InspectParameters& parameters) {
  for (const InspectParameters::Mark& mark : parameters.marks) {
    const ComPtr<ITable> table = Checked(
        [&] { return operation.call.server.Tables().Open(mark.layerId, operation.workspace); },
        [&](HRESULT failure) {
          return failure == E_NO_SUCH_LAYER ? operation.ReportPlainly(failure, "Find dataset by layer id failure",
                                                                      Format("layerId %d", mark.layerId))
                                            : operation.ReportPlainly(failure, "Open dataset failure");
        });
    const HRESULT set = Guarded([&] { SetInspected(table, mark.objectId, parameters.setInspected, mark.note); });
    if (Failed(set)) {
      // The layer and object are named only when the row has no conflict; other failures are
      // reported without them.
      const String row = Format("layerId %d, objectId %d", mark.layerId, mark.objectId);
      Fail(operation.ReportPlainly(set, "Set conflict inspected failure", set == E_NO_CONFLICT ? row : ""));
    }
  }
}

// Goes by the classes that have conflicts. Rows and notes listed in the request are not looked at.
void MarkAll(const VersionOperation& operation, bool inspected) {
  const std::vector<ConflictClass> classes =
      operation.Check([&] { return operation.version->GetConflicts(); }, "GetConflictClasses failure");
  for (const ConflictClass& conflicts : classes) {
    const ComPtr<ITable> table = operation.CheckPlainly(
        [&] { return operation.workspace->OpenTable(conflicts.dataset); }, "Open dataset failure");
    operation.CheckPlainly([&] { SetAllInspected(table, inspected); }, "Set all conflicts inspected failure");
  }
}

}  // namespace

constinit const ParameterTable<ConflictsParameters> kConflictsParameters = TableOf<kConflictsKeys>;
constinit const ParameterTable<InspectParameters> kInspectConflictsParameters = TableOf<kInspectKeys>;

void HandleREST_ConflictsOperation(Call& call) {
  VersionOperation operation(call);
  const ConflictsParameters parameters = operation.Begin(kConflictsParameters);
  operation.OpenByGuid();
  operation.RefuseDefault();
  operation.JoinAsReader();

  JSONWriter writer;
  writer.StartObject();
  writer.StartArray(c_conflicts);
  // ConflictResponse writes bare elements, so the array must be open by now. The document is sent
  // only at the end, so a failure part way sends none of it.
  operation.CheckPlainly([&] { ConflictResponse(operation, parameters.outSR, writer); }, "ConflictResponse failure");
  writer.EndArray();
  writer.EndObject();
  operation.End();
  AnswerDocument(call.response, writer);
}

void HandleREST_InspectConflictsOperation(Call& call) {
  VersionOperation operation(call);
  const InspectParameters parameters = operation.Begin(kInspectConflictsParameters);
  // Neither key is required on its own, so the key table cannot express that one of them must be
  // there. An inspectAll of false counts as not given.
  if (!parameters.inspectAll && parameters.input->Kind(c_conflicts) == JSONKind::absent)
    Fail(operation.ReportKey(E_PARAMETER_MISSING, c_conflicts));
  operation.OpenByGuid();
  operation.ResumeEditing();

  // One unit of work keeps other requests out, and is saved also when a row is refused: the marks before it stay.
  EditGuard edit(operation.workspace);
  operation.CheckSession([&] { edit.Start(); }, "StartApplockOnVersion");
  // Guarded keeps the failure back so that Commit below still runs. If the third of five marks is
  // refused, the first two are saved and the last two are not tried.
  const HRESULT marked = Guarded(
      [&] { parameters.inspectAll ? MarkAll(operation, parameters.setInspected) : MarkRows(operation, parameters); });
  operation.CheckSession([&] { edit.Commit(); }, "StopApplock");
  // Only now does a refused mark end the request. Thrown before the commit, it would lose the
  // marks already made.
  ThrowIfFailed(marked);
  operation.End();
  operation.Answer();
}

}  // namespace orvane::versions
