/*
 * Turns the wished description of a class into a complete one, or refuses it with E_INVALIDARG.
 * PlanClass copies the wish, and a Planner works on that copy: it takes over what the present
 * class has, adds the fields that each class needs, and fits defaults, domains, subtypes and rules
 * to the fields. Fields are referred to by position throughout, so new ones are only appended, and
 * positions given by the caller keep their meaning. CheckTypes, which compares the field types of
 * two descriptions, is used by the Planner and can also be called alone.
 */
#include "geodatabase/schema/class_plan.h"

#include <algorithm>
#include <set>

#include "geodatabase/preparing.h"
#include "geodatabase/rule_expressions.h"
#include "geodatabase/schema/column_types.h"
#include "sql/conversions.h"

namespace kelvo::schema {
namespace {

constexpr int32_t kUserNameLength = 255;

constexpr GeometryType kShapeTypes[] = {GeometryType::Point,   GeometryType::Multipoint, GeometryType::Polyline,
                                        GeometryType::Polygon, GeometryType::MultiPatch, GeometryType::Any};

// A type may be described anew while the stored values stay the same: a text column may turn out to hold GUIDs, and one
// of whole numbers to be for fractions. The present rows are checked elsewhere.
bool MayBecome(const Field& column, FieldType type, bool isRegistered) {
  // A loose column declares no type, so any may be chosen for it.
  if (type == column.type || column.isLoose) return true;
  if (column.type == FieldType::String && type == FieldType::GUID) return true;
  if (column.type == FieldType::OID || column.type == FieldType::Geometry) return false;
  const bool isOfKind = CellKindOf(type) == CellKindOf(column.type);
  // A wider type is accepted in any case. The way back needs the same kind of cell. Types of one
  // kind of which neither is wider can be exchanged only until the class is registered.
  return IsWider(type, column.type) || (isOfKind && (!isRegistered || IsWider(column.type, type)));
}

class Planner {
 public:
  Planner(const DatasetEntry* present, TableInfo& plan, bool findsMeasures)
      : m_present(present), m_findsMeasures(findsMeasures), m_plan(plan), m_fields(plan.fields) {}

  // The order counts. Present columns come first, so that CompleteKeys finds an existing key
  // instead of adding another. Subtypes set the default of their field before CompleteFields
  // checks it, and CompleteFields runs after the last field is added, so that new ones get an
  // alias and a length too. The class id depends on the shape, and rules are parsed against the
  // final fields.
  void Complete() {
    CheckPositions();
    if (m_present) KeepPresentColumns();
    CompleteKeys();
    CompleteShape();
    CompleteTracking();
    CompleteSubtypes();
    CompleteFields();
    CompleteFieldGroups();
    CompleteNames();
    CheckRules();
    CheckIndexes();
  }

 private:
  template <class... Arguments>
  [[noreturn]] void Invalid(std::string_view format, const Arguments&... arguments) const {
    Fail(E_INVALIDARG, Format("Class '%s': %s", m_plan.name, Format(format, arguments...)));
  }

  bool IsField(int position) const { return position >= 0 && position < m_fields.Count(); }
  bool AreFields(const std::vector<int>& positions) const {
    return std::all_of(positions.begin(), positions.end(), [&](int position) { return IsField(position); });
  }
  // Neither columns nor indexes can be added to these.
  bool IsFixed() const { return m_present && (m_present->isView || m_present->table->objectId < 0); }

