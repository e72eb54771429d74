// Looking at the conflicts of the last reconcile, and marking those that were looked at.

#include "base/markup.h"
#include "versionmanagement/conflict_document.h"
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

  bool setInspected = true, inspectAll = false;
  std::vector<Mark> marks;
};

namespace {

constexpr ParameterKey<ConflictsParameters> kConflictsKeys[] = {
    {c_sessionId, Plain<&ConflictsParameters::sessionId>, Need::Exact},
    {c_outSR, Plain<&ConflictsParameters::outSR>, Need::Exact},
};

// [{"layerId", "features": [{"objectId", "note"}]}]. A failure names the inner key.
HRESULT ReadMarks(InspectParameters& parameters, std::string_view name) {
  std::string_view key = name;
  const auto read = [&] {
    std::vector<ComPtr<IJSONObject>> layers;
    RETURN_IF_FAILED(TakeList(parameters.input, key, &layers));
    for (const ComPtr<IJSONObject>& layer : layers) {
      InspectParameters::Mark mark;
      std::vector<ComPtr<IJSONObject>> features;
      RETURN_IF_FAILED(TakeMember(layer, key = c_layerId, &mark.layerId));
      RETURN_IF_FAILED(TakeList(layer, key = c_features, &features));
      for (const ComPtr<IJSONObject>& feature : features) {
        RETURN_IF_FAILED(TakeMember(feature, key = c_objectId, &mark.objectId));
        RETURN_IF_FAILED(TakeMember(feature, key = c_note, &mark.note));
        if (feature->Kind(c_note) != JSONKind::text || !IsSafeText(mark.note)) return E_PARAMETER_VALUE;
        parameters.marks.push_back(mark);
      }
    }
    return S_OK;
  };
  const HRESULT result = read();
  if (Failed(result)) parameters.badKey = key;
  return result;
}

constexpr ParameterKey<InspectParameters> kInspectKeys[] = {
    {c_sessionId, Plain<&InspectParameters::sessionId>, Need::Required},
    {c_setInspected, Plain<&InspectParameters::setInspected>, Need::Exact},
    {c_inspectAll, Plain<&InspectParameters::inspectAll>, Need::Exact},
    {c_conflicts, ReadMarks, Need::Exact},
};

HRESULT MarkRows(const VersionOperation& operation, const InspectParameters& parameters) {
  for (const InspectParameters::Mark& mark : parameters.marks) {
    ComPtr<ITable> table;
    const HRESULT opened = operation.call.server.Tables().Open(mark.layerId, operation.workspace, table.Out());
    if (opened == E_NO_SUCH_LAYER) {
      return operation.ReportPlainly(opened, "Find dataset by layer id failure", Format("layerId %d", mark.layerId));
    }
    RETURN_IF_FAILED(operation.CheckPlainly(opened, "Open dataset failure"));
    if (const HRESULT set = SetInspected(table, mark.objectId, parameters.setInspected, mark.note); Failed(set)) {
      const String row = Format("layerId %d, objectId %d", mark.layerId, mark.objectId);
      return operation.ReportPlainly(set, "Set conflict inspected failure", set == E_NO_CONFLICT ? row : "");
    }
  }
  return S_OK;
}

HRESULT MarkAll(const VersionOperation& operation, bool inspected) {
  std::vector<ConflictClass> classes;
  RETURN_IF_FAILED(operation.Check(operation.version->GetConflicts(&classes), "GetConflictClasses failure"));
  for (const ConflictClass& conflicts : classes) {
    ComPtr<ITable> table;
    RETURN_IF_FAILED(
        operation.CheckPlainly(operation.workspace->OpenTable(conflicts.dataset, table.Out()), "Open dataset failure"));
    RETURN_IF_FAILED(operation.CheckPlainly(SetAllInspected(table, inspected), "Set all conflicts inspected failure"));
  }
  return S_OK;
}

}  // namespace

constinit const ParameterTable<ConflictsParameters> kConflictsParameters = TableOf<kConflictsKeys>;
constinit const ParameterTable<InspectParameters> kInspectConflictsParameters = TableOf<kInspectKeys>;

HRESULT HandleREST_ConflictsOperation(Call& call) {
  VersionOperation operation(call);
  ConflictsParameters parameters;
  RETURN_IF_FAILED(operation.Begin(kConflictsParameters, &parameters));
  RETURN_IF_FAILED(operation.OpenByGuid());
  RETURN_IF_FAILED(operation.RefuseDefault());
  RETURN_IF_FAILED(operation.JoinAsReader());

  JSONWriter writer;
  writer.StartObject();
  writer.StartArray(c_conflicts);
  RETURN_IF_FAILED(
      operation.CheckPlainly(ConflictResponse(operation, parameters.outSR, writer), "ConflictResponse failure"));
  writer.EndArray();
  writer.EndObject();
  operation.End();
  return AnswerDocument(call.response, writer);
}

HRESULT HandleREST_InspectConflictsOperation(Call& call) {
  VersionOperation operation(call);
  InspectParameters parameters;
  RETURN_IF_FAILED(operation.Begin(kInspectConflictsParameters, &parameters));
  if (!parameters.inspectAll && parameters.input->Kind(c_conflicts) == JSONKind::absent)
    return operation.ReportKey(E_PARAMETER_MISSING, c_conflicts);
  RETURN_IF_FAILED(operation.OpenByGuid());
  RETURN_IF_FAILED(operation.ResumeEditing());

  // One unit of work keeps other requests out, and is saved also when a row is refused: the marks before it stay.
  EditGuard edit(operation.workspace);
  RETURN_IF_FAILED(operation.CheckSession(edit.Start(), "StartApplockOnVersion"));
  const HRESULT marked =
      parameters.inspectAll ? MarkAll(operation, parameters.setInspected) : MarkRows(operation, parameters);
  RETURN_IF_FAILED(operation.CheckSession(edit.Commit(), "StopApplock"));
  RETURN_IF_FAILED(marked);
  operation.End();
  return operation.Answer();
}

}  // namespace orvane::versions
