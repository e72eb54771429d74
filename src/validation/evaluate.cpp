// Runs the attribute rules or validates the topology, over an area, a selection or a version's own changes.

#include <algorithm>

#include "base/errors.h"
#include "geometry/encoding.h"
#include "geometry/parameters.h"
#include "host/environment.h"
#include "request/jobs.h"
#include "validation/handlers.h"
#include "validation/published_classes.h"

namespace orvane::validation {

// The numbers must match the codes in validationEvaluationTypes, because ReadTypes casts a
// looked-up code straight to this type.
enum class EvaluationType : int32_t { ValidationRules = 0, CalculationRules = 2, Topology = 6 };

// One entry of the request's selection. Both lists can be filled here, since the refusal of mixed
// kinds comes later, in CreateSelectionSets.
struct SelectedRows {
  int32_t layerId = 0;
  std::vector<int64_t> objectIds;
  std::vector<String> globalIds;
};

struct EvaluateParams : EditParameters {
  bool Asks(EvaluationType type) const { return std::ranges::count(evaluationTypes, type) > 0; }

  Shape evaluationArea;  // empty: everywhere
  std::vector<SelectedRows> selection;
  // These are gathered over all entries, so one entry by object id and another by global id
  // already make a mixed selection.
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

// Keeps only the bounding box of the shape: a triangle with corners (0,0), (10,0) and (0,10)
// becomes the square from 0 to 10. An empty object is accepted and leaves the area empty, while a
// missing object or an unreadable shape gives false.
bool ReadArea(EvaluateParams& parameters, std::string_view key) {
  const auto json = Member<ComPtr<IJSONObject>>(parameters.input, key);
  Shape shape;
  const auto read = [&] { return ReadShape(*json, GeometryType::Any); };
  if (!json || ((*json)->Count() > 0 && !Readable(GuardedOut(&shape, read)))) return false;
  if (!shape.IsEmpty()) parameters.evaluationArea = EnvelopeShape(shape.Bounds());
  return true;
}

// [{"id": layer, "objectIds": [...]}], or with "globalIds".
void ReadSelection(EvaluateParams& parameters, std::string_view key) {
  if (!IsGiven(parameters.input, key)) return;
  for (const auto& entry : TakeList<ComPtr<IJSONObject>>(parameters.input, key)) {
    SelectedRows& rows = parameters.selection.emplace_back();
    // An entry with neither list counts as one by object id. An entry with both sets both flags.
    const bool byGlobalId = IsGiven(entry, c_globalIds), byObjectId = IsGiven(entry, c_objectIds) || !byGlobalId;
    rows.layerId = TakeMember<int32_t>(entry, c_id);
    if (byObjectId) rows.objectIds = TakeList<int64_t>(entry, c_objectIds);
    if (byGlobalId) rows.globalIds = TakeList<String>(entry, c_globalIds);
    // One malformed global id refuses the whole request. The parsed set serves this test alone;
    // the strings are kept as they were given.
    if (!ParseGlobalIdSet(rows.globalIds).invalidPositions.empty()) Fail(E_PARAMETER_VALUE);
    parameters.hasObjectIdSelection |= byObjectId;
    parameters.hasGlobalIdSelection |= byGlobalId;
  }
}

// Words match in any case, and an unknown one refuses the request. A repeated word is stored
// twice, which changes nothing because Asks only tests for presence.
void ReadTypes(EvaluateParams& parameters, std::string_view key) {
  for (const String& word : TakeList<String>(parameters.input, key)) {
    const auto code = CodeOfNoCase(validationEvaluationTypes, word);
    if (!code) Fail(E_PARAMETER_VALUE);
    parameters.evaluationTypes.push_back(static_cast<EvaluationType>(*code));
  }
}

constexpr ParameterName kSelectionNames[] = {{c_id}, {c_objectIds}, {c_globalIds}, {kAnyName}};

// ReadArea reports trouble by its return value, whereas the readers wrapped in Throwing report it
// by Fail.
constexpr ParameterKey<EvaluateParams> kEvaluateKeys[] = {
    {c_gdbVersion, Plain<&EvaluateParams::gdbVersion>, Need::Exact},
    {c_sessionId, Plain<&EvaluateParams::sessionId>, Need::Exact},
    {"evaluationArea", ReadArea, Need::Exact, kShapeNames},
    {"changesInVersion", Plain<&EvaluateParams::changesInVersion>, Need::Exact},
    {"selection", Throwing<ReadSelection>, Need::Exact, kSelectionNames},
    {"evaluationType", Throwing<ReadTypes>, Need::Required},
    {c_returnEdits, Plain<&EvaluateParams::returnEdits>, Need::Exact},
    {c_async, Plain<&EvaluateParams::async>, Need::Exact},
    kOtherKey<EvaluateParams>,
};

// By these words other operations choose rows. Passed over, they would have all rows calculated.
constexpr std::string_view kWordsOfEdits[] = {c_objectIds, c_globalIds, "where", c_geometry, "time", "fullText"};

// Misspelt names count as well as exact ones. A top-level "objectIds": [] is refused, because an
// array counts as a choice even when it is empty; a value of another kind counts only if it says
// something.
void RefuseOtherSelections(IJSONObject* input) {
  for (const JSONMember& member : input->Members()) {
    const std::string_view given = member.key;
    const auto isMeant = [&](std::string_view word) { return word == given || IsMisspelt(word, given); };
    // An empty list is a selection that has found nothing.
    const bool chooses = input->Kind(given) == JSONKind::array || !SaysNothing(input, given);
    if (std::ranges::none_of(kWordsOfEdits, isMeant) || !chooses) continue;
    Fail(RefuseRequest(E_PARAMETER_VALUE,
                       Format("'%s' is not known here: 'selection' and 'evaluationArea' choose the rows.", given)));
  }
}

// The attribute rules of one request.
class RuleEvaluation {
 public:
  // Keeps references, so the operation and the parameters must outlive this object. Each kind is
  // added at most once and calculation comes first, whatever the order or repetition of words in
  // the request.
  RuleEvaluation(const Operation& operation, const EvaluateParams& parameters)
      : m_operation(operation), m_parameters(parameters) {
    if (parameters.Asks(EvaluationType::CalculationRules)) m_what.kinds.push_back(RuleKind::Calculation);
    if (parameters.Asks(EvaluationType::ValidationRules)) m_what.kinds.push_back(RuleKind::Validation);
  }

