/*
 * Reads one table's entry of a plan over a description that starts as the table's present one, or
 * as a new one. Members that are absent leave what is there, and lists are added to, not cut.
 * ReadTableEntry takes the members in a fixed order, because fields are referred to by position
 * and rules name codes of subtypes. Nothing is written to the file here; a contradiction fails
 * with its place in the plan.
 */
#include "plan/table_entry.h"

#include <algorithm>
#include <limits>
#include <set>

#include "plan/domains.h"
#include "plan/words.h"

namespace kelvo::plan {
namespace {

constexpr CodeText kRuleKinds[] = {
    Word(RuleKind::Calculation, "Calculation"),
    Word(RuleKind::Constraint, "Constraint"),
    Word(RuleKind::Validation, "Validation"),
};

// Each is a flag, and ReadEvents joins them with "or".
constexpr CodeText kEvents[] = {Word(kOnInsert, "insert"), Word(kOnUpdate, "update"), Word(kOnDelete, "delete")};

constexpr std::string_view kAnyValue = "*";

// Walks a list of things with names, none of which may stand in it twice.
void ReadEachNamed(EntryReader& table, std::string_view key, const Work<void(EntryReader&, const String&)>& read) {
  // Case is ignored, so "Roads" and "roads" are the same name. Without this test the second entry
  // would quietly be read over the first.
  std::set<String, NoCaseLess> names;
  table.ReadEach(key, [&](EntryReader& entry) {
    const String name = ReadName(entry);
    if (!names.insert(name).second) entry.Reject("name", "stands in the list twice");
    read(entry, name);
  });
}

// Null when the list has none.
template <class Item>
Item* FindNamed(std::vector<Item>& items, std::string_view name) {
  // The pointer is into the vector and holds only until an item is added.
  const auto found = std::ranges::find_if(items, [&](const Item& item) { return EqualNoCase(item.name, name); });
  return found == items.end() ? nullptr : &*found;
}

// What the store would pass over must not look as if it had been done.
void CheckField(EntryReader& entry, const Field& before, const Field& field) {
  // Compared with the state before, so an entry that merely repeats the present length passes for
  // any type.
  if (field.length != before.length && field.type != FieldType::String) entry.Reject("length", "is for texts only");
  if (field.nullable && !before.nullable) entry.Reject("nullable", "cannot become true for a column that exists");
  if (field.type != FieldType::OID && field.type != FieldType::GlobalID) return;
  if (!entry.Value("default").IsNothing()) entry.Reject("default", "cannot be given to an id");
  if (entry.Value("editable").Boolean()) entry.Reject("editable", "cannot be true for an id");
}

void ReadField(const Preparation& work, EntryReader& entry, const String& name, Fields* fields) {
  const int position = FindWholeName(*fields, name);
  const Field before = position < 0 ? Field{.name = name} : (*fields)[position];
  Field field = before;
  // The type is read for present columns too, which may get another one; only a new column cannot
  // do without it.
  if (!ReadWord(entry, "type", kFieldTypes, &field.type) && position < 0) {
    entry.Reject("type", Format("is needed, since there is no column '%s' yet", name));
  }
  // A column that turns into text must not take over the length it had as another type. This
  // stands before "length" is read, so that the plan's own length wins.
  if (field.type != before.type && field.type == FieldType::String) field.length = 0;
  entry.Read("alias", &field.alias);
  entry.ReadWithin("length", 0, std::numeric_limits<int32_t>::max(), &field.length);
  entry.Read("nullable", &field.nullable);
  entry.Read("editable", &field.editable);
  // An absent default leaves the present one, while a null in the plan replaces it. The value is
  // fitted to the type, which therefore has to be read first.
  if (const Variant value = entry.Value("default"); !value.IsNothing() || entry.IsNull("default")) {
    field.defaultValue = Fitted(value, field.type, entry.PathTo("default"));
  }
  if (String domain; entry.Read("domain", &domain)) field.domain = DomainNamed(work, domain, entry.PathTo("domain"));
  // Null takes the domain away; absence keeps it.
  if (entry.IsNull("domain")) field.domain = nullptr;
  CheckField(entry, before, field);
  // A present field stays in its place and a new one goes to the end. Subtypes, rules and groups
  // hold positions of fields, and the comparison of descriptions counts on them too.
  if (position >= 0) (*fields)[position] = std::move(field);
  if (position < 0) fields->Add(std::move(field));
}

// The store adds the columns that are missing.
void ReadTracking(EntryReader& entry, Tracking* tracking) {
  // False does not switch tracking off, and a table that has it already keeps the columns it uses.
  if (bool wanted = false; !entry.Read("tracking", &wanted) || !wanted || tracking->enabled) return;
  *tracking = {.enabled = true, .created = "created", .creator = "creator", .edited = "edited", .editor = "editor"};
}

void ReadSubtype(const Preparation& work, EntryReader& entry, const TableInfo& table, Subtype* subtype) {
  // A subtype that the table has already may leave out its name.
  if (!entry.Read("name", &subtype->name) && subtype->name.empty()) entry.Reject("name", "is needed");
  entry.ReadObject("domains", [&](EntryReader& domains) {
    for (const String& name : domains.Keys()) {
      const String place = domains.PathTo(name);
      const int field = FieldNamed(table, name, place);
      // Null removes the subtype's own entry for the field.
      if (domains.IsNull(name)) {
        subtype->domains.erase(field);
      } else {
        subtype->domains[field] = DomainNamed(work, ReadName(domains, name), place);
      }
    }
  });
  entry.ReadObject("defaults", [&](EntryReader& defaults) {
    for (const String& name : defaults.Keys()) {
      const int field = FieldNamed(table, name, defaults.PathTo(name));
      const Variant value = Fitted(defaults.Value(name), table.fields[field].type, defaults.PathTo(name));
      // As with domains, null removes the entry. Both branches are cast to void, since the two
      // expressions have different types.
      value.IsNothing() ? void(subtype->defaults.erase(field)) : void(subtype->defaults[field] = value);
    }
  });
}

bool ReadSubtypeCode(EntryReader& entry, std::string_view key, const TableInfo& table, int32_t* code) {
  if (!entry.Read(key, code)) return false;
  if (!table.FindSubtype(*code)) entry.Reject(key, "is the code of no subtype");
  return true;
}

void ReadSubtypes(const Preparation& work, EntryReader& entry, TableInfo* table) {
  // Has to be noted before the codes are read, as they add to the same list.
  const bool hadSubtypes = !table->subtypes.empty();
  const int field = FieldNamed(*table, ReadName(entry, "field"), entry.PathTo("field"));
  if (hadSubtypes && field != table->subtypeField) entry.Reject("field", "is not the table's subtype field");
  table->subtypeField = field;
  std::set<int32_t> codes;
  entry.ReadEach("codes", [&](EntryReader& item) {
    int32_t code = 0;
    if (!item.Read("code", &code)) item.Reject("code", "is needed");
    if (!codes.insert(code).second) item.Reject("code", "stands in the list twice");
    // A code that is new is added with nothing but its number, then found again for ReadSubtype,
    // so the pointer is taken after the list may have moved.
    if (!table->FindSubtype(code)) table->subtypes.push_back({.code = code});
    ReadSubtype(work, item, *table, &*std::ranges::find(table->subtypes, code, &Subtype::code));
  });
  if (table->subtypes.empty()) entry.Reject("codes", "is needed");
  // Without a word from the plan, a table that had subtypes keeps its default. Otherwise the
  // field's own default decides if it is one of the codes, else the first subtype does: with codes
  // 1, 2 and 3, a field default of 2 gives 2, and one of 9 gives 1.
  if (!ReadSubtypeCode(entry, "default", *table, &table->defaultSubtype) && !hadSubtypes) {
    const auto initial = table->fields[field].defaultValue.AsInteger();
    const auto named = std::ranges::find_if(table->subtypes, [&](const Subtype& each) { return each.code == initial; });
    table->defaultSubtype = (named == table->subtypes.end() ? table->subtypes.front() : *named).code;
  }
}

// The store passes over another default than that of the subtypes. `places` has those that the plan gives, by field.
void CheckDefaultSubtype(const TableInfo& table, const std::map<int, String>& places) {
  // Only a default that this plan gives to the subtype field can be at odds. If the field says 2
  // and "subtypes" says 3, the failure stands at the field's default. A table without a subtype
  // field finds nothing here.
  const auto given = places.find(table.subtypeField);
  if (given == places.end() || table.fields[given->first].defaultValue.AsInteger() == table.defaultSubtype) return;
  FailAt(given->second, Format("The default subtype is %d, by 'subtypes'.", table.defaultSubtype));
}

std::vector<int> ReadFieldNames(EntryReader& entry, std::string_view key, const TableInfo& table) {
  std::vector<String> names;
  entry.Read(key, &names);
  std::vector<int> fields;
  // An absent member gives an empty list, and each name must be a field of the table.
  for (const String& name : names) fields.push_back(FieldNamed(table, name, entry.PathTo(key)));
  return fields;
}

void ReadFullText(EntryReader& entry, TableInfo* table) {
  for (const int field : ReadFieldNames(entry, "fullText", *table)) {
    // Fields are only added, and one that is in the index already is not entered twice.
    if (std::ranges::count(table->fullText, field) == 0) table->fullText.push_back(field);
  }
}

void ReadEvents(EntryReader& entry, int32_t* events) {
  std::vector<String> words;
  // Without the member a rule keeps its events. With it they are replaced as a whole: "insert" and
  // "update" set those two flags and clear "delete".
  if (!entry.Read("events", &words)) return;
  *events = 0;
  for (const String& word : words) *events |= CodeOfWord(kEvents, word, entry.PathTo("events"));
}

void ReadAttributeRule(EntryReader& entry, const String& name, TableInfo* table) {
  AttributeRule* rule = FindNamed(table->rules, name);
  // Noted before the pointer is set to the new rule. Only a new rule must bring its kind and
  // expression; a present one may change just a single member.
  const bool isNew = !rule;
  if (isNew) rule = &table->rules.emplace_back(AttributeRule{.name = name});
  if (!ReadWord(entry, "kind", kRuleKinds, &rule->kind) && isNew) entry.Reject("kind", "is needed");
  if (!entry.Read("expression", &rule->expression) && isNew) entry.Reject("expression", "is needed");
  if (String field; entry.Read("field", &field)) rule->field = FieldNamed(*table, field, entry.PathTo("field"));
  // Tests the rule as it stands after reading, so a present calculation may rely on the field it
  // had.
  if (rule->kind == RuleKind::Calculation && rule->field < 0) entry.Reject("field", "is needed for a calculation");
  ReadEvents(entry, &rule->events);
  ReadSubtypeCode(entry, "subtype", *table, &rule->subtype);
  entry.Read("message", &rule->message);
  entry.Read("severity", &rule->severity);
  entry.Read("enabled", &rule->enabled);
}

ContingentValue::Entry ReadGroupEntry(const Variant& given, FieldType type, std::string_view place) {
  using Kind = ContingentValue::Entry::Kind;
  // The form of the entry decides: null stands for no value, "*" for any value, an array such as
  // [1, 10] for a range, and anything else for a single value that must fit the field's type.
  if (given.IsNothing()) return {Kind::Null};
  if (given.Text() == kAnyValue) return {Kind::Any};
  const auto ends = query<IJSONArray>(given.Object());
  if (!ends) return {Kind::Code, Fitted(given, type, place)};
  Domain range{.fieldType = type};
  ReadEnds(ends, place, &range);
  return {Kind::Range, range.low, range.high};
}

ContingentValue ReadCombination(IJSONArray* given, const Fields& fields, const FieldGroup& group,
                                std::string_view place) {
  // Entries belong to the group's fields by position, so a group of three fields needs exactly
  // three.
  if (!given || given->Count() != std::ssize(group.fields)) FailAt(place, "It needs one entry for each field.");
  ContingentValue combination;
  for (int32_t i = 0; i < given->Count(); ++i) {
    // The second entry of the third combination is named "values[2][1]" at the end of its path.
    const String entryPlace = Format("%s[%d]", place, i);
    combination.entries.push_back(ReadGroupEntry(given->GetVariant(i), fields[group.fields[i]].type, entryPlace));
  }
  return combination;
}

bool HasCombination(const FieldGroup& group, const ContingentValue& wanted) {
  // The kind is compared too, since "any" and "null" both hold no value and would else look the
  // same.
  const auto sameEntry = [](const ContingentValue::Entry& a, const ContingentValue::Entry& b) {
    const auto same = [](const Variant& x, const Variant& y) { return x.IsNothing() ? y.IsNothing() : x == y; };
    return a.kind == b.kind && same(a.value, b.value) && same(a.high, b.high);
  };
  return std::ranges::any_of(group.values, [&](const ContingentValue& value) {
    return value.subtype == wanted.subtype && std::ranges::equal(value.entries, wanted.entries, sameEntry);
  });
}

void ReadFieldGroup(EntryReader& entry, const String& name, TableInfo* table) {
  const std::vector<int> fields = ReadFieldNames(entry, "fields", *table);
  if (fields.empty()) entry.Reject("fields", "is needed");
  FieldGroup* group = FindNamed(table->fieldGroups, name);
  if (!group) group = &table->fieldGroups.emplace_back(FieldGroup{.name = name, .fields = fields});
  // The order counts as well: the combinations that are stored follow it, so the same fields in
  // another order would give them another meaning.
  if (group->fields != fields) entry.Reject("fields", "are not those of the table's group of that name");
  entry.Read("restrictive", &group->restrictive);
  ComPtr<IJSONArray> values;
  if (!entry.Read("values", &values)) return;
  for (int32_t i = 0; i < values->Count(); ++i) {
    const String place = entry.PathTo(Format("values[%d]", i));
    ComPtr<IJSONArray> given;
    values->Get(i, &given);
    ContingentValue combination = ReadCombination(given, table->fields, *group, place);
    // A combination that the group has already is passed over. So a plan that is applied again
    // leaves the number of values as it was, and by that number a change of the group is
    // recognised.
    if (!HasCombination(*group, combination)) group->values.push_back(std::move(combination));
  }
}

// Each sees what those before it have set. The rules that the plan names stand in its order, a new one before the next
// that the table had already; the others keep their places.
void PutInOrder(const std::vector<String>& named, size_t present, std::vector<AttributeRule>* rules) {
  const auto isNamed = [&](const AttributeRule& rule) {
    return std::ranges::any_of(named, [&](const String& name) { return EqualNoCase(name, rule.name); });
  };
  // With A, B, C present and C, X, A named, the place of A takes C, B stays, and the place of C
  // takes X and A: C, B, X, A. New names behind the last present one go to the end, so A, X gives
  // A, B, C, X.
  std::vector<AttributeRule> ordered;
  auto next = named.begin();
  const auto takeUpToNextPresent = [&] {
    for (bool wasPresent = false; next != named.end() && !wasPresent; ++next) {
      const AttributeRule* rule = FindNamed(*rules, *next);
      // Rules that are new were appended behind the first `present` ones, so the address tells
      // them apart. `rules` must stay unchanged until all have been copied.
      wasPresent = rule < rules->data() + present;
      ordered.push_back(*rule);
    }
  };
  for (size_t i = 0; i < present; ++i) {
    isNamed((*rules)[i]) ? takeUpToNextPresent() : ordered.push_back((*rules)[i]);
  }
  while (next != named.end()) takeUpToNextPresent();
  *rules = std::move(ordered);
}

}  // namespace

void ReadTableEntry(const Preparation& work, EntryReader& entry, TableInfo* table) {
  entry.Read("alias", &table->alias);
  // Remembers where the plan gives a default, so that CheckDefaultSubtype can name that place.
  std::map<int, String> defaults;
  ReadEachNamed(entry, "fields", [&](EntryReader& field, const String& name) {
    ReadField(work, field, name, &table->fields);
    if (!field.Value("default").IsNothing() || field.IsNull("default"))
      defaults[table->fields.Find(name)] = field.PathTo("default");
  });
  ReadTracking(entry, &table->tracking);
  entry.ReadObject("subtypes", [&](EntryReader& subtypes) { ReadSubtypes(work, subtypes, table); });
  // Only after the subtypes have been read is the default subtype settled.
  CheckDefaultSubtype(*table, defaults);
  ReadFullText(entry, table);
  // Counted before the plan's rules are appended; PutInOrder needs it to know the old from the
  // new.
  const size_t presentRules = table->rules.size();
  std::vector<String> rules;
  ReadEachNamed(entry, "rules", [&](EntryReader& rule, const String& name) {
    ReadAttributeRule(rule, name, table);
    rules.push_back(name);
  });
  PutInOrder(rules, presentRules, &table->rules);
  ReadEachNamed(entry, "fieldGroups",
                [&](EntryReader& group, const String& name) { ReadFieldGroup(group, name, table); });
}

}  // namespace kelvo::plan
