// Marks errors as exceptions or as resolved, and changes their other fields.

#include <map>

#include "base/markup.h"
#include "map/row_access.h"
#include "networks/findings.h"
#include "sibling/controller_layers.h"
#include "validation/handlers.h"

namespace orvane::validation {

enum class RuleType : int32_t { AttributeRules, TopologyRules };

// Field and value, in the order sent.
using AttributeList = std::vector<std::pair<String, Variant>>;
// By global id, as the tables spell it.
using ErrorFeatureMap = std::map<String, AttributeList>;

struct UpdateErrorsParams : EditParameters {
  std::map<std::pair<RuleType, ErrorType>, ErrorFeatureMap> errorFeatures;
};

namespace {

namespace status = names::ValidationErrorStatus;

// It has no field: the status tells it.
constexpr std::string_view kIsResolved = "ISRESOLVED";

template <class Code>
HRESULT TakeWord(IJSONObject* element, std::string_view key, CodeTable words, Code* code) {
  String word;
  RETURN_IF_FAILED(TakeMember(element, key, &word));
  const auto found = CodeOfNoCase(words, word);
  if (found) *code = static_cast<Code>(*found);
  return found ? S_OK : E_PARAMETER_VALUE;
}

HRESULT ReadFeature(IJSONObject* feature, ErrorFeatureMap* features) {
  String text;
  ComPtr<IJSONObject> attributes;
  RETURN_IF_FAILED(TakeMember(feature, "globalId", &text));
  const std::optional<Guid> globalId = GuidOf(text);
  if (!globalId) return E_PARAMETER_VALUE;
  RETURN_IF_FAILED(TakeMember(feature, c_jsonFields, &attributes));
  AttributeList changes(attributes->Count());
  for (int32_t i = 0; i < attributes->Count(); ++i)
    RETURN_IF_FAILED(attributes->GetAt(i, &changes[i].first, &changes[i].second));
  (*features)[GuidText(*globalId)] = std::move(changes);
  return S_OK;
}

// Of an error that is named twice the last mention within an element counts, and the first element.
HRESULT ReadErrorFeatures(UpdateErrorsParams& parameters, std::string_view key) {
  std::vector<ComPtr<IJSONObject>> elements;
  RETURN_IF_FAILED(TakeList(parameters.input, key, &elements));
  for (const ComPtr<IJSONObject>& element : elements) {
    RuleType ruleType = RuleType::AttributeRules;
    ErrorType errorType{};
    if (IsGiven(element, c_ruleType)) RETURN_IF_FAILED(TakeWord(element, c_ruleType, validationRuleTypes, &ruleType));
    RETURN_IF_FAILED(TakeWord(element, c_errorType, validationErrorTypes, &errorType));
    if (ruleType == RuleType::TopologyRules && errorType == ErrorType::Object) return E_PARAMETER_VALUE;
    std::vector<ComPtr<IJSONObject>> features;
    ErrorFeatureMap read;
    RETURN_IF_FAILED(TakeList(element, c_features, &features));
    for (const ComPtr<IJSONObject>& feature : features) RETURN_IF_FAILED(ReadFeature(feature, &read));
    if (!read.empty()) parameters.errorFeatures[{ruleType, errorType}].merge(read);
  }
  return S_OK;
}

using P = UpdateErrorsParams;
constexpr ParameterKey<P> kKeys[] = {
    {c_gdbVersion, Plain<&P::gdbVersion>, Need::Exact},
    {c_sessionId, Plain<&P::sessionId>, Need::Exact},
    {c_errorFeatures, ReadErrorFeatures, Need::Required},
    {c_returnEdits, Plain<&P::returnEdits>, Need::Exact},
};

HRESULT GetTopologyErrorTable(const Operation& operation, ErrorType type, ComPtr<ITable>* table) {
  const MethodLog log = operation.call.server.LogOf("GetTopologyErrorTable");
  ComPtr<ITopology> topology;
  TopologyStep step;
  const HRESULT found = operation.GetTopology(&topology, &step);
  if (found == E_LAYER_MISSING) return log.Failure(E_FAIL, "No topologies in this service");
  if (Failed(found)) return log.Failure(found, step.updating);
  const GeometryType shapes = type == ErrorType::Point  ? GeometryType::Point
                              : type == ErrorType::Line ? GeometryType::Polyline
                                                        : GeometryType::Polygon;
  ComPtr<IFeatureClass> errors;
  const HRESULT opened = topology->GetErrorClass(shapes, errors.Out());
  *table = query<ITable>(errors);
  return *table ? S_OK : log.Failure(Failed(opened) ? opened : E_FAIL, "Cannot get the error class");
}

// The changes of one error row. `validation` is null for the error of a topology, which has no status.
class ErrorUpdate {
 public:
  ErrorUpdate(const Operation& operation, IValidation* validation, IRow* row)
      : m_operation(operation), m_validation(validation), m_row(row) {}

  HRESULT Apply(const AttributeList& changes) {
    if (m_validation) {
      Variant stored;
      if (const HRESULT read = m_row->GetValue(Find(c_fnValidationErrorsErrorStatus), &stored); Failed(read))
        return m_operation.Report(read, "Get error status value from row failure", c_fnValidationErrorsErrorStatus);
      m_status = stored.Integer();
    }
    for (const auto& [name, value] : changes) RETURN_IF_FAILED(Change(name, value));
    return m_operation.Check(m_row->Store(), m_validation ? "Store failure" : "StoreEx failure");
  }

 private:
  int Find(std::string_view name) const { return m_row->GetFields().Find(name); }