  // Before any field is added, which would give a wrong position a meaning.
  void CheckPositions() const {
    // Length, area and subtype field may be negative, which means none, so only their upper end is
    // checked here.
    bool valid = AreFields(m_plan.fullText);
    for (int position : {m_plan.length, m_plan.area, m_plan.subtypeField}) valid &= position < m_fields.Count();
    for (const Index& index : m_plan.indexes) valid &= !index.fields.empty() && AreFields(index.fields);
    for (const FieldGroup& group : m_plan.fieldGroups) valid &= !group.fields.empty() && AreFields(group.fields);
    for (const AttributeRule& rule : m_plan.rules) {
      // A rule may do without a field, except a calculation, which has to fill one.
      valid &= IsField(rule.field) || (rule.field < 0 && rule.kind != RuleKind::Calculation);
    }
    for (const Subtype& subtype : m_plan.subtypes) {
      // CompleteSubtypes uses this position without another check.
      valid &= IsField(m_plan.subtypeField);
      for (const auto& [field, domain] : subtype.domains) valid &= IsField(field);
      for (const auto& [field, value] : subtype.defaults) valid &= IsField(field);
    }
    if (!valid) Invalid("its description names a field that it does not have.");
  }

  // A field that the wish leaves out is not deleted but appended: with a, b and c present, a wish
  // for c and a becomes c, a, b. For the others the column's spelling of the name wins.
  void KeepPresentColumns() {
    const TableInfo& before = *m_present->table;
    CheckTypes(before, m_plan);
    for (const Field& column : before.fields) {
      const int position = m_fields.Find(column.name);
      if (position < 0) {
        m_fields.Add(column);
        continue;
      }
      Field& field = m_fields[position];
      field.name = column.name;
      if (field.type == FieldType::Geometry) {
        // The shape stays as it is stored, whatever the wish says.
        std::tie(field.geometryType, field.hasZ, field.hasM) = std::tie(column.geometryType, column.hasZ, column.hasM);
      }
      // A column may become stricter but not looser: one that forbids NULL goes on doing so.
      field.nullable = field.nullable && column.nullable;
    }
    // All present columns are in the plan by now, so a key in it that the class did not have can
    // only come from the wish.
    if (m_fields.FindType(FieldType::OID) >= 0 && before.objectId < 0) Invalid("it cannot be given a key.");
    if (m_fields.FindType(FieldType::Geometry) >= 0 && before.shape < 0) Invalid("it cannot be given shapes.");
  }

  int AddField(std::string_view name, FieldType type, int32_t length = 0) {
    Field field;
    field.name = name;
    // A name that is taken gets a number, starting with 2: "global_id" becomes "global_id_2", then
    // "global_id_3".
    for (int number = 2; m_fields.Find(field.name) >= 0; ++number) field.name = Format("%s_%d", name, number);
    field.type = type;
    field.length = length;
    m_fields.Add(std::move(field));
    return m_fields.Count() - 1;
  }

  void MakeSystemField(int position) {
    m_fields[position].editable = false;
    m_fields[position].required = true;
  }

  // Gives the position of the field, or -1 if there is none. Then the loop starts at 0 and finds
  // nothing either.
  int FindOnly(FieldType type) const {
    const int position = m_fields.FindType(type);
    for (int i = position + 1; i < m_fields.Count(); ++i) {
      if (m_fields[i].type != type) continue;
      Invalid("'%s' and '%s' are of a type that a class has once.", m_fields[position].name, m_fields[i].name);
    }
    return position;
  }

  // A field of the type serves as the key whatever its name. If there is none it is added, except
  // where no column can be, and then the position stays negative. A default is dropped, since one
  // value for all rows is no key.
  int CompleteKey(FieldType type, std::string_view name) {
    int position = FindOnly(type);
    if (position < 0 && IsFixed()) return position;
    if (position < 0) position = AddField(name, type);
    MakeSystemField(position);
    m_fields[position].nullable = false;
    m_fields[position].defaultValue = {};
    return position;
  }

  void CompleteKeys() {
    m_plan.objectId = CompleteKey(FieldType::OID, "object_id");
    m_plan.globalId = CompleteKey(FieldType::GlobalID, "global_id");
    const bool isIndexed = std::any_of(m_plan.indexes.begin(), m_plan.indexes.end(), [&](const Index& index) {
      return index.unique && index.fields == std::vector{m_plan.globalId};
    });
    // Any unique index on just this field will do. One that covers further fields does not count,
    // as it would allow the same id twice.
    if (!isIndexed && !IsFixed()) m_plan.indexes.push_back({"", {m_plan.globalId}, true, true});
  }

