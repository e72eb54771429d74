#include "layer/related_objects.h"

#include <algorithm>
#include <map>
#include <unordered_map>

#include "geodatabase/each_row.h"
#include "layer/versioned_table.h"
#include "module/log.h"

// Ids alone are read until the page is chosen; only its rows become objects. Where the rows are many not even their ids
// are gathered: each source row is asked for its first ones, by the index of the key.
namespace orvane {
namespace {

constexpr char kMethod[] = "GraphicFeatureLayer::QueryRelatedObjects";
constexpr QueryRules kRelatedRules{.needsCriteria = false, .prefersOutputReference = true, .method = kMethod};

// Up to so many pairs one search for all is quicker than one for each source row.
constexpr int64_t kFewPairs = 10'000;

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

// Counts pairs off a page, group by group.
class Page {
 public:
  explicit Page(const RelatedQuery& query)
      : m_toSkip(std::max<int64_t>(query.resultOffset, 0)), m_left(query.options.maxRecordCount) {
    if (query.resultRecordCount > 0) m_left = std::min(m_left, query.resultRecordCount);
  }

  bool IsExceeded() const { return m_exceeded; }
  // How many rows of the next group it must see.
  int64_t Needs() const { return m_toSkip + m_left + 1; }

  // Keeps of the group's rows what belongs to the page.
  void Cut(IdGroup* group) {
    std::vector<int64_t>& ids = group->related;
    const int64_t skipped = std::min<int64_t>(m_toSkip, std::ssize(ids));
    ids.erase(ids.begin(), ids.begin() + skipped);
    m_toSkip -= skipped;
    m_exceeded = std::ssize(ids) > m_left;
    if (m_exceeded) ids.resize(m_left);
    m_left -= std::ssize(ids);
  }

 private:
  int64_t m_toSkip, m_left;
  bool m_exceeded = false;
};

std::vector<IdGroup> SelectPage(std::vector<IdGroup> groups, const RelatedQuery& query, bool* exceeded) {
  Page page(query);
  std::vector<IdGroup> selected;
  for (IdGroup& group : groups) {
    if (page.IsExceeded()) break;
    page.Cut(&group);
    if (!group.related.empty()) selected.push_back(std::move(group));
  }
  *exceeded = page.IsExceeded();
  return selected;
}

// For relationships that lead from each source row to many others.
class ManyRelated {
 public:
  ManyRelated(const GraphicFeatureLayer& related, const RelatedQuery& query, const RelateInfo& relation,
              IRelationshipClass* relationship)
      : m_related(related), m_query(query), m_role(relation.role), m_relationship(relationship) {}

  // S_FALSE when the pairs are few.
  HRESULT Init(const GraphicFeatureLayer& source, const IdSet& sources) {
    const RelationshipInfo& info = m_relationship->Relationship();
    const auto links = query<ITable>(m_relationship);
    const bool isOrigin = m_role == Role::Origin;
    // A foreign key leads back to one row.
    if (!links && !isOrigin) return S_FALSE;
    RETURN_IF_FAILED(ReadKeys(source, sources, isOrigin ? info.originKey : info.destinationKey));
    if (!links) m_keyField = info.originForeignKey;

    LayerQuery rows = RelatedRows(m_query, {});
    rows.filter.ids.reset();
    if (!m_query.returnCountOnly) rows.filter.orderBy = m_query.orderByFields;
    RETURN_IF_FAILED(PrepareQuery(m_related, rows, kRelatedRules, &m_prepared));
    QueryFilter pairs;
    pairs.keyField = isOrigin ? info.originForeignKey : info.destinationForeignKey;
    for (const auto& [id, key] : m_sources) pairs.keys.push_back(key);
    // In the order of the index, so that the search ends with the page.
    pairs.orderBy = pairs.keyField;
    pairs.count = kFewPairs + 1;
    return HasMore(links ? links : m_prepared.table, std::move(pairs));
  }

  HRESULT Count(DataObjectGroups* answer) {
    std::vector<int64_t> withRows;
    RETURN_IF_FAILED(OrderSources(&withRows));
    for (const int64_t source : withRows) {
      QueryFilter rows;
      int64_t count = 0;
      RETURN_IF_FAILED(RowsOf(source, &rows));
      RETURN_IF_FAILED(m_prepared.table->Count(MakeFilter(std::move(rows)), &count));
      answer->groups.push_back({.groupId = source, .counted = count});
    }
    return S_OK;
  }

  HRESULT Select(std::vector<IdGroup>* groups, bool* exceeded) {
    std::vector<int64_t> withRows;
    RETURN_IF_FAILED(OrderSources(&withRows));
    Page page(m_query);
    for (const int64_t source : withRows) {
      if (page.IsExceeded()) break;
      IdGroup group{source, {}};
      RETURN_IF_FAILED(FirstRows(source, page.Needs(), &group.related));
      page.Cut(&group);
      if (!group.related.empty()) groups->push_back(std::move(group));
    }
    *exceeded = page.IsExceeded();
    return S_OK;
  }