  HRESULT Change(const String& name, const Variant& value) const {
    if (m_validation && EqualNoCase(name, kIsResolved)) return Resolve(value);
    const int field = Find(name);
    if (field < 0)
      return m_operation.Report(RefuseWith(E_NO_SUCH_FIELD), "UpdateErrors failure due to invalid field name", name);
    const bool isException = field == Find(m_validation ? c_fnValidationErrorsIsException : errorColumns::kIsException);
    return isException ? MarkException(field, value) : Put(field, value, "put_ValueEx failure");
  }

  // An equal value is not written, so a client may send back what it may not change.
  HRESULT Put(int field, const Variant& value, const char* failureInTopology) const {
    Variant present;
    RETURN_IF_FAILED(m_row->GetValue(field, &present));
    if (present.IsNothing() == value.IsNothing() && !value.Object() && present.AsText() == value.AsText()) return S_OK;
    // Other people's clients show it.
    const HRESULT put = value.IsText() && !IsSafeText(value.Text()) ? Refuse(E_FIELD_VALUE, "The text holds script.")
                                                                    : m_row->PutValue(field, value);
    if (Succeeded(put)) return S_OK;
    const String words = TakeErrorInfo().value_or(ErrorInfo()).description;
    return m_operation.Report(RefuseRequest(put, words), m_validation ? "put_Value failure" : failureInTopology);
  }

  HRESULT ReadFlag(const Variant& value, const char* failure, bool* flag) const {
    Variant number;
    if (value.IsNothing() || Failed(value.ChangeType(VT_I4, &number)))
      return m_operation.Report(RefuseWith(E_FIELD_VALUE), failure);
    *flag = number.Integer() != 0;
    return S_OK;
  }

  HRESULT MarkException(int field, const Variant& value) const {
    if (m_status == status::Acceptable) {
      return m_operation.Report(
          RefuseWith(E_ERROR_STATUS),
          "UpdateErrors failure due to invalid isException update on error with Acceptable status");
    }
    bool on = false;
    RETURN_IF_FAILED(
        ReadFlag(value, m_validation ? "UpdateErrors failure due to invalid isException field value" : kBadValue, &on));
    Variant present;
    RETURN_IF_FAILED(m_row->GetValue(field, &present));
    if (m_validation && on != (present.Integer() != 0)) {
      RETURN_IF_FAILED(
          m_operation.Check(m_validation->SetException(m_row, on), "UpdateValidationStatusIsException failure"));
    }
    return Put(field, on ? 1 : 0, "put_IsException failure");
  }

  HRESULT Resolve(const Variant& value) const {
    if (m_status != status::Open && m_status != status::Acceptable && m_status != status::Resolved) {
      return m_operation.Report(RefuseWith(E_ERROR_STATUS),
                                "UpdateErrors failure due to invalid isResolved update on error with this status");
    }
    bool on = false;
    RETURN_IF_FAILED(ReadFlag(value, kBadValue, &on));
    return m_operation.Check(m_validation->SetResolved(m_row, on), "UpdateValidationStatusIsResolved failure");
  }

  static constexpr char kBadValue[] = "UpdateErrors failure due to invalid field value";

  const Operation& m_operation;
  IValidation* m_validation;
  IRow* m_row;
  int64_t m_status = status::Open;  // before this request
};

// A global id that names no error that the caller may see is passed over: the error may have been mended since the
// client saw it.
HRESULT UpdateGroup(const Operation& operation, RuleType ruleType, ErrorType type, const ErrorFeatureMap& errors) {
  ComPtr<IValidation> validation;
  ComPtr<ITable> table;
  if (ruleType == RuleType::TopologyRules) {
    RETURN_IF_FAILED(operation.Check(GetTopologyErrorTable(operation, type, &table), "GetTopologyErrorTable failure"));
  } else {
    RETURN_IF_FAILED(operation.Check(operation.GetValidation(&validation), "get_ErrorTable failure"));
    RETURN_IF_FAILED(operation.Check(validation->GetErrorTable(type, table.Out()), "get_ErrorTable failure"));
  }
  const TableInfoPtr info = table->Info();
  const OwnershipAccess& ownership = operation.call.server.Map()->Ownership();
  QueryFilter filter{.where = OwnershipCondition(ownership, *info, CurrentCaller(), Access::Query),
                     .keyField = info->fields[info->globalId].name};
  for (const auto& [globalId, changes] : errors) filter.keys.push_back(globalId);
  ComPtr<ICursor> cursor;
  RETURN_IF_FAILED(
      operation.Check(table->Search(MakeFilter(std::move(filter)), false, cursor.Out()), "Search failure"));
  ComPtr<IRow> row;
  HRESULT next = S_OK;
  while ((next = cursor->Next(row.Out())) == S_OK) {
    Variant globalId;
    RETURN_IF_FAILED(row->GetValue(info->globalId, &globalId));
    RETURN_IF_FAILED(ErrorUpdate(operation, validation, row).Apply(errors.at(globalId.AsText())));
  }
  return operation.Check(next, "Search failure");
}

}  // namespace

constinit const ParameterTable<UpdateErrorsParams> kUpdateErrorsParameters = TableOf<kKeys>;

HRESULT HandleREST_UpdateErrorsOperation(Call& call) {
  Operation operation(call);
  UpdateErrorsParams parameters;
  RETURN_IF_FAILED(operation.Begin(kUpdateErrorsParameters, &parameters));
  return operation.Edit(parameters.returnEdits, [&](IJSONObject*) {
    for (const auto& [group, errors] : parameters.errorFeatures)
      RETURN_IF_FAILED(UpdateGroup(operation, group.first, group.second, errors));
    return S_OK;
  });
}

}  // namespace orvane::validation