  // A field that the caller named must fit, or the class is refused. Otherwise one is looked for
  // by its usual name, if the caller wants that. Without either the class has no such measure,
  // which is no error.
  void CompleteMeasure(std::string_view name, bool isMeasured, int* position) {
    if (*position < 0 && isMeasured && m_findsMeasures) *position = m_fields.Find(name);
    if (*position < 0) return;
    if (!isMeasured || m_fields[*position].type != FieldType::Double) {
      Invalid("'%s' cannot hold a measure of its shapes.", m_fields[*position].name);
    }
    MakeSystemField(*position);
  }

  void CompleteShape() {
    m_plan.shape = FindOnly(FieldType::Geometry);
    GeometryType type = GeometryType::None;
    if (m_plan.shape >= 0) {
      Field& shape = m_fields[m_plan.shape];
      type = shape.geometryType;
      // Refuses None and all else that is not in kShapeTypes.
      if (std::count(std::begin(kShapeTypes), std::end(kShapeTypes), type) == 0) {
        Invalid("'%s' needs a geometry type.", shape.name);
      }
      shape.required = true;
      shape.hasZ = shape.hasZ || type == GeometryType::MultiPatch;
    }
    // The measures come last, because the geometry type decides which of them the class can have.
    CompleteMeasure(kLengthField, HasLength(type), &m_plan.length);
    CompleteMeasure(kAreaField, HasArea(type), &m_plan.area);
  }

  void CompleteTracking() {
    Tracking& tracking = m_plan.tracking;
    // Once tracking is off, the names are forgotten and the loop below skips all four roles. The
    // fields themselves stay in the class as ordinary ones.
    if (!tracking.enabled) tracking = {};
    const std::pair<String*, FieldType> roles[] = {{&tracking.creator, FieldType::String},
                                                   {&tracking.created, FieldType::Date},
                                                   {&tracking.editor, FieldType::String},
                                                   {&tracking.edited, FieldType::Date}};
    for (const auto& [name, type] : roles) {
      if (name->empty()) continue;
      int position = m_fields.Find(*name);
      // A missing field is added with the type of its role. One that exists must have that type
      // already.
      if (position < 0) position = AddField(*name, type, type == FieldType::String ? kUserNameLength : 0);
      if (m_fields[position].type != type) Invalid("'%s' has the wrong type for tracking edits.", *name);
      *name = m_fields[position].name;
      m_fields[position].editable = false;
    }
  }

  void CheckDomain(const Field& field, const DomainPtr& domain) const {
    if (!domain) return;
    if (domain->name.empty()) Invalid("the domain of '%s' has no name.", field.name);
    if (CellKindOf(domain->fieldType) == CellKindOf(field.type)) return;
    Invalid("the domain '%s' is not for a field like '%s'.", domain->name, field.name);
  }

  void Fit(const Field& field, Variant* value) const {
    // No value fits every field, so empty defaults and open ends pass.
    if (value->IsNothing()) return;
    std::optional<Variant> fitted = FitValue(*value, field.type);
    if (fitted) return std::swap(*value, *fitted);
    Invalid("'%s' cannot hold the value '%s'.", field.name, value->AsText());
  }

  // The value is converted first, so that the length and the domain are checked against what will
  // be stored. A text field of length 0 has no limit.
  void FitDefault(const Field& field, const DomainPtr& domain, Variant* value) const {
    CheckDomain(field, domain);
    Fit(field, value);
    if (field.type == FieldType::String && field.length > 0 &&
        std::cmp_greater(CountChars(value->Text()), field.length)) {
      Invalid("the default of '%s' is longer than %d.", field.name, field.length);
    }
    if (!domain || Allows(*domain, *value)) return;
    Invalid("the default of '%s' lies outside the domain '%s'.", field.name, domain->name);
  }

