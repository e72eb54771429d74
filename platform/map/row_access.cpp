/*
 * Works out which rows a caller may query, change or delete, as SQL conditions, and which fields
 * he gets to see. GetRowAccess joins a layer's definition with OwnershipCondition.
 * GetMentionAccess carries the same ownership over to rows that merely name features: it gathers
 * the classes they may name, lists the keys the caller may reach in each, and builds a condition
 * from these. The fields start from those of the map and add the ones clients need, among them the
 * field found by FindTypeField.
 */
#include "map/row_access.h"

#include <algorithm>

#include "geodatabase/each_row.h"
#include "geodatabase/feature_mentions.h"
#include "geodatabase/validation.h"
#include "json/vocabulary.h"
#include "networks/controller.h"
#include "sql/expression.h"

namespace kelvo {
namespace {

// Without a column for the creator nobody's rows can be told apart, so such a table counts as
// open. Whatever is neither Query nor Update is judged as Delete.
bool IsClosedToOthers(const OwnershipAccess& rule, const TableInfo& table, Access wanted) {
  if (!rule.enabled || !table.tracking.enabled || table.tracking.creator.empty()) return false;
  return !(wanted == Access::Query    ? rule.othersMayQuery
           : wanted == Access::Update ? rule.othersMayUpdate
                                      : rule.othersMayDelete);
}

// Clients know every row by its ids and draw it by its shape.
bool IsNeeded(const LayerDefinition& layer, const TableInfo& table, int position) {
  return position == table.objectId || position == table.globalId || position == table.shape ||
         position == FindTypeField(layer, table);
}

bool IsFinding(ClassRole role) { return IsErrorRole(role) || role == ClassRole::DirtyAreas; }

// The columns by which a row names a class and one of its rows.
struct Mention {
  std::string_view ofClass, ofRow;
  // Set for the second mention of an error, which may be null; a null class then satisfies that
  // end of the condition.
  bool isOptional = false;
};

// Empty for a role whose rows name no features by column. GetMentionAccess relies on this to tell
// such tables from the others.
std::vector<Mention> MentionsIn(ClassRole role) {
  if (IsErrorRole(role)) {
    return {{kErrorMentions[0].classId, kErrorMentions[0].objectId},
            {kErrorMentions[1].classId, kErrorMentions[1].objectId, true}};
  }
  std::vector<Mention> mentions;
  for (const FeatureMention& mention : kFeatureMentions) {
    if (mention.role == role) mentions.push_back({mention.source, mention.feature});
  }
  return mentions;
}

struct NamedClass {
  int32_t id = 0;  // As mentions name it.
  ComPtr<ITable> features;
  // For its rows.
  String where;
};

// Those that rows of the table may name: the sources of its network, or what its controller checks.
std::vector<NamedClass> NamedClassesOf(const OwnershipAccess& rule, ITable* table, const Caller& caller,
                                       Access wanted) {
  const bool isFinding = IsFinding(MembershipOf(table).role);
  std::vector<NamedClass> classes;
  const ComPtr<IWorkspace> workspace = table->GetWorkspace();
  for (const int32_t id : ControllersOf(table)) {
    for (const ControllerClass& member : GetControl(workspace, id)->classes) {
      // Rows of errors and dirty areas concern the ordinary classes, known by class id, so classes
      // that hold findings themselves are passed over. Other tables name their features by source
      // id, and a member without a positive one cannot be named.
      if (isFinding ? IsFinding(member.role) : member.sourceId <= 0) continue;
      ComPtr<ITable> features = workspace->OpenTable(member.classId);
      String where = OwnershipCondition(rule, *features->Info(), caller, wanted);
      classes.push_back({isFinding ? member.classId : member.sourceId, std::move(features), std::move(where)});
    }
  }
  return classes;
}

// The rows that errors name, by class.
std::map<int32_t, IdSet> NamedRowsOf(ITable* errors) {
  std::map<int32_t, IdSet> rows;
  for (const Mention& mention : MentionsIn(MembershipOf(errors).role)) {
    const String columns = Format("%s,%s", mention.ofClass, mention.ofRow);
    ForEachRow(errors, {.subFields = columns}, [&](const Cell* error) {
      // Both mentions feed the same map, so the rows of a class are gathered whichever end names
      // them. A mention with a null in it names no row and is skipped.
      if (!error[0].IsNull() && !error[1].IsNull()) rows[static_cast<int32_t>(error[0].i)].Add(error[1].i);
    });
  }
  return rows;
}

// Of the rows that the caller may reach, as elements of a list in SQL: the object ids, if among those, else the global
// ids.
String KeysOf(const NamedClass& named, const std::optional<IdSet>& among) {
  const TableInfoPtr info = named.features->Info();
  const Field& key = info->fields[among ? info->objectId : info->globalId];
  std::vector<String> literals;
  // Given ids keep the list to rows that errors name, instead of all that the caller may reach in
  // the class.
  const QueryFilter filter{.where = named.where, .subFields = QuoteName(key.name), .ids = among};
  ForEachRow(named.features, filter,
             [&](const Cell* row) { literals.push_back(among ? std::to_string(row[0].i) : QuoteText(row[0].View())); });
  // SQL allows no empty list, and a comparison with NULL is not true, so IN (NULL) matches no row.
  return literals.empty() ? "NULL" : Join(literals, ",");
}

}  // namespace

// Dirty areas have no mentions but still tell where features lie, hence the separate test for
// findings.
bool TellsOfFeatures(ClassRole role) { return IsFinding(role) || !MentionsIn(role).empty(); }

String GetMentionAccess(const OwnershipAccess& rule, ITable* table, const Caller& caller, Access wanted) {
  if (!rule.enabled) return {};
  const ClassRole role = MembershipOf(table).role;
  if (!TellsOfFeatures(role)) return {};
  // Who deletes what binds a feature changes that feature.
  const Access ofFeature = wanted == Access::Query ? Access::Query : Access::Update;
  const std::vector<NamedClass> classes = NamedClassesOf(rule, table, caller, ofFeature);
  // If no class is limited for this caller, neither are the rows that name its features.
  if (std::ranges::all_of(classes, &String::empty, &NamedClass::where)) return {};
  const std::vector<Mention> mentions = MentionsIn(role);
  // Without columns to test, rows cannot be judged one by one, so a single limited class closes
  // them all.
  if (mentions.empty()) return "1 = 0";
  std::map<int32_t, IdSet> inError;
  if (IsErrorRole(role)) inError = NamedRowsOf(table);
  // Keys are fetched once for each limited class and then serve both ends. Open classes need no
  // list.
  std::map<int32_t, String> own;
  for (const NamedClass& named : classes) {
    if (named.where.empty()) continue;
    own[named.id] = KeysOf(named, IsErrorRole(role) ? std::optional(inError[named.id]) : std::nullopt);
  }
  std::vector<String> ends;
  for (const Mention& mention : mentions) {
    std::vector<String> reachable;
    if (mention.isOptional) reachable.push_back(Format("%s IS NULL", mention.ofClass));
    for (const NamedClass& named : classes) {
      const String isOfClass = Format("%s = %d", mention.ofClass, named.id);
      // If class 4 is open and class 7 limited to rows 12 and 15, the end reads (c = 4 OR (c = 7
      // AND r IN (12,15))), with c and r for the two columns. A row naming some other class fails
      // it.
      reachable.push_back(named.where.empty() ? isOfClass
                                              : Format("(%s AND %s IN (%s))", isOfClass, mention.ofRow, own[named.id]));
    }
    ends.push_back("(" + Join(reachable, " OR ") + ")");
  }
  // For reading, both ends have to hold, as a row would otherwise reveal a feature that the caller
  // may not see. For changing, one end that holds is enough.
  return "(" + Join(ends, wanted == Access::Query ? " AND " : " OR ") + ")";
}

Condition RowAccess::Where() const { return And(Condition(ownership), definition); }

RowAccess GetRowAccess(IMapLayer* layer, const Caller& caller, Access wanted) {
  RowAccess access;
  // A definition of blanks alone is trimmed to an empty one, which holds for every row.
  access.definition = BindUser(Trim(layer->Info().definition), caller.user);
  const OwnershipAccess& rule = layer->Ownership();
  const ComPtr<ITable> table = rule.enabled ? layer->GetTable() : nullptr;
  if (table) access.ownership = OwnershipCondition(rule, *table->Info(), caller, wanted);
  return access;
}

String ShownRows(IMapLayer* layer, const Caller& caller) {
  // The name of the table in front keeps the text from being empty when no condition applies.
  return Format("%s: %s", layer->GetTable()->Name(), GetRowAccess(layer, caller, Access::Query).Where().Text());
}

// Empty means no limit, as for the owner. Otherwise the caller gets the rows made under his name;
// if the creator's column is gone, none can be shown to be his, so the condition matches nothing.
String OwnershipCondition(const OwnershipAccess& rule, const TableInfo& table, const Caller& caller, Access wanted) {
  if (caller.isOwner || !IsClosedToOthers(rule, table, wanted)) return {};
  // Another program has dropped the column.
  return table.fields.Find(table.tracking.creator) < 0 ? "1 = 0" : RowsOfUser(table, caller.user);
}

// Binding an empty name alters the text only where CURRENT_USER stands, so any difference means
// that it is there.
bool NamesUser(std::string_view condition) { return BindUser(condition, {}) != condition; }

bool DependsOnCaller(IMapLayer* layer) {
  if (NamesUser(layer->Info().definition)) return true;
  const OwnershipAccess& rule = layer->Ownership();
  // The table is opened only when the rule could make a difference; a layer whose table is not to
  // be had counts as the same for everybody.
  const ComPtr<ITable> table = rule.enabled && !rule.othersMayQuery ? layer->TryTable() : nullptr;
  if (!table) return false;
  return IsClosedToOthers(rule, *table->Info(), Access::Query) || TellsOfFeatures(MembershipOf(table).role);
}

bool ChoosesRowsOf(std::string_view user, const TableInfo& table, std::string_view condition) {
  const String own = RowsOfUser(table, user);
  // Compares text, so it finds only conditions that hold exactly what RowsOfUser writes for this
  // user. The test for empty is needed because an empty text is found in every condition.
  return !own.empty() && condition.find(own) != condition.npos;
}

bool IsAttachmentTable(ITable* table) { return table->Info()->holdsAttachments; }

bool IsKeptByNetwork(const Membership& member) {
  return member.role == ClassRole::DirtyObjects ||
         (member.controller == DatasetType::TraceNetwork && member.role == ClassRole::Associations);
}

Fields GetPublishedFields(IMapLayer* layer, const TableInfo& table) {
  Fields published;
  const MapFields* shown = layer->GetFields();
  if (!shown) Fail(E_POINTER);
  const LayerDefinition& definition = layer->Definition();
  std::vector<bool> isPublished(table.fields.Count());
  const auto publish = [&](int position, const MapField* ofMap) {
    // Passes over fields of the map that this table lacks, fields already taken, and the shape
    // where the layer is a plain table. Marking positions keeps a field from appearing twice when
    // both loops below reach it.
    if (position < 0 || isPublished[position] || (definition.info.isTable && position == table.shape)) return;
    isPublished[position] = true;
    Field presented = table.fields[position];
    if (ofMap) presented.alias = ofMap->alias;
    published.Add(std::move(presented));
  };
  // The map's fields come first and in its order; the needed ones that are still missing follow in
  // the order of the table.
  for (const MapField& field : *shown) publish(table.fields.Find(field.name), &field);
  for (int position = 0; position < table.fields.Count(); ++position) {
    if (IsNeeded(definition, table, position)) publish(position, shown->FindAny(table.fields[position].name));
  }
  return published;
}

bool HasTypes(const LayerInfo& layer, const TableInfo& table) {
  return !EqualNoCase(layer.type, c_CatalogLayer) && table.featureType != FeatureType::Annotation &&
         table.featureType != FeatureType::Dimension;
}

int FindTypeField(const LayerDefinition& layer, const TableInfo& table) {
  const int subtypeField = table.subtypes.empty() ? -1 : table.subtypeField;
  if (layer.info.isTable) return subtypeField;
  const std::vector<String>& drawnBy = layer.renderer.fields;
  if (layer.renderer.kind != Renderer::Kind::UniqueValues || drawnBy.empty() || !HasTypes(layer.info, table)) return -1;
  // An unknown name also gives a negative position, which could equal a missing subtype field;
  // hence the test for subtypeField >= 0 below. With S as the subtype field, a renderer over A and
  // S gives S, and one over A and B gives A.
  const auto isSubtypeField = [&](const String& name) { return table.fields.Find(name) == subtypeField; };
  return subtypeField >= 0 && std::ranges::any_of(drawnBy, isSubtypeField) ? subtypeField
                                                                           : table.fields.Find(drawnBy[0]);
}

}  // namespace kelvo
