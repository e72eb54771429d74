// Runs the attribute rules or validates the topology, over an area, a selection or a version's own changes.

#include <algorithm>

#include "base/errors.h"
#include "geometry/encoding.h"
#include "host/environment.h"
#include "request/jobs.h"
#include "validation/handlers.h"
#include "validation/published_classes.h"

namespace orvane::validation {

enum class EvaluationType : int32_t { ValidationRules = 0, CalculationRules = 2, Topology = 6 };

struct SelectedRows {
  int32_t layerId = 0;
  std::vector<int64_t> objectIds;
  std::vector<String> globalIds;
};

struct EvaluateParams : EditParameters {
  bool Asks(EvaluationType type) const { return std::ranges::count(evaluationTypes, type) > 0; }

  Shape evaluationArea;  // empty: everywhere
  std::vector<SelectedRows> selection;
  bool hasObjectIdSelection = false, hasGlobalIdSelection = false;
  std::vector<EvaluationType> evaluationTypes;
  bool async = false, changesInVersion = false;
};

namespace {

constexpr HRESULT E_CHANGES_IN_DEFAULT = ResultOf(0x80043727);
constexpr HRESULT E_CHANGES_BY_GLOBAL_ID = ResultOf(0x80043728);
constexpr HRESULT E_MIXED_SELECTION = ResultOf(0x80043729);

// In so many steps a job validates a topology, to have something to tell between them.
constexpr int kStrips = 10;

HRESULT ReadArea(EvaluateParams& parameters, std::string_view key) {
  const auto json = Member<ComPtr<IJSONObject>>(parameters.input, key);
  Shape shape;
  if (!json || ((*json)->Count() > 0 && !Readable(ReadShape(*json, GeometryType::Any, &shape)))) return S_FALSE;
  if (!shape.IsEmpty()) parameters.evaluationArea = EnvelopeShape(shape.Bounds());
  return S_OK;
}

// [{"id": layer, "objectIds": [...]}], or with "globalIds".
HRESULT ReadSelection(EvaluateParams& parameters, std::string_view key) {
  if (!IsGiven(parameters.input, key)) return S_FALSE;
  std::vector<ComPtr<IJSONObject>> entries;
  RETURN_IF_FAILED(TakeList(parameters.input, key, &entries));
  for (const ComPtr<IJSONObject>& entry : entries) {
    SelectedRows& rows = parameters.selection.emplace_back();
    const bool byGlobalId = IsGiven(entry, c_globalIds), byObjectId = IsGiven(entry, c_objectIds) || !byGlobalId;
    RETURN_IF_FAILED(TakeMember(entry, c_id, &rows.layerId));
    if (byObjectId) RETURN_IF_FAILED(TakeList(entry, c_objectIds, &rows.objectIds));
    if (byGlobalId) RETURN_IF_FAILED(TakeList(entry, c_globalIds, &rows.globalIds));
    if (!ParseGlobalIdSet(rows.globalIds).invalidPositions.empty()) return E_PARAMETER_VALUE;
    parameters.hasObjectIdSelection |= byObjectId;
    parameters.hasGlobalIdSelection |= byGlobalId;
  }
  return S_OK;
}

HRESULT ReadTypes(EvaluateParams& parameters, std::string_view key) {
  std::vector<String> words;
  RETURN_IF_FAILED(TakeList(parameters.input, key, &words));
  for (const String& word : words) {
    const auto code = CodeOfNoCase(validationEvaluationTypes, word);
    if (!code) return E_PARAMETER_VALUE;
    parameters.evaluationTypes.push_back(static_cast<EvaluationType>(*code));
  }
  return S_OK;
}

using P = EvaluateParams;
constexpr ParameterKey<P> kKeys[] = {
    {c_gdbVersion, Plain<&P::gdbVersion>, Need::Exact},
    {c_sessionId, Plain<&P::sessionId>, Need::Exact},
    {c_evaluationArea, ReadArea, Need::Exact},
    {c_changesInVersion, Plain<&P::changesInVersion>, Need::Exact},
    {c_selection, ReadSelection, Need::Exact},
    {c_evaluationType, ReadTypes, Need::Required},
    {c_returnEdits, Plain<&P::returnEdits>, Need::Exact},
    {c_async, Plain<&P::async>, Need::Exact},
};

// The attribute rules of one request.
class RuleEvaluation {
 public:
  RuleEvaluation(const Operation& operation, const EvaluateParams& parameters)
      : m_operation(operation), m_parameters(parameters) {
    if (parameters.Asks(EvaluationType::CalculationRules)) m_what.kinds.push_back(RuleKind::Calculation);
    if (parameters.Asks(EvaluationType::ValidationRules)) m_what.kinds.push_back(RuleKind::Validation);
  }