  void CompleteSubtypes() {
    // Without subtypes the field has no role, and its position is dropped even if the caller gave
    // one.
    if (m_plan.subtypes.empty()) {
      m_plan.subtypeField = -1;
      return;
    }
    Field& selector = m_fields[m_plan.subtypeField];
    if (CellKindOf(selector.type) != Cell::Int || selector.type == FieldType::OID) {
      Invalid("the subtype field '%s' holds no whole numbers.", selector.name);
    }
    // A default that names no subtype gives way to the first one. With codes 10 and 20 and a
    // default of 0, both the default subtype and the default value of the field become 10, in
    // place of any that the field had.
    if (!m_plan.FindSubtype(m_plan.defaultSubtype)) m_plan.defaultSubtype = m_plan.subtypes.front().code;
    selector.defaultValue = m_plan.defaultSubtype;
    for (Subtype& subtype : m_plan.subtypes) {
      // The search has to lead back to this very subtype. If two share a code, it gives the same
      // one for both, and the other is found out.
      if (m_plan.FindSubtype(subtype.code) != &subtype) Invalid("two subtypes have the code %d.", subtype.code);
      for (const auto& [field, domain] : subtype.domains) CheckDomain(m_fields[field], domain);
      for (auto& [field, value] : subtype.defaults) {
        // Checked against the domain for this subtype, which may differ from the field's own.
        FitDefault(m_fields[field], m_plan.DomainOf(field, subtype.code), &value);
      }
    }
  }

  void CompleteFields() {
    std::set<String, NoCaseLess> names;
    for (Field& field : m_fields) {
      if (field.name.empty() || field.name.find('\0') != String::npos) Invalid("a field has no valid name.");
      // Names that differ only in case are the same to SQLite.
      if (!names.insert(field.name).second) Invalid("two fields are named '%s'.", field.name);
      if (field.alias.empty()) field.alias = field.name;
      if (field.modelName.empty()) field.modelName = field.name;
      // Only a text field has a length of its own, and 0 is kept. A negative one, and that of any
      // other type, is replaced.
      if (field.type != FieldType::String || field.length < 0) field.length = UsualLength(field.type);
      FitDefault(field, field.domain, &field.defaultValue);
    }
    const bool grows = m_present && m_fields.Count() > m_present->table->fields.Count();
    const bool hasHistory = m_plan.registration != Registration::NotVersioned;
    const bool hadHistory = m_present && m_present->table->registration != Registration::NotVersioned;
    // Only when a history begins or fields are added. A class that already has one can still be
    // described anew, whatever its fields.
    if (hasHistory && (!hadHistory || grows)) CheckFieldsForHistory();
    if (IsFixed() && (grows || hasHistory)) Invalid("it is a view or has no key, and can only be described.");
  }

  void CheckFieldsForHistory() const {
    // Its triggers compare all fields, and SQLite nests no more than 1,000 comparisons.
    constexpr int kMostFields = 990;
    if (m_fields.Count() > kMostFields) {
      Invalid("a history holds at most %d fields, not %d.", kMostFields, m_fields.Count());
    }
    // SQLite calls no column of a subquery so, and past rows come from one.
    for (const char* name : {"true", "false"}) {
      if (m_fields.Find(name) >= 0) Invalid("a history cannot hold a field named '%s'. Rename it first.", name);
    }
  }

  void CompleteFieldGroups() {
    for (FieldGroup& group : m_plan.fieldGroups) {
      for (ContingentValue& value : group.values) {
        // The entries belong to the group's fields one by one, so their numbers must agree before
        // the loop below uses one index for both. A subtype of -1 needs no counterpart among the
        // subtypes.
        if (value.entries.size() != group.fields.size() ||
            (value.subtype != -1 && !m_plan.FindSubtype(value.subtype))) {
          Invalid("a contingent value does not fit the group '%s'.", group.name);
        }
        for (size_t i = 0; i < group.fields.size(); ++i) {
          Fit(m_fields[group.fields[i]], &value.entries[i].value);
          Fit(m_fields[group.fields[i]], &value.entries[i].high);
        }
      }
    }
  }

