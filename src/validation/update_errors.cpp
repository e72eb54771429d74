// Marks errors as exceptions or as resolved, and changes their other fields.

#include <map>

#include "base/markup.h"
#include "map/row_access.h"
#include "networks/findings.h"
#include "sibling/controller_layers.h"
#include "validation/handlers.h"

namespace orvane::validation {

// The values are the codes of validationRuleTypes, since TakeWord casts from one to the other.
enum class RuleType : int32_t { AttributeRules, TopologyRules };

// Field and value, in the order sent.
using AttributeList = std::vector<std::pair<String, Variant>>;
// By global id, as the tables spell it.
using ErrorFeatureMap = std::map<String, AttributeList>;

struct UpdateErrorsParams : EditParameters {
  // Elements with the same rule type and error type share one map, so their table is opened and
  // searched once.
  std::map<std::pair<RuleType, ErrorType>, ErrorFeatureMap> errorFeatures;
};

namespace {

namespace status = ValidationErrorStatus;

// It has no field: the status tells it.
constexpr std::string_view kIsResolved = "ISRESOLVED";

// The cast does not check anything: it holds as long as the values of the enumeration equal the
// codes in `words`.
template <class Code>
Code TakeWord(IJSONObject* element, std::string_view key, CodeTable words) {
  const auto found = CodeOfNoCase(words, TakeMember<String>(element, key));
  if (!found) Fail(E_PARAMETER_VALUE);
  return static_cast<Code>(*found);
}

void ReadFeature(IJSONObject* feature, ErrorFeatureMap* features) {
  // Parsed and then spelled again by GuidText, so that differences in the client's spelling vanish
  // and UpdateGroup finds the entry by the text in the row.
  const std::optional<Guid> globalId = GuidOf(TakeMember<String>(feature, "globalId"));
  if (!globalId) Fail(E_PARAMETER_VALUE);
  const auto attributes = TakeMember<ComPtr<IJSONObject>>(feature, c_attributes);
  AttributeList changes;
  for (auto& [field, node] : attributes->Members()) changes.emplace_back(field, node.Value());
  (*features)[GuidText(*globalId)] = std::move(changes);
}

// Of an error that is named twice the last mention within an element counts, and the first element.
void ReadErrorFeatures(UpdateErrorsParams& parameters, std::string_view key) {
  for (const auto& element : TakeList<ComPtr<IJSONObject>>(parameters.input, key)) {
    const RuleType ruleType = IsGiven(element, c_ruleType)
                                  ? TakeWord<RuleType>(element, c_ruleType, validationRuleTypes)
                                  : RuleType::AttributeRules;
    const auto errorType = TakeWord<ErrorType>(element, c_errorType, validationErrorTypes);
    // A topology has error classes for points, lines and polygons alone. GetTopologyErrorTable
    // relies on this test, because it takes whatever is neither point nor line for a polygon.
    if (ruleType == RuleType::TopologyRules && errorType == ErrorType::Object) Fail(E_PARAMETER_VALUE);
    ErrorFeatureMap read;
    for (const auto& feature : TakeList<ComPtr<IJSONObject>>(element, c_features)) ReadFeature(feature, &read);
    // merge moves just the ids that the group does not have yet. If the first element sets a field
    // of an error to 1 and the second sets it to 0, the 1 stays. An element without features makes
    // no group, so UpdateGroup does not get an empty list of keys.
    if (!read.empty()) parameters.errorFeatures[{ruleType, errorType}].merge(read);
  }
}

constexpr ParameterName kErrorFeatureNames[] = {{c_globalId}, {c_attributes}, {kAnyName}};
constexpr ParameterName kErrorGroupNames[] = {
    {c_ruleType}, {c_errorType}, {c_features, kErrorFeatureNames}, {kAnyName}};

constexpr ParameterKey<UpdateErrorsParams> kUpdateErrorsKeys[] = {
    {c_gdbVersion, Plain<&UpdateErrorsParams::gdbVersion>, Need::Exact},
    {c_sessionId, Plain<&UpdateErrorsParams::sessionId>, Need::Exact},
    {c_errorFeatures, Throwing<ReadErrorFeatures>, Need::Required, kErrorGroupNames},
    {c_returnEdits, Plain<&UpdateErrorsParams::returnEdits>, Need::Exact},
    kOtherKey<UpdateErrorsParams>,
};

ComPtr<ITable> GetTopologyErrorTable(const Operation& operation, ErrorType type) {
  const MethodLog log = operation.call.server.LogOf("GetTopologyErrorTable");
  // GetTopology leaves in it the line for the place where it failed, which the failure handler
  // below then logs.
  TopologyStep step;
  const ComPtr<ITopology> topology = Checked([&] { return operation.GetTopology(&step); },
                                             [&](HRESULT failure) {
                                               return failure == E_LAYER_MISSING
                                                          ? log.Failure(E_FAIL, "No topologies in this service")
                                                          : log.Failure(failure, step.updating);
                                             });
  const GeometryType shapes = type == ErrorType::Point  ? GeometryType::Point
                              : type == ErrorType::Line ? GeometryType::Polyline
                                                        : GeometryType::Polygon;
  const auto open = [&] {
    const ComPtr<IFeatureClass> errors = topology->GetErrorClass(shapes);
    // Without this a missing error class would reach UpdateGroup as a null table.
    if (!errors) Fail(E_FAIL);
    return query<ITable>(errors);
  };
  return log.Check(open, "Cannot get the error class");
}

// The changes of one error row. `validation` is null for the error of a topology, which has no status.
class ErrorUpdate {
 public:
  ErrorUpdate(const Operation& operation, IValidation* validation, IRow* row)
      : m_operation(operation), m_validation(validation), m_row(row) {}