  // False when the request names topology alone or no type at all; Prepare and Run are then
  // skipped.
  bool IsAsked() const { return !m_what.kinds.empty(); }

  // Refuses what it can before a job is made.
  void Prepare() {
    // The order matters: reading the classes needs m_validation, and m_what.classes below needs
    // the classes read.
    m_validation = m_operation.Check([&] { return m_operation.GetValidation(); }, "SetupGeoTransformationEnv failure");
    m_operation.Check([&] { m_classes.Read(m_operation.call.server, m_validation); },
                      "QualifiedNamesOfTablesInService failure");
    // Comes before the selection sets, so that a request refused for its version opens no tables.
    if (m_parameters.changesInVersion) CheckChangesInVersion();
    m_operation.Check([&] { CreateSelectionSets(); }, "BuildSelectionSet failure");
    m_what.classes = m_classes.All();
    m_what.changesOnly = m_parameters.changesInVersion;
    if (!m_parameters.evaluationArea.IsEmpty()) m_what.area = m_parameters.evaluationArea;
    // Reports a percentage only when it changes. Of 1000 rows in batches of 4, 4 done gives 0 and
    // is told, 8 gives 0 again and is not, 12 gives 1 and is told. Starting from -1 lets the first
    // 0 through.
    m_what.afterBatch = [told = -1](int64_t done, int64_t rows) mutable {
      const auto percent = static_cast<int>(100 * done / rows);
      if (std::exchange(told, percent) != percent) ReportJobProgress(percent, "Evaluating attribute rules.");
    };
  }

