#include "layer/related_objects.h"

#include <algorithm>
#include <unordered_map>

#include "layer/versioned_table.h"
#include "module/log.h"

// Ids alone are read until the page is chosen; only its rows become objects.
namespace orvane {
namespace {

constexpr char kMethod[] = "GraphicFeatureLayer::QueryRelatedObjects";
constexpr QueryRules kRelatedRules{.needsCriteria = false, .prefersOutputReference = true, .method = kMethod};

using IdPairs = std::vector<std::pair<int64_t, int64_t>>;

struct IdGroup {
  int64_t source;
  std::vector<int64_t> related;
};

// A side without versions or history stays in the published state, so the other one decides.
HRESULT OpenRelationship(const GraphicFeatureLayer& source, const RelateInfo& relation,
                         const GraphicFeatureLayer& related, const LayerRequest& request,
                         IRelationshipClass** relationship) {
  ComPtr<IWorkspace> workspace;
  for (const GraphicFeatureLayer* side : {&related, &source}) {
    ComPtr<ITable> table;
    RETURN_IF_FAILED(
        GetTableInVersionAndMoment(*side, kMethod, request.gdbVersion, request.historicMoment, table.Out()));
    RETURN_IF_FAILED(table->GetWorkspace(workspace.Out()));
    if (table != side->source.table) break;
  }
  RETURN_IF_FAILED(workspace->OpenRelationshipClass(relation.className, relationship));
  if (relation.tableId >= 0 || !query<ITable>(*relationship)) return S_OK;
  return Refuse(E_FAIL, Format("The table of the relationship %s is not part of the service.", relation.name));
}

// The rows of the related layer that a client may see, with its condition.
LayerQuery RelatedRows(const RelatedQuery& query, IdSet ids) {
  LayerQuery rows{query};
  rows.definitionExpression = query.definitionExpression;
  rows.filter.ids = std::move(ids);
  return rows;
}

// Groups come in the order of their first rows.
HRESULT GroupPairs(const GraphicFeatureLayer& related, const RelatedQuery& query, const IdPairs& pairs,
                   std::vector<IdGroup>* groups) {
  IdSet candidates;
  std::unordered_map<int64_t, std::vector<int64_t>> sourcesOf;
  for (const auto& [source, id] : pairs) {
    candidates.Add(id);
    sourcesOf[id].push_back(source);
  }
  LayerQuery rows = RelatedRows(query, std::move(candidates));
  if (!query.returnCountOnly) rows.filter.orderBy = query.orderByFields;
  PreparedQuery prepared;
  std::vector<int64_t> ordered;
  RETURN_IF_FAILED(PrepareQuery(related, rows, kRelatedRules, &prepared));
  RETURN_IF_FAILED(SearchIds(related, prepared, &ordered));

  std::unordered_map<int64_t, size_t> positionOf;
  for (int64_t id : ordered) {
    for (int64_t source : sourcesOf[id]) {
      const auto [position, isNew] = positionOf.try_emplace(source, groups->size());
      if (isNew) groups->push_back({source, {}});
      (*groups)[position->second].related.push_back(id);
    }
  }
  return S_OK;
}

std::vector<IdGroup> SelectPage(const std::vector<IdGroup>& groups, const RelatedQuery& query, bool* exceeded) {
  const bool isPaged = query.resultRecordCount > 0;
  const int64_t limit = query.options.maxRecordCount;
  const int64_t most = isPaged ? std::min(query.resultRecordCount, limit) : limit;
  int64_t toSkip = std::max<int64_t>(query.resultOffset, 0), taken = 0;
  std::vector<IdGroup> page;
  *exceeded = false;
  for (const IdGroup& group : groups) {
    if (*exceeded) break;
    const int64_t skipped = std::min<int64_t>(toSkip, std::ssize(group.related));
    const int64_t left = std::ssize(group.related) - skipped, count = std::min(left, most - taken);
    const auto first = group.related.begin() + skipped;
    if (count > 0) page.push_back({group.source, {first, first + count}});
    toSkip -= skipped;
    taken += count;
    *exceeded = count < left;
  }
  return page;
}

void FillCounts(const std::vector<IdGroup>& all, const IdSet& sources, DataObjectGroups* answer) {
  IdSet withRows;
  for (const IdGroup& group : all) {
    answer->groups.push_back({group.source, DataObjectArray(group.related.size())});
    withRows.Add(group.source);
  }
  for (int64_t source : sources) {
    if (!withRows.Contains(source)) answer->groups.push_back({source, {}});
  }
}

HRESULT ChooseOutputReference(const GraphicFeatureLayer& source, const GraphicFeatureLayer& related,
                              const RelatedQuery& query, ComPtr<ISpatialReference>* reference) {
  if (related.IsTable()) return S_OK;
  *reference = IsUsable(query.outputReference) ? query.outputReference : related.geometry.spatialReference;
  if (!query.datumTransformation ||
      Joins(query.datumTransformation, related.geometry.spatialReference, *reference, nullptr)) {
    return S_OK;
  }
  return LogAndRefuse(E_FAIL, kMethod, "Invalid Datum Transformation in the input for the operation on Layer: %s.",
                      source.name);
}

HRESULT FillObjects(const GraphicFeatureLayer& related, const RelatedQuery& query, const std::vector<IdGroup>& page,
                    DataObjectGroups* answer) {
  IdSet selected;
  for (const IdGroup& group : page) selected.AddAll(group.related);
  LayerQuery rows = RelatedRows(query, selected);
  rows.filter.subFields = Trim(query.outFields).empty() ? related.fields.oidPropName : query.outFields;
  rows.filter.outputReference = answer->spatialReference;
  rows.datumTransformation = query.datumTransformation;
  PreparedQuery prepared;
  ComPtr<ICursor> cursor;
  RETURN_IF_FAILED(PrepareQuery(related, rows, kRelatedRules, &prepared));
  RETURN_IF_FAILED(prepared.table->Search(prepared.filter, true, cursor.Out()));

  DataObjectOptions options = query.options;
  options.method = kMethod;
  options.subFields = rows.filter.subFields;
  DataObjectArray objects;
  bool exceeded = false;
  RETURN_IF_FAILED(ObtainDataObjectArray(related, cursor, options, &objects, &exceeded));
  // They came by ascending id, so each stands where its id does.
  const std::span<const int64_t> ids = selected.Items();
  if (objects.size() != ids.size()) return Refuse(E_FAIL, "Related records were changed while they were read.");
  for (const IdGroup& group : page) {
    DataObjectGroup& filled = answer->groups.emplace_back(DataObjectGroup{group.source, {}});
    for (int64_t id : group.related) {
      filled.objects.push_back(objects[std::lower_bound(ids.begin(), ids.end(), id) - ids.begin()]);
    }
  }
  return S_OK;
}

}  // namespace

HRESULT QueryRelatedObjects(const GraphicFeatureLayer& source, const RelateInfo& relation,
                            const GraphicFeatureLayer& related, const RelatedQuery& query, DataObjectGroups* groups,
                            bool* exceededTransferLimit) {
  if (query.options.maxRecordCount < 0) return E_INVALIDARG;
  DataObjectGroups answer;
  RETURN_IF_FAILED(ChooseOutputReference(source, related, query, &answer.spatialReference));

  ComPtr<IRelationshipClass> relationship;
  IdSet sources;
  IdPairs pairs;
  std::vector<IdGroup> all;
  RETURN_IF_FAILED(OpenRelationship(source, relation, related, query, relationship.Out()));
  RETURN_IF_FAILED(FilterAccessibleIds(source, query, kRelatedRules, query.objectIds, &sources));
  RETURN_IF_FAILED(relationship->Pairs(sources, relation.role, &pairs));
  RETURN_IF_FAILED(GroupPairs(related, query, pairs, &all));

  if (query.returnCountOnly) {
    *exceededTransferLimit = false;
    FillCounts(all, sources, &answer);
  } else {
    RETURN_IF_FAILED(FillObjects(related, query, SelectPage(all, query, exceededTransferLimit), &answer));
  }
  *groups = std::move(answer);
  return S_OK;
}

}  // namespace orvane