  // The changes are made on the row in the order sent and stored together at the end. The first
  // one that fails throws, so Store is not reached.
  void Apply(const AttributeList& changes) {
    if (m_validation) {
      // Read once, before the changes: when a request sets both the exception flag and ISRESOLVED,
      // both are judged by the status that the error had before, whichever comes first.
      m_status = m_row->GetValue(Find(c_fnValidationErrorsErrorStatus)).Integer();
    }
    for (const auto& [name, value] : changes) Change(name, value);
    m_operation.Check([&] { m_row->Store(); }, m_validation ? "Store failure" : "StoreEx failure");
  }

 private:
  int Find(std::string_view name) const { return m_row->GetFields().Find(name); }

  void Change(const String& name, const Variant& value) const {
    // For the error of a topology the name goes on to the search for a field like other names.
    if (m_validation && EqualNoCase(name, kIsResolved)) return Resolve(value);
    const int field = Find(name);
    if (field < 0)
      Fail(m_operation.Report(RefuseWith(E_NO_SUCH_FIELD), "UpdateErrors failure due to invalid field name", name));
    // `field` is not negative here, so a table without the exception field, for which Find gives
    // -1, cannot match by accident.
    const bool isException = field == Find(m_validation ? c_fnValidationErrorsIsException : errorColumns::kIsException);
    isException ? MarkException(field, value) : Put(field, value, "put_ValueEx failure");
  }

  // An equal value is not written, so a client may send back what it may not change.
  void Put(int field, const Variant& value, const char* failureInTopology) const {
    const Variant present = m_row->GetValue(field);
    // Values are compared as text, so the text "3" equals a stored number 3. Null and empty text
    // differ, because IsNothing is compared first. A value that holds an object is not compared
    // but goes on to be written.
    if (present.IsNothing() == value.IsNothing() && !value.Object() && present.AsText() == value.AsText()) return;
    // Other people's clients show it.
    const HRESULT put = Guarded([&] {
      // Thrown inside Guarded, so that it is reported below in the same way as a value that the
      // row itself refuses.
      if (value.IsText() && !IsSafeText(value.Text())) Fail(E_FIELD_VALUE, "The text holds script.");
      m_row->PutValue(field, value);
    });
    if (Succeeded(put)) return;
    // The row's own description of the failure goes into the answer; without one the words are
    // empty.
    const String words = TakeErrorInfo().value_or(ErrorInfo()).description;
    Fail(m_operation.Report(RefuseRequest(put, words), m_validation ? "put_Value failure" : failureInTopology));
  }

  bool ReadFlag(const Variant& value, const char* failure) const {
    Variant number;
    // Null is refused, not taken for off.
    if (value.IsNothing() || Failed(value.ChangeType(VT_I4, &number)))
      Fail(m_operation.Report(RefuseWith(E_FIELD_VALUE), failure));
    // 2 or -1 is on, just as 1 is.
    return number.Integer() != 0;
  }