  // Needs a finished Prepare, which fills m_validation and m_what. Any failure of the evaluation
  // leaves through Fail, so the counts are written only after success.
  void Run(IJSONObject* answer) const {
    EvaluationResult result;
    const HRESULT evaluated = GuardedOut(&result, [&] { return m_validation->Evaluate(m_what); });
    if (Failed(evaluated)) {
      // Taken before RefuseWith and Report run, so that the details sent to the client are those
      // of the evaluation itself.
      const String words = TakeErrorInfo().value_or(ErrorInfo()).description;
      if (evaluated == E_EVALUATION_REFUSED) Ignore(RefuseWith(evaluated));
      Fail(m_operation.Report(evaluated, "EvaluateAttributeRulesInValidationService failure; " + ErrorText(evaluated),
                              words));
    }
    UpdateLevelIds();
    answer->Put("rowsEvaluated", result.rows);
    answer->Put("rulesEvaluated", result.rules);
    answer->Put(c_errorsIdentified, result.errorsIdentified);
  }

 private:
  void CheckChangesInVersion() const {
    const VersionInfo info = m_operation.Check([&] { return m_operation.version->GetInfo(); }, "GetVersion failure");
    // The default version is refused outright. Any other version passes unless rows are chosen by
    // global id.
    if (!info.isDefault && !m_parameters.hasGlobalIdSelection) return;
    const HRESULT refusal = info.isDefault ? E_CHANGES_IN_DEFAULT : E_CHANGES_BY_GLOBAL_ID;
    Fail(m_operation.Report(RefuseWith(refusal), ErrorText(refusal)));
  }

  // Makes one set per entry, so two entries for the same layer give two sets. Tables are opened in
  // the operation's workspace, which is that of the requested version.
  void CreateSelectionSets() {
    if (m_parameters.hasObjectIdSelection && m_parameters.hasGlobalIdSelection) Fail(RefuseWith(E_MIXED_SELECTION));
    for (const SelectedRows& rows : m_parameters.selection) {
      Selection& set = m_what.selections.emplace_back(Selection{.globalIds = rows.globalIds});
      set.table = m_operation.call.server.Tables().Open(rows.layerId, m_operation.workspace);
      // Object ids stay as they are: that of a deleted row takes its errors away.
      set.ids.AddAll(rows.objectIds);
      if (!set.globalIds.empty()) Restrict(set);
    }
  }

  // An error without its floor is still an error, so a failure goes to the log alone.
  void UpdateLevelIds() const {
    // Both texts move on together with the work below, so that the log names the step that failed.
    const char *method = "CollectFloorAwareLayerInfo", *line = "Failed collecting floor-aware layers. HRESULT=%d";
    const HRESULT updated = Guarded([&] {
      const std::vector<FloorLayer> layers = m_classes.GetFloorLayers(m_operation.workspace);
      method = "UpdateLevelIdValuesForFloorAwareErrorLayers";
      line = "Failed updating LEVEL_ID values for floor-aware error layers. HRESULT=%d";
      for (const ErrorType type : {ErrorType::Point, ErrorType::Line, ErrorType::Polygon}) {
        if (!layers.empty()) m_validation->CopyLevels(type, layers);
      }
    });
    if (Succeeded(updated)) return;
    // Without this the swallowed failure would leave its error info behind for whatever reads it
    // next.
    ClearErrorInfo();
    Ignore(m_operation.call.server.LogOf(method).Failure(updated, line, updated));
  }