 private:
  HRESULT ReadKeys(const GraphicFeatureLayer& source, const IdSet& sources, const String& keyField) {
    LayerQuery rows{m_query};
    rows.filter.ids = sources;
    PreparedQuery prepared;
    RETURN_IF_FAILED(PrepareQuery(source, rows, kRelatedRules, &prepared));
    QueryFilter filter = prepared.filter->Value();
    const String& objectId = source.fields.oidPropName;
    filter.subFields = QuoteName(objectId) + (EqualNoCase(objectId, keyField) ? "" : "," + QuoteName(keyField));
    ComPtr<ICursor> found;
    RETURN_IF_FAILED(prepared.table->Search(MakeFilter(std::move(filter)), true, found.Out()));
    const int idColumn = found->Find(objectId), keyColumn = found->Find(keyField);
    return ForEachRow(found, [&](const Cell* row) {
      const Cell& key = row[keyColumn];
      if (!key.IsNull()) {
        m_sources.emplace(row[idColumn].i, key.kind == Cell::Int ? std::to_string(key.i) : String(key.View()));
      }
    });
  }

  static HRESULT HasMore(ITable* table, QueryFilter pairs) {
    const int64_t most = pairs.count - 1;
    const TableInfoPtr info = table->Info();
    pairs.subFields = QuoteName(info->fields[info->objectId].name);
    ComPtr<ICursor> rows;
    int64_t count = 0;
    RETURN_IF_FAILED(table->Search(MakeFilter(std::move(pairs)), true, rows.Out()));
    RETURN_IF_FAILED(ForEachRow(rows, [&](const Cell*) { ++count; }));
    return count > most ? S_OK : S_FALSE;
  }

  // Those that the client may see, in its order.
  HRESULT RowsOf(int64_t source, QueryFilter* rows) {
    *rows = m_prepared.filter->Value();
    if (!m_keyField.empty()) {
      rows->keyField = m_keyField;
      rows->keys = {m_sources.at(source)};
      return S_OK;
    }
    IdPairs pairs;
    RETURN_IF_FAILED(m_relationship->Pairs({source}, m_role, &pairs));
    rows->ids.emplace();
    for (const auto& [from, id] : pairs) rows->ids->Add(id);
    return S_OK;
  }

  HRESULT FirstRows(int64_t source, int64_t count, std::vector<int64_t>* ids) {
    QueryFilter rows;
    RETURN_IF_FAILED(RowsOf(source, &rows));
    rows.count = count;
    return SearchIds(m_related, m_prepared.table, std::move(rows), ids);
  }

  // The source rows that have related ones, in the order of their first ones.
  HRESULT OrderSources(std::vector<int64_t>* ordered) {
    std::map<int64_t, std::vector<int64_t>> sourcesOf;
    QueryFilter firstRows = m_prepared.filter->Value();
    firstRows.ids.emplace();
    for (const auto& [source, key] : m_sources) {
      std::vector<int64_t> first;
      RETURN_IF_FAILED(FirstRows(source, 1, &first));
      if (first.empty()) continue;
      sourcesOf[first[0]].push_back(source);
      firstRows.ids->Add(first[0]);
    }
    std::vector<int64_t> ids;
    RETURN_IF_FAILED(SearchIds(m_related, m_prepared.table, std::move(firstRows), &ids));
    for (const int64_t id : ids) ordered->insert(ordered->end(), sourcesOf[id].begin(), sourcesOf[id].end());
    return S_OK;
  }

  const GraphicFeatureLayer& m_related;
  const RelatedQuery& m_query;
  const Role m_role;
  IRelationshipClass* const m_relationship;
  std::map<int64_t, String> m_sources;  // with their keys
  String m_keyField;                    // of the related rows; empty where a table links them
  PreparedQuery m_prepared;
};

void AddEmptyGroups(const IdSet& sources, DataObjectGroups* answer) {
  IdSet withRows;
  for (const DataObjectGroup& group : answer->groups) withRows.Add(group.groupId);
  for (int64_t source : sources) {
    if (!withRows.Contains(source)) answer->groups.push_back({.groupId = source});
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
    DataObjectGroup& filled = answer->groups.emplace_back(DataObjectGroup{.groupId = group.source});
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
  std::vector<IdGroup> page;
  *exceededTransferLimit = false;
  RETURN_IF_FAILED(OpenRelationship(source, relation, related, query, relationship.Out()));
  RETURN_IF_FAILED(FilterAccessibleIds(source, query, kRelatedRules, query.objectIds, &sources));
  {
    ManyRelated many(related, query, relation, relationship);
    const HRESULT isMany = many.Init(source, sources);
    RETURN_IF_FAILED(isMany);
    if (isMany == S_OK) {
      RETURN_IF_FAILED(query.returnCountOnly ? many.Count(&answer) : many.Select(&page, exceededTransferLimit));
    } else {
      IdPairs pairs;
      std::vector<IdGroup> all;
      RETURN_IF_FAILED(relationship->Pairs(sources, relation.role, &pairs));
      RETURN_IF_FAILED(GroupPairs(related, query, pairs, &all));
      if (query.returnCountOnly) {
        for (const IdGroup& group : all)
          answer.groups.push_back({.groupId = group.source, .counted = std::ssize(group.related)});
      } else {
        page = SelectPage(std::move(all), query, exceededTransferLimit);
      }
    }
  }
  if (query.returnCountOnly) {
    AddEmptyGroups(sources, &answer);
  } else {
    RETURN_IF_FAILED(FillObjects(related, query, page, &answer));
  }
  *groups = std::move(answer);
  return S_OK;
}

}  // namespace orvane