  void MarkException(int field, const Variant& value) const {
    // The error of a topology passes here, since Apply leaves its m_status at Open.
    if (m_status == status::Acceptable) {
      Fail(
          m_operation.Report(RefuseWith(E_ERROR_STATUS),
                             "UpdateErrors failure due to invalid isException update on error with Acceptable status"));
    }
    const bool on =
        ReadFlag(value, m_validation ? "UpdateErrors failure due to invalid isException field value" : kBadValue);
    // SetException is called for a real change of the flag alone, so sending the present value
    // again does not touch the status.
    if (m_validation && on != (m_row->GetValue(field).Integer() != 0))
      m_operation.Check([&] { m_validation->SetException(m_row, on); }, "UpdateValidationStatusIsException failure");
    // Writes 1 or 0 and not the client's number, so a 2 is stored as 1. For the error of a
    // topology this is the whole change; otherwise, if SetException has already set the field, Put
    // finds it equal and writes nothing.
    Put(field, on ? 1 : 0, "put_IsException failure");
  }

  void Resolve(const Variant& value) const {
    // An error with a status other than these three can be neither resolved nor reopened by the
    // client.
    if (m_status != status::Open && m_status != status::Acceptable && m_status != status::Resolved) {
      Fail(m_operation.Report(RefuseWith(E_ERROR_STATUS),
                              "UpdateErrors failure due to invalid isResolved update on error with this status"));
    }
    const bool on = ReadFlag(value, kBadValue);
    // m_validation is not null here, because Change comes to Resolve with a validation alone.
    m_operation.Check([&] { m_validation->SetResolved(m_row, on); }, "UpdateValidationStatusIsResolved failure");
  }

  static constexpr char kBadValue[] = "UpdateErrors failure due to invalid field value";

  const Operation& m_operation;
  IValidation* m_validation;
  IRow* m_row;
  int64_t m_status = status::Open;  // before this request
};

// A global id that names no error that the caller may see is passed over: the error may have been mended since the
// client saw it.
void UpdateGroup(const Operation& operation, RuleType ruleType, ErrorType type, const ErrorFeatureMap& errors) {
  // Stays null for topology rules, which is how ErrorUpdate tells the two sorts of error apart.
  ComPtr<IValidation> validation;
  ComPtr<ITable> table;
  if (ruleType == RuleType::TopologyRules) {
    table = operation.Check([&] { return GetTopologyErrorTable(operation, type); }, "GetTopologyErrorTable failure");
  } else {
    validation = operation.Check([&] { return operation.GetValidation(); }, "get_ErrorTable failure");
    table = operation.Check([&] { return validation->GetErrorTable(type); }, "get_ErrorTable failure");
  }
  const TableInfoPtr info = table->Info();
  const OwnershipAccess& ownership = operation.call.server.Map()->Ownership();
  const String own = OwnershipCondition(ownership, *info, CurrentCaller(), Access::Query);
  // Both conditions must hold: the one on the rows that an error mentions and the one on the owner
  // of the error row. What they exclude is not found, and so counts as passed over.
  QueryFilter filter{.where = And(GetMentionAccess(ownership, table, CurrentCaller(), Access::Query), own),
                     .keyField = info->fields[info->globalId].name};
  for (const auto& [globalId, changes] : errors) filter.keys.push_back(globalId);
  const ComPtr<ICursor> rows = operation.Check([&] { return table->Search(filter, false); }, "Search failure");
  // `at` throws for a text that is no key, so the table's text for a global id must be spelled as
  // GuidText spells it.
  while (const ComPtr<IRow> row = operation.Check([&] { return rows->NextRow(); }, "Search failure"))
    ErrorUpdate(operation, validation, row).Apply(errors.at(row->GetValue(info->globalId).AsText()));
}

}  // namespace

constinit const ParameterTable<UpdateErrorsParams> kUpdateErrorsParameters = TableOf<kUpdateErrorsKeys>;

void HandleREST_UpdateErrorsOperation(Call& call) {
  Operation operation(call);
  const UpdateErrorsParams parameters = operation.Begin(kUpdateErrorsParameters);
  // All groups go into one edit, so a failure in the last also undoes the first. The map's order
  // puts attribute rules before topology rules, whatever the order sent. Nothing is added to the
  // answer.
  operation.Edit(parameters.returnEdits, [&](IJSONObject*) {
    for (const auto& [group, errors] : parameters.errorFeatures)
      UpdateGroup(operation, group.first, group.second, errors);
  });
}

}  // namespace orvane::validation
