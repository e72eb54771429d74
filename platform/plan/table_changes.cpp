/*
 * Hands new descriptions of tables to the store and turns what came of it into lines for the user.
 * Differences is the heart: it compares two descriptions piece by piece, each piece reduced by
 * Facts to what matters. ChangeTables keeps the descriptions from before, changes all tables in
 * one call and compares them with what the tables say afterwards, so the lines tell the outcome
 * and not the wish. Differs uses the same comparison to find out whether there is anything to do.
 */
#include "plan/table_changes.h"

#include <algorithm>
#include <tuple>

#include "geodatabase/domains.h"
#include "geodatabase/history.h"
#include "geodatabase/preparing.h"
#include "plan/words.h"

namespace kelvo::plan {
namespace {

using Lines = std::vector<String>;

// A domain that is changed itself has a line of its own.
String NameOf(const DomainPtr& domain) { return domain ? domain->name : ""; }

// The domain counts by its name only. A default that holds nothing is replaced by an empty
// Variant, so that two ways of having none do not look like a change.
auto Facts(const Field& field) {
  return std::tuple(field.type, field.alias, field.length, field.nullable, field.editable, NameOf(field.domain),
                    field.defaultValue.IsNothing() ? Variant() : field.defaultValue);
}

auto Facts(const Subtype& subtype) {
  std::map<int, String> domains;
  for (const auto& [field, domain] : subtype.domains) domains[field] = NameOf(domain);
  return std::tuple(subtype.name, domains, subtype.defaults);
}

auto Facts(const AttributeRule& rule) {
  return std::tuple(rule.kind, rule.events, rule.field, rule.subtype, rule.expression, rule.message, rule.severity,
                    rule.enabled);
}

// A plan only adds to the combinations.
auto Facts(const FieldGroup& group) { return std::tuple(group.restrictive, group.values.size()); }

// A plan adds at the end of each list, so an item is the same as the one that stood in its place.
template <class List>
void CompareLists(std::string_view kind, const List& before, const List& after, Lines* lines) {
  auto old = before.begin();
  for (const auto& item : after) {
    const bool isNew = old == before.end();
    // The iterator moves on only when an old item is left, so it cannot pass the end. With a, b
    // before and a, b, c after, where b differs, the lines are "changed field b" and "new field
    // c". Old items beyond the end of the new list get no line.
    if (isNew || Facts(*old++) != Facts(item)) {
      lines->push_back(Format("%s %s %s", isNew ? "new" : "changed", kind, item.name));
    }
  }
}

// A plan may put them in another order.
void CompareRules(const std::vector<AttributeRule>& before, const std::vector<AttributeRule>& after, Lines* lines) {
  // Collects, in the new order, where each known rule stood before. From A, B, C to B, X, A, C
  // that gives 1, 0, 2, which is not sorted, so there is a line for the order besides the one for
  // X. A new rule alone, as in A, X, B, C, leaves 0, 1, 2 and no such line.
  std::vector<size_t> places;
  for (const AttributeRule& rule : after) {
    const auto old =
        std::ranges::find_if(before, [&](const auto& known) { return EqualNoCase(known.name, rule.name); });
    if (old == before.end()) {
      lines->push_back("new rule " + rule.name);
      continue;
    }
    if (Facts(*old) != Facts(rule)) lines->push_back("changed rule " + rule.name);
    places.push_back(old - before.begin());
  }
  if (!std::ranges::is_sorted(places)) lines->push_back("new order of rules");
}

Lines Differences(const TableInfo& before, const TableInfo& after) {
  Lines lines;
  if (after.alias != before.alias) lines.push_back("alias " + after.alias);
  CompareLists("field", before.fields, after.fields, &lines);
  CompareLists("subtype", before.subtypes, after.subtypes, &lines);
  // A table that gets its first subtypes had no default subtype to change; the lines for the new
  // subtypes say enough.
  if (!before.subtypes.empty() && after.defaultSubtype != before.defaultSubtype) {
    lines.push_back(Format("default subtype %d", after.defaultSubtype));
  }
  CompareRules(before.rules, after.rules, &lines);
  CompareLists("field group", before.fieldGroups, after.fieldGroups, &lines);
  if (after.tracking.enabled != before.tracking.enabled) lines.push_back("tracking");
  if (after.fullText != before.fullText) lines.push_back("full-text index");
  if (after.registration != before.registration) {
    const bool isTraditional = IsVersioned(after.registration) && after.registration != Registration::BranchVersioned;
    lines.push_back(Format("history (%s)%s", WordOf(kHistories, after.registration),
                           isTraditional ? "; only another program can post its versions, so choose branches" : ""));
  }
  return lines;
}

void NoteLines(Preparation& work, const TableInfo& table, const Lines& lines) {
  for (const String& line : lines) work.Note(Format("%s: %s", table.name, line));
}

void NoteChange(Preparation& work, const TableInfo& before, const TableInfo& after) {
  // CompareLists pairs fields by position. A column that has gone from the description would shift
  // all those behind it and make them look changed, so it is taken out of the old list first and
  // gets a line of its own.
  TableInfo kept = before;
  kept.fields = {};
  for (const Field& field : before.fields) {
    if (FindWholeName(after.fields, field.name) >= 0) {
      kept.fields.Add(field);
    } else {
      work.Note(
          Format("%s: the generated column %s stays in the file, but is no longer served", after.name, field.name));
    }
  }
  NoteLines(work, after, Differences(kept, after));
  // Only when tracking has just begun. The columns that the store added for it are missing in
  // `before` and are passed over; the others held the clients' own values until now.
  if (before.tracking.enabled || !after.tracking.enabled) return;
  const Tracking& tracking = after.tracking;
  for (const String& name : {tracking.creator, tracking.created, tracking.editor, tracking.edited}) {
    if (FindWholeName(before.fields, name) < 0) continue;
    work.Note(Format("%s: tracking takes over the column %s: what clients write there is dropped", after.name, name));
  }
}

}  // namespace

ComPtr<ITable> CreateTable(Preparation& work, const TableInfo& wanted, ISpatialReference* reference,
                           std::string_view place) {
  ComPtr<ITable> table = Check(place, [&] { return work.workspace->CreateClass(wanted, reference); });
  // Counts what the table really has, which can be more than `wanted` named.
  const TableInfoPtr made = table->Info();
  work.Note(Format("%s: new table with %d fields", made->name, made->fields.Count()));
  // Alias and fields are the same on both sides, so only the rest gets lines, such as subtypes,
  // rules and history.
  NoteLines(work, *made, Differences({.alias = made->alias, .fields = made->fields}, *made));
  return table;
}

bool LacksSpatialIndex(ITable* table) {
  const auto features = query<IFeatureClass>(table);
  return features && features->LacksSpatialIndex() && table->Info()->objectId >= 0;
}

// Differences sees a domain by its name alone. DomainsOf is compared as well, so that a domain
// which keeps its name but has other contents still counts.
bool Differs(const TableInfo& present, const TableInfo& wanted) {
  return !Differences(present, wanted).empty() || DomainsOf(present) != DomainsOf(wanted);
}

void ChangeTables(Preparation& work, std::span<const TableChange> changes) {
  std::vector<ClassChange> classes;
  std::vector<TableInfoPtr> before;
  std::vector<bool> isIndexed;
  // The state from before has to be taken now, since after the change the tables describe
  // themselves anew. The three lists run parallel to `changes`.
  for (const TableChange& change : changes) {
    classes.push_back({change.table, change.wanted});
    before.push_back(change.table->Info());
    isIndexed.push_back(!LacksSpatialIndex(change.table));
  }
  if (classes.empty()) return;
  size_t place = 0;
  try {
    ChangeClasses(work.workspace, classes, &place);
  } catch (const HResultError& failure) {
    // An index that fits none of the changes means that no single table can be blamed, so the
    // failure is put at "tables".
    FailAt(place < changes.size() ? changes[place].place : "tables", failure);
  }
  for (size_t i = 0; i < changes.size(); ++i) {
    const TableInfoPtr after = changes[i].table->Info();
    // An automatic map numbers its layers so.
    if (after->id != before[i]->id) {
      // With id 3 before and 5 now, the line says "layer 4 in place of 2".
      work.Note(Format("%s: layer %d in place of %d", after->name, after->id - 1, before[i]->id - 1));
    }
    NoteChange(work, *before[i], *after);
    // An index that was missing before is reported as made by this change.
    if (!isIndexed[i]) NoteLines(work, *after, {"spatial index"});
  }
}

void ChangeTable(Preparation& work, ITable* table, const TableInfo& wanted, std::string_view place) {
  const TableChange change{table, &wanted, String(place)};
  ChangeTables(work, {&change, 1});
}

}  // namespace kelvo::plan