  bool IsAsked() const { return !m_what.kinds.empty(); }

  // Refuses what it can before a job is made.
  HRESULT Prepare() {
    RETURN_IF_FAILED(m_operation.Check(m_operation.GetValidation(&m_validation), "SetupGeoTransformationEnv failure"));
    RETURN_IF_FAILED(m_operation.Check(m_classes.Read(m_operation.call.server, m_validation),
                                       "QualifiedNamesOfTablesInService failure"));
    if (m_parameters.changesInVersion) RETURN_IF_FAILED(CheckChangesInVersion());
    RETURN_IF_FAILED(m_operation.Check(CreateSelectionSets(), "BuildSelectionSet failure"));
    m_what.classes = m_classes.All();
    m_what.changesOnly = m_parameters.changesInVersion;
    if (!m_parameters.evaluationArea.IsEmpty()) m_what.area = m_parameters.evaluationArea;
    m_what.afterBatch = [told = -1](int64_t done, int64_t rows) mutable {
      const auto percent = static_cast<int>(100 * done / rows);
      if (std::exchange(told, percent) != percent) ReportJobProgress(percent, "Evaluating attribute rules.");
      return S_OK;
    };
    return S_OK;
  }

  HRESULT Run(IJSONObject* answer) const {
    EvaluationResult result;
    if (const HRESULT evaluated = m_validation->Evaluate(m_what, &result); Failed(evaluated)) {
      const String words = TakeErrorInfo().value_or(ErrorInfo()).description;
      if (evaluated == E_EVALUATION_REFUSED) Ignore(RefuseWith(evaluated));
      return m_operation.Report(evaluated, "EvaluateAttributeRulesInValidationService failure; " + ErrorText(evaluated),
                                words);
    }
    UpdateLevelIds();
    answer->Put("rowsEvaluated", result.rows);
    answer->Put("rulesEvaluated", result.rules);
    answer->Put(c_errorsIdentified, result.errorsIdentified);
    return S_OK;
  }

 private:
  HRESULT CheckChangesInVersion() const {
    VersionInfo info;
    RETURN_IF_FAILED(m_operation.Check(m_operation.version->GetInfo(&info), "GetVersion failure"));
    if (!info.isDefault && !m_parameters.hasGlobalIdSelection) return S_OK;
    const HRESULT refusal = info.isDefault ? E_CHANGES_IN_DEFAULT : E_CHANGES_BY_GLOBAL_ID;
    return m_operation.Report(RefuseWith(refusal), ErrorText(refusal));
  }

  HRESULT CreateSelectionSets() {
    if (m_parameters.hasObjectIdSelection && m_parameters.hasGlobalIdSelection) return RefuseWith(E_MIXED_SELECTION);
    for (const SelectedRows& rows : m_parameters.selection) {
      Selection& set = m_what.selections.emplace_back(Selection{.globalIds = rows.globalIds});
      RETURN_IF_FAILED(m_operation.call.server.Tables().Open(rows.layerId, m_operation.workspace, set.table.Out()));
      // Object ids stay as they are: that of a deleted row takes its errors away.
      set.ids.AddAll(rows.objectIds);
      if (!set.globalIds.empty()) RETURN_IF_FAILED(Restrict(&set, nullptr));
    }
    return S_OK;
  }

  // An error without its floor is still an error, so a failure goes to the log alone.
  void UpdateLevelIds() const {
    const auto fails = [&](HRESULT result, const char* method, const char* line) {
      if (Succeeded(result)) return false;
      ClearErrorInfo();
      return Failed(m_operation.call.server.LogOf(method).Failure(result, line, result));
    };
    std::vector<FloorLayer> layers;
    const HRESULT collected = m_classes.GetFloorLayers(m_operation.workspace, &layers);
    if (fails(collected, "CollectFloorAwareLayerInfo", "Failed collecting floor-aware layers. HRESULT=%d") ||
        layers.empty())
      return;
    for (const ErrorType type : {ErrorType::Point, ErrorType::Line, ErrorType::Polygon}) {
      if (fails(m_validation->CopyLevels(type, layers), "UpdateLevelIdValuesForFloorAwareErrorLayers",
                "Failed updating LEVEL_ID values for floor-aware error layers. HRESULT=%d"))
        return;
    }
  }

