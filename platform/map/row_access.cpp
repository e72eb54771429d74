#include "map/row_access.h"

#include <algorithm>

#include "com/error_info.h"
#include "geodatabase/each_row.h"
#include "geodatabase/feature_mentions.h"
#include "geodatabase/validation.h"
#include "json/vocabulary.h"
#include "networks/controller.h"
#include "sql/expression.h"

namespace kelvo {
namespace {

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

// The sources of the network that a table of such rows belongs to, each with the condition for its rows.
HRESULT ReadSources(const OwnershipAccess& rule, ITable* table, const Caller& caller, Access wanted,
                    std::vector<std::tuple<int32_t, ComPtr<ITable>, String>>* sources) {
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(table->GetWorkspace(workspace.Out()));
  for (const int32_t id : ControllersOf(table)) {
    for (const ControllerClass& source : GetControl(workspace, id)->classes) {
      ComPtr<ITable> features;
      if (source.sourceId <= 0) continue;
      RETURN_IF_FAILED(OpenById(workspace, source.classId, features.Out()));
      String own = OwnershipCondition(rule, *features->Info(), caller, wanted);
      sources->emplace_back(source.sourceId, std::move(features), std::move(own));
    }
  }
  return S_OK;
}

HRESULT ListGlobalIds(ITable* table, const String& where, std::vector<String>* literals) {
  const TableInfoPtr info = table->Info();
  const String column = QuoteName(info->fields[info->globalId].name);
  ComPtr<ICursor> rows;
  RETURN_IF_FAILED(table->Search(MakeFilter({.where = where, .subFields = column}), true, rows.Out()));
  return ForEachRow(rows, [&](const Cell* row) { literals->push_back(QuoteText(row[0].View())); });
}

}  // namespace

HRESULT GetMentionAccess(const OwnershipAccess& rule, ITable* table, const Caller& caller, Access wanted,
                         String* condition) {
  condition->clear();
  if (!rule.enabled) return S_OK;
  const ClassRole role = MembershipOf(table).role;
  const bool mentions = std::ranges::count(kFeatureMentions, role, &FeatureMention::role) > 0;
  std::vector<std::tuple<int32_t, ComPtr<ITable>, String>> sources;
  if (!mentions) return S_OK;
  // Who deletes what binds a feature changes that feature.
  const Access ofFeature = wanted == Access::Query ? Access::Query : Access::Update;
  RETURN_IF_FAILED(ReadSources(rule, table, caller, ofFeature, &sources));
  if (std::ranges::all_of(sources, [](const auto& source) { return std::get<String>(source).empty(); })) return S_OK;
  std::map<int32_t, String> own;
  for (const auto& [id, features, where] : sources) {
    std::vector<String> ids;
    if (!where.empty()) RETURN_IF_FAILED(ListGlobalIds(features, where, &ids));
    if (!where.empty()) own[id] = ids.empty() ? "NULL" : Join(ids, ",");
  }
  std::vector<String> ends;
  for (const FeatureMention& mention : kFeatureMentions) {
    if (mention.role != role) continue;
    std::vector<String> reachable;
    for (const auto& [id, features, where] : sources) {
      const String isOfSource = Format("%s = %d", mention.source, id);
      reachable.push_back(where.empty() ? isOfSource
                                        : Format("(%s AND %s IN (%s))", isOfSource, mention.feature, own[id]));
    }
    ends.push_back("(" + Join(reachable, " OR ") + ")");
  }
  *condition = "(" + Join(ends, wanted == Access::Query ? " AND " : " OR ") + ")";
  return S_OK;
}

Condition RowAccess::Where() const { return And(Condition(ownership), definition); }

HRESULT GetRowAccess(IMapLayer* layer, const Caller& caller, Access wanted, RowAccess* access) {
  RETURN_IF_FAILED(BindUser(Trim(layer->Info().definition), caller.user, &access->definition));
  const OwnershipAccess& rule = layer->Ownership();
  if (!rule.enabled) return S_OK;
  ComPtr<ITable> table;
  RETURN_IF_FAILED(layer->GetTable(table.Out()));
  if (table) access->ownership = OwnershipCondition(rule, *table->Info(), caller, wanted);
  return S_OK;
}

String OwnershipCondition(const OwnershipAccess& rule, const TableInfo& table, const Caller& caller, Access wanted) {
  return caller.isOwner || !IsClosedToOthers(rule, table, wanted) ? String() : RowsOfUser(table, caller.user);
}

bool NamesUser(std::string_view condition) {
  String bound;
  if (Succeeded(BindUser(condition, {}, &bound))) return bound != condition;
  ClearErrorInfo();
  return true;
}

bool DependsOnCaller(IMapLayer* layer) {
  if (NamesUser(layer->Info().definition)) return true;
  const OwnershipAccess& rule = layer->Ownership();
  ComPtr<ITable> table;
  if (!rule.enabled || layer->GetTable(table.Out()) != S_OK) return false;
  const ClassRole role = MembershipOf(table).role;
  return IsClosedToOthers(rule, *table->Info(), Access::Query) ||
         std::ranges::count(kFeatureMentions, role, &FeatureMention::role) > 0;
}

bool ChoosesRowsOf(std::string_view user, const TableInfo& table, std::string_view condition) {
  const String own = RowsOfUser(table, user);
  return !own.empty() && condition.find(own) != condition.npos;
}

HRESULT GetPublishedFields(IMapLayer* layer, const TableInfo& table, Fields* published) {
  const MapFields* shown = nullptr;
  RETURN_IF_FAILED(layer->GetFields(&shown));
  if (!shown) return E_POINTER;
  const LayerDefinition& definition = layer->Definition();
  std::vector<bool> isPublished(table.fields.Count());
  const auto publish = [&](int position, const MapField* ofMap) {
    if (position < 0 || isPublished[position] || (definition.info.isTable && position == table.shape)) return;
    isPublished[position] = true;
    Field presented = table.fields[position];
    if (ofMap) presented.alias = ofMap->alias;
    published->Add(std::move(presented));
  };
  for (const MapField& field : *shown) publish(table.fields.Find(field.name), &field);
  for (int position = 0; position < table.fields.Count(); ++position) {
    if (IsNeeded(definition, table, position)) publish(position, shown->FindAny(table.fields[position].name));
  }
  return S_OK;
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
  const auto isSubtypeField = [&](const String& name) { return table.fields.Find(name) == subtypeField; };
  return subtypeField >= 0 && std::ranges::any_of(drawnBy, isSubtypeField) ? subtypeField
                                                                           : table.fields.Find(drawnBy[0]);
}

}  // namespace kelvo