  const Operation& m_operation;
  const EvaluateParams& m_parameters;
  ComPtr<IValidation> m_validation;
  PublishedClasses m_classes;
  Evaluation m_what;
};

// The presence of the property decides; its value is not looked at.
bool IsInJob() { return Property<String>(GetServerEnvironment(), c_serviceUrlInproc).has_value(); }

// From the left, all but the last strip. Each call finds the ones before it clean.
void ValidateStrips(ITopology* topology, const Shape& area) {
  Envelope whole = area.Bounds();
  if (area.IsEmpty()) whole = topology->GetExtent();
  // An extent without width or height cannot be cut into strips, so the caller's final call does
  // all the work.
  if (whole.Width() == 0 || whole.Height() == 0) return;
  // The left edge stays put and only the right one moves. With xMin 0 and width 200 the calls
  // cover 0 to 20, then 0 to 40, up to 0 to 180.
  Envelope done = whole;
  for (int strip = 1; strip < kStrips; ++strip) {
    // Computed from the whole width every time, so rounding errors don't add up from strip to
    // strip.
    done.xMax = whole.xMin + whole.Width() * strip / kStrips;
    // One that is too thin, or lies outside the topology's plane, is left to the last call.
    const HRESULT validated = Guarded([&] { topology->Validate(EnvelopeShape(done)); });
    // Any failure other than E_INVALIDARG ends the validation.
    if (validated != E_INVALIDARG) ThrowIfFailed(validated);
    ClearErrorInfo();
    // Runs from 10 to 90 percent; the last tenth belongs to the caller's final call.
    ReportJobProgress(100 * strip / kStrips, "Validating the topology.");
  }
}

// The strips only serve progress in a job. The final call covers the full area in either case, and
// its envelope is what the answer reports. GetTopology writes to step as it goes, so a failure is
// reported under the step it had reached.
void ValidateTopology(const Operation& operation, const Shape& area, IJSONObject* answer) {
  TopologyStep step;
  const ComPtr<ITopology> topology =
      Checked([&] { return operation.GetTopology(&step); },
              [&](HRESULT failure) { return operation.Report(failure, step.evaluating); });
  if (IsInJob()) operation.Check([&] { ValidateStrips(topology, area); }, "ValidateTopology failure");
  const Envelope validated = operation.Check([&] { return topology->Validate(area); }, "ValidateTopology failure");
  String text;
  AppendEnvelope(validated, &text);
  answer->Put(c_errorsIdentified, 0);
  answer->AddRaw("validatedArea", text);
}

// Runs as the last part of the work given to Operation::Edit, hence before the commit.
void NoteEvaluated(const Operation& operation) {
  operation.Check([&] { operation.version->SetEvaluated(operation.workspace->GetMoment()); },
                  "StopEditOperation failure");
}

}  // namespace

// The extern declaration in handlers.h gives this constant external linkage; constinit has it
// built before any dynamic initialization.
constinit const ParameterTable<EvaluateParams> kEvaluateParameters = TableOf<kEvaluateKeys>;

void HandleREST_EvaluateOperation(Call& call) {
  Operation operation(call);
  EvaluateParams parameters = operation.Begin(kEvaluateParameters);
  if (parameters.Asks(EvaluationType::CalculationRules))
    operation.Check([&] { RefuseOtherSelections(parameters.input); }, "DeserializeEvaluateParams failure");
  // Must precede Prepare, which hands the area on to the evaluation.
  CompleteReference(call.server.Map(), &parameters.evaluationArea.reference);
  RuleEvaluation rules(operation, parameters);
  if (rules.IsAsked()) rules.Prepare();
  // Nothing is edited on this path; the preparation above has run, so its refusals reach the
  // client directly.
  if (parameters.async) return operation.AnswerWithJob();

  const bool ofTopology = parameters.Asks(EvaluationType::Topology);
  const auto evaluate = [&](IJSONObject* answer) {
    // Topology takes precedence: if rules are asked for as well, they have been prepared but are
    // not run.
    if (ofTopology) {
      ValidateTopology(operation, parameters.evaluationArea, answer);
    } else if (rules.IsAsked()) {
      rules.Run(answer);
    } else {
      answer->Put(c_errorsIdentified, 0);
    }
    // Reached only if the work above has not failed, and only when the request names its version.
    if (parameters.changesInVersion && !parameters.gdbVersion.empty()) NoteEvaluated(operation);
  };
  // With an empty list of types there is no work to show, so edits are not returned even if asked
  // for. The lambda captures locals by reference, which holds because Edit calls it before
  // returning.
  operation.Edit(parameters.returnEdits && !parameters.evaluationTypes.empty(), evaluate,
                 ofTopology ? "ServiceEditsResponse failure" : "GetServiceEdits failure");
}

}  // namespace orvane::validation