  const Operation& m_operation;
  const EvaluateParams& m_parameters;
  ComPtr<IValidation> m_validation;
  PublishedClasses m_classes;
  Evaluation m_what;
};

bool IsInJob() {
  ComPtr<IPropertySet> environment;
  return Readable(GetServerEnvironment(environment.Out())) && Property<String>(environment, c_serviceUrlInproc);
}

// From the left, all but the last strip. Each call finds the ones before it clean.
HRESULT ValidateStrips(ITopology* topology, const Shape& area) {
  Envelope whole = area.Bounds();
  if (area.IsEmpty()) RETURN_IF_FAILED(topology->GetExtent(&whole));
  if (whole.Width() == 0 || whole.Height() == 0) return S_OK;
  Envelope done = whole;
  for (int strip = 1; strip < kStrips; ++strip) {
    done.xMax = whole.xMin + whole.Width() * strip / kStrips;
    // One that is too thin, or lies outside the topology's plane, is left to the last call.
    const HRESULT validated = topology->Validate(EnvelopeShape(done), nullptr);
    if (Failed(validated) && validated != E_INVALIDARG) return validated;
    ClearErrorInfo();
    ReportJobProgress(100 * strip / kStrips, "Validating the topology.");
  }
  return S_OK;
}

HRESULT ValidateTopology(const Operation& operation, const Shape& area, IJSONObject* answer) {
  ComPtr<ITopology> topology;
  TopologyStep step;
  if (const HRESULT found = operation.GetTopology(&topology, &step); Failed(found))
    return operation.Report(found, step.evaluating);
  Envelope validated;
  if (IsInJob()) RETURN_IF_FAILED(operation.Check(ValidateStrips(topology, area), "ValidateTopology failure"));
  RETURN_IF_FAILED(operation.Check(topology->Validate(area, &validated), "ValidateTopology failure"));
  String text;
  AppendEnvelope(validated, &text);
  answer->Put(c_errorsIdentified, 0);
  return answer->AddRaw("validatedArea", text);
}

HRESULT NoteEvaluated(const Operation& operation) {
  Moment moment = 0;
  RETURN_IF_FAILED(operation.workspace->GetMoment(&moment));
  return operation.version->SetEvaluated(moment);
}

}  // namespace

constinit const ParameterTable<EvaluateParams> kEvaluateParameters = TableOf<kKeys>;

HRESULT HandleREST_EvaluateOperation(Call& call) {
  Operation operation(call);
  EvaluateParams parameters;
  RETURN_IF_FAILED(operation.Begin(kEvaluateParameters, &parameters));
  RETURN_IF_FAILED(CompleteReference(call.server.Map(), &parameters.evaluationArea.reference));
  RuleEvaluation rules(operation, parameters);
  if (rules.IsAsked()) RETURN_IF_FAILED(rules.Prepare());
  if (parameters.async) return operation.AnswerWithJob();

  const bool ofTopology = parameters.Asks(EvaluationType::Topology);
  const auto evaluate = [&](IJSONObject* answer) {
    if (ofTopology) {
      RETURN_IF_FAILED(ValidateTopology(operation, parameters.evaluationArea, answer));
    } else {
      RETURN_IF_FAILED(rules.IsAsked() ? rules.Run(answer) : answer->Add(c_errorsIdentified, 0));
    }
    const bool isOfVersion = parameters.changesInVersion && !parameters.gdbVersion.empty();
    return isOfVersion ? operation.Check(NoteEvaluated(operation), "StopEditOperation failure") : S_OK;
  };
  return operation.Edit(parameters.returnEdits && !parameters.evaluationTypes.empty(), evaluate,
                        ofTopology ? "ServiceEditsResponse failure" : "GetServiceEdits failure");
}

}  // namespace orvane::validation