  void CompleteNames() {
    if (m_plan.alias.empty()) m_plan.alias = m_plan.name;
    if (m_plan.modelName.empty()) m_plan.modelName = m_plan.name;
    // Only a present view keeps its source. For anything else the text is dropped.
    if (!m_present || !m_present->isView) m_plan.source.clear();
    // An id that was given stays, along with its extension id, so classes of other kinds are not
    // turned into plain ones.
    if (m_plan.classId != kNullGuid) return;
    if (m_plan.featureType == FeatureType::Annotation) {
      m_plan.classId = kAnnotationClassId;
      m_plan.extensionId = kAnnotationExtensionId;
    } else if (m_plan.featureType == FeatureType::Dimension) {
      m_plan.classId = kDimensionClassId;
      m_plan.extensionId = kDimensionExtensionId;
    } else {
      m_plan.classId = m_plan.shape >= 0 ? kFeatureClassId : kTableClassId;
    }
  }

  // For that field.
  bool HadRule(const AttributeRule& rule) const {
    if (!m_present) return false;
    const TableInfo& before = *m_present->table;
    // Fields are compared by name, since the same field may have another position in the plan.
    // `known.field` is tested before it is used as an index, as a rule may have none.
    return std::ranges::any_of(before.rules, [&](const AttributeRule& known) {
      return known.guid == rule.guid && known.kind == rule.kind && known.field >= 0 &&
             before.fields[known.field].name == m_fields[rule.field].name;
    });
  }

  void CheckRules() const {
    // As it will be: until then, whatever clients may not edit counts as another program's.
    TableInfo registered = m_plan;
    // Set in a copy, for IsMaintained alone. The plan keeps its own flag.
    registered.registered = true;
    for (const AttributeRule& rule : m_plan.rules) {
      // Disabled rules and the two kinds of review are not parsed, so a broken expression in them
      // does not stop the change.
      if (!rule.enabled || rule.kind == RuleKind::RowReview || rule.kind == RuleKind::PlaceReview) continue;
      // With another id the values would go to another row. But an older file may have such a rule, and keeps it.
      if (rule.kind == RuleKind::Calculation && registered.IsMaintained(rule.field) && !HadRule(rule)) {
        Invalid("the rule '%s' cannot fill '%s', which the geodatabase keeps itself.", rule.name,
                m_fields[rule.field].name);
      }
      if (!ParseRule(rule, m_fields)) Invalid("the rule '%s' has no expression.", rule.name);
    }
  }

  void CheckIndexes() const {
    // Only text fields can be indexed so, and only where an index can be added at all.
    for (int position : m_plan.fullText) {
      if (m_fields[position].type == FieldType::String && !IsFixed()) continue;
      Invalid("'%s' cannot have a full-text index.", m_fields[position].name);
    }
  }

  const DatasetEntry* m_present;
  const bool m_findsMeasures;
  TableInfo& m_plan;
  // The same fields as in m_plan, not a copy: what is added here is in the plan at once.
  Fields& m_fields;
};

}  // namespace

// The name of a present class wins over the wished one, so a class is not renamed by this.
// `wanted` itself stays untouched.
TableInfo PlanClass(const TableInfo& wanted, const DatasetEntry* present, bool findsMeasures) {
  TableInfo plan = wanted;
  if (present) plan.name = present->name;
  Planner(present, plan, findsMeasures).Complete();
  return plan;
}

}  // namespace kelvo::schema

namespace kelvo {

// Stops at the first type that cannot be changed. Columns that the wish leaves out pass, and
// fields that are new in it are not looked at.
void CheckTypes(const TableInfo& present, const TableInfo& wanted) {
  for (const Field& column : present.fields) {
    const int position = wanted.fields.Find(column.name);
    if (position < 0 || schema::MayBecome(column, wanted.fields[position].type, present.registered)) continue;
    Fail(E_INVALIDARG,
         Format("Class '%s': the type of '%s' cannot be changed so: make a new field.", wanted.name, column.name));
  }
}

}  // namespace kelvo
