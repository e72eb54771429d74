/*
 * Finds the rows of one layer that relate to given rows of another and answers with objects, or
 * counts, grouped by source row. QueryRelatedObjects drops the source ids that the client may not
 * see, then ManyRelated::Init decides between two paths. Few pairs are fetched at once, grouped by
 * GroupPairs and cut by SelectPage; many are searched source by source in ManyRelated. Both paths
 * run the groups through a Page and hand over SelectedGroups of bare ids, which ReadObjects turns
 * into objects with one more search. Counts bypass the page.
 */
#include "layer/related_objects.h"

#include <algorithm>
#include <map>
#include <unordered_map>

#include "layer/versioned_table.h"
#include "module/log.h"

// Ids alone are read until the page is chosen; only its rows become objects. Where the rows are many not even their ids
// are gathered: each source row is asked for its first ones, by the index of the key.
namespace orvane {
namespace {

constexpr char kQueryRelatedObjects[] = "GraphicFeatureLayer::QueryRelatedObjects";
constexpr QueryRules kRelatedRules{
    .needsCriteria = false, .prefersOutputReference = true, .method = kQueryRelatedObjects};

// Up to so many pairs one search for all is quicker than one for each source row.
constexpr int64_t kFewPairs = 10'000;

using IdPairs = std::vector<std::pair<int64_t, int64_t>>;

struct IdGroup {
  int64_t source;
  std::vector<int64_t> related;
};

// A side without versions or history stays in the published state, so the other one decides.
ComPtr<IRelationshipClass> OpenRelationship(const GraphicFeatureLayer& source, const RelateInfo& relation,
                                            const GraphicFeatureLayer& related, const LayerRequest& request) {
  ComPtr<IWorkspace> workspace;
  for (const GraphicFeatureLayer* side : {&related, &source}) {
    const auto table =
        GetTableInVersionAndMoment(*side, kQueryRelatedObjects, request.gdbVersion, request.historicMoment);
    workspace = table->GetWorkspace();
    // A table other than the published one shows that the version or moment took effect on this
    // side, so its workspace is kept. If neither side differs, the source's remains, being tried
    // last.
    if (table != side->source.table) break;
  }
  const ComPtr<IRelationshipClass> relationship = workspace->OpenRelationshipClass(relation.className);
  if (relation.tableId < 0 && query<ITable>(relationship)) {
    Fail(E_FAIL, Format("The table of the relationship %s is not part of the service.", relation.name));
  }
  return relationship;
}

// The rows of the related layer that a client may see, with its condition.
LayerQuery RelatedRows(const RelatedQuery& query, IdSet ids) {
  LayerQuery rows{query};
  rows.definitionExpression = query.definitionExpression;
  rows.filter.ids = std::move(ids);
  return rows;
}

// Groups come in the order of their first rows.
std::vector<IdGroup> GroupPairs(const GraphicFeatureLayer& related, const RelatedQuery& query, const IdPairs& pairs) {
  // The pairs are turned round, from related row to its sources, so that one ordered search serves
  // all groups. With the pairs (1,10), (2,10), (1,11) and the order 11, 10, row 11 opens the group
  // of source 1, then row 10 joins it and opens the group of source 2: 1 has 11, 10 and 2 has 10.
  IdSet candidates;
  std::unordered_map<int64_t, std::vector<int64_t>> sourcesOf;
  for (const auto& [source, id] : pairs) {
    candidates.Add(id);
    sourcesOf[id].push_back(source);
  }
  LayerQuery rows = RelatedRows(query, std::move(candidates));
  // A count does not depend on the order, so the sort is spared.
  if (!query.returnCountOnly) rows.filter.orderBy = query.orderByFields;

  std::vector<IdGroup> groups;
  std::unordered_map<int64_t, size_t> positionOf;
  // Related rows that fail the client's condition do not come back from this search, and their
  // pairs drop out with them.
  for (const int64_t id : SearchIds(related, PrepareQuery(related, rows, kRelatedRules))) {
    for (const int64_t source : sourcesOf[id]) {
      // The size before the insertion is the index that a new group gets in the next line; for a
      // known source the stored index stays.
      const auto [position, isNew] = positionOf.try_emplace(source, groups.size());
      if (isNew) groups.push_back({source, {}});
      groups[position->second].related.push_back(id);
    }
  }
  return groups;
}

// Counts pairs off a page, group by group.
class Page {
 public:
  // An offset of -1, the default, skips nothing. A record count of zero or less leaves the
  // server's limit in force, and a larger one than that limit is cut to it.
  explicit Page(const RelatedQuery& query)
      : m_toSkip(std::max<int64_t>(query.resultOffset, 0)), m_left(query.options.maxRecordCount) {
    if (query.resultRecordCount > 0) m_left = std::min(m_left, query.resultRecordCount);
  }

  bool IsExceeded() const { return m_exceeded; }
  // How many rows of the next group it must see.
  int64_t Needs() const { return m_toSkip + m_left + 1; }

  // Keeps of the group's rows what belongs to the page.
  void Cut(IdGroup& group) {
    // With 3 rows to skip and room for 4, groups of 2, 5 and 3 rows go like this: the first is
    // skipped whole, the second loses one row and fills the page, the third finds no room, so it
    // is emptied and the page is exceeded. A page that is just full does not count as exceeded
    // until a further row turns up.
    std::vector<int64_t>& ids = group.related;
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

// The ids of one page, without empty groups, and whether more rows were waiting behind it.
struct SelectedGroups {
  std::vector<IdGroup> groups;
  bool exceeded = false;
};

SelectedGroups SelectPage(std::vector<IdGroup> groups, const RelatedQuery& query) {
  Page page(query);
  SelectedGroups selected;
  for (IdGroup& group : groups) {
    if (page.IsExceeded()) break;
    page.Cut(group);
    // A group that was skipped whole or found no room left is not part of the answer.
    if (!group.related.empty()) selected.groups.push_back(std::move(group));
  }
  selected.exceeded = page.IsExceeded();
  return selected;
}

// For relationships that lead from each source row to many others.
class ManyRelated {
 public:
  // References and a bare pointer are kept, so the layer, the query and the relationship must
  // outlive this object. Init has to succeed before Count or Select is called, since it fills the
  // keys and the prepared query that they read.
  ManyRelated(const GraphicFeatureLayer& related, const RelatedQuery& query, const RelateInfo& relation,
              IRelationshipClass* relationship)
      : m_related(related), m_query(query), m_role(relation.role), m_relationship(relationship) {}

  // False when the pairs are few.
  bool Init(const GraphicFeatureLayer& source, const IdSet& sources) {
    const RelationshipInfo& info = m_relationship->Relationship();
    const auto links = query<ITable>(m_relationship);
    const bool isOrigin = m_role == Role::Origin;
    // A foreign key leads back to one row.
    if (!links && !isOrigin) return false;
    ReadKeys(source, sources, isOrigin ? info.originKey : info.destinationKey);
    // Without a table of links the related rows carry the key themselves and can be searched by
    // it. With one this stays empty, and RowsOf asks the relationship for the pairs.
    if (!links) m_keyField = info.originForeignKey;

    LayerQuery rows = RelatedRows(m_query, {});
    // RelatedRows has set an empty id set here. It is taken away, not filled, because the rows are
    // chosen later for one source at a time.
    rows.filter.ids.reset();
    if (!m_query.returnCountOnly) rows.filter.orderBy = m_query.orderByFields;
    m_prepared = PrepareQuery(m_related, rows, kRelatedRules);
    QueryFilter pairs;
    pairs.keyField = isOrigin ? info.originForeignKey : info.destinationForeignKey;
    for (const auto& [id, key] : m_sources) pairs.keys.push_back(key);
    // The filter holds the keys alone, so the client's condition does not lower the number.
    // Exactly 10,000 pairs still count as few.
    return (links ? links : m_prepared.table)->HasMoreThan(kFewPairs, pairs);
  }

  // Sources without visible rows are missing here; the caller adds them with AddEmptyGroups.
  DataObjectGroupArray Count() {
    DataObjectGroupArray counts;
    for (const int64_t source : SourcesInOrder()) {
      counts.push_back({.groupId = source, .counted = m_prepared.table->Count(RowsOf(source))});
    }
    return counts;
  }

  SelectedGroups Select() {
    Page page(m_query);
    SelectedGroups selected;
    for (const int64_t source : SourcesInOrder()) {
      // Leaving here spares the searches for all the sources that remain.
      if (page.IsExceeded()) break;
      // One row beyond those to skip and to keep is enough for Cut to see that the page is
      // exceeded: with 3 to skip and room for 4, 8 rows are asked for, however many the source
      // has.
      IdGroup group{source, FirstRows(source, page.Needs())};
      page.Cut(group);
      if (!group.related.empty()) selected.groups.push_back(std::move(group));
    }
    selected.exceeded = page.IsExceeded();
    return selected;
  }

 private:
  void ReadKeys(const GraphicFeatureLayer& source, const IdSet& sources, const String& keyField) {
    LayerQuery rows{m_query};
    rows.filter.ids = sources;
    const PreparedQuery prepared = PrepareQuery(source, rows, kRelatedRules);
    QueryFilter filter = prepared.filter->Value();
    const String& objectId = source.fields.oidPropName;
    // Where the key is the object id itself, the column is named once.
    filter.subFields = QuoteName(objectId) + (EqualNoCase(objectId, keyField) ? "" : "," + QuoteName(keyField));
    const ComPtr<ICursor> found = prepared.table->Search(std::move(filter));
    const int idColumn = found->Find(objectId), keyColumn = found->Find(keyField);
    while (const Cell* row = found->Next()) {
      const Cell& key = row[keyColumn];
      // A source row with a null key relates to nothing, so it gets no entry and is not searched
      // for.
      if (key.IsNull()) continue;
      m_sources.emplace(row[idColumn].i, key.kind == Cell::Int ? std::to_string(key.i) : String(key.View()));
    }
  }

  // Those that the client may see, in its order.
  QueryFilter RowsOf(int64_t source) {
    QueryFilter rows = m_prepared.filter->Value();
    if (!m_keyField.empty()) {
      rows.keyField = m_keyField;
      // Throws for a source without an entry; the callers take their ids from m_sources.
      rows.keys = {m_sources.at(source)};
      return rows;
    }
    rows.ids.emplace();
    for (const auto& [from, id] : m_relationship->Pairs({source}, m_role)) rows.ids->Add(id);
    return rows;
  }

  std::vector<int64_t> FirstRows(int64_t source, int64_t count) {
    QueryFilter rows = RowsOf(source);
    rows.count = count;
    return SearchIds(m_related, m_prepared.table, std::move(rows));
  }

  // The source rows that have related ones, in the order of their first ones.
  std::vector<int64_t> SourcesInOrder() {
    // Each source is asked for its first row, then these first rows are put in order by one common
    // search. If sources 1, 2 and 3 begin with rows 20, 10 and 20, and 10 sorts before 20, the
    // result is 2, 1, 3: sources that share a first row follow by ascending id.
    std::map<int64_t, std::vector<int64_t>> sourcesOf;
    QueryFilter firstRows = m_prepared.filter->Value();
    firstRows.ids.emplace();
    for (const auto& [source, key] : m_sources) {
      const std::vector<int64_t> first = FirstRows(source, 1);
      if (first.empty()) continue;
      sourcesOf[first[0]].push_back(source);
      firstRows.ids->Add(first[0]);
    }
    std::vector<int64_t> ordered;
    for (const int64_t id : SearchIds(m_related, m_prepared.table, std::move(firstRows))) {
      ordered.insert(ordered.end(), sourcesOf[id].begin(), sourcesOf[id].end());
    }
    return ordered;
  }

  const GraphicFeatureLayer& m_related;
  const RelatedQuery& m_query;
  const Role m_role;
  IRelationshipClass* const m_relationship;
  std::map<int64_t, String> m_sources;  // with their keys
  String m_keyField;                    // of the related rows; empty where a table links them
  PreparedQuery m_prepared;
};

DataObjectGroupArray CountsOf(const std::vector<IdGroup>& groups) {
  DataObjectGroupArray counts;
  for (const IdGroup& group : groups) {
    counts.push_back({.groupId = group.source, .counted = std::ssize(group.related)});
  }
  return counts;
}

void AddEmptyGroups(const IdSet& sources, DataObjectGroupArray& groups) {
  // The added groups stand behind those with rows, in the order of the id set.
  IdSet withRows;
  for (const DataObjectGroup& group : groups) withRows.Add(group.groupId);
  for (int64_t source : sources) {
    if (!withRows.Contains(source)) groups.push_back({.groupId = source});
  }
}

ComPtr<ISpatialReference> ChooseOutputReference(const GraphicFeatureLayer& source, const GraphicFeatureLayer& related,
                                                const RelatedQuery& query) {
  if (related.IsTable()) return nullptr;
  const ComPtr<ISpatialReference>& own = related.geometry.spatialReference;
  const ComPtr<ISpatialReference>& chosen = IsUsable(query.outputReference) ? query.outputReference : own;
  // A transformation has to lead between the layer's own reference and the chosen one, even when
  // the chosen one is the layer's own.
  if (query.datumTransformation && !Joins(query.datumTransformation, own, chosen, nullptr)) {
    Fail(LogAndRefuse(E_FAIL, kQueryRelatedObjects,
                      "Invalid Datum Transformation in the input for the operation on Layer: %s.", source.name));
  }
  return chosen;
}

DataObjectGroupArray ReadObjects(const GraphicFeatureLayer& related, const RelatedQuery& query,
                                 const std::vector<IdGroup>& page, ISpatialReference* reference) {
  // A row related to several sources is read once and its object put into each of their groups.
  IdSet selected;
  for (const IdGroup& group : page) selected.AddAll(group.related);
  LayerQuery rows = RelatedRows(query, selected);
  rows.filter.subFields = Trim(query.outFields).empty() ? related.fields.oidPropName : query.outFields;
  rows.filter.outputReference = reference;
  rows.datumTransformation = query.datumTransformation;
  // No order is asked for here: the lookup below needs ascending ids, and the client's order
  // already lies in the groups.
  const ComPtr<ICursor> cursor = PrepareQuery(related, rows, kRelatedRules).Search();

  DataObjectOptions options = query.options;
  options.method = kQueryRelatedObjects;
  options.subFields = rows.filter.subFields;
  const DataObjectArray objects = ObtainDataObjectArray(related, cursor, options).objects;
  // They came by ascending id, so each stands where its id does.
  const std::span<const int64_t> ids = selected.Items();
  // A row deleted since its id was read would shift all later objects to wrong ids.
  if (objects.size() != ids.size()) Fail(E_FAIL, "Related records were changed while they were read.");
  DataObjectGroupArray groups;
  for (const IdGroup& group : page) {
    DataObjectGroup& filled = groups.emplace_back(DataObjectGroup{.groupId = group.source});
    for (int64_t id : group.related) {
      // With the ids 10, 20, 30 the lookup of 20 gives position 1, which is the second object.
      filled.objects.push_back(objects[std::lower_bound(ids.begin(), ids.end(), id) - ids.begin()]);
    }
  }
  return groups;
}

}  // namespace

DataObjectGroups QueryRelatedObjects(const GraphicFeatureLayer& source, const RelateInfo& relation,
                                     const GraphicFeatureLayer& related, const RelatedQuery& query) {
  // Page needs a limit of zero or more; a negative one would reach resize as a huge size.
  if (query.options.maxRecordCount < 0) Fail(E_INVALIDARG);
  DataObjectGroups answer{{}, ChooseOutputReference(source, related, query), query.options.timeReference};
  const ComPtr<IRelationshipClass> relationship = OpenRelationship(source, relation, related, query);
  const IdSet sources = FilterAccessibleIds(source, query, kRelatedRules, query.objectIds);
  ManyRelated many(related, query, relation, relationship);
  const bool isMany = many.Init(source, sources);
  // Wrapped in a function so that the pairs are not fetched when the other path is taken.
  const auto groups = [&] { return GroupPairs(related, query, relationship->Pairs(sources, relation.role)); };

  if (query.returnCountOnly) {
    answer.groups = isMany ? many.Count() : CountsOf(groups());
    AddEmptyGroups(sources, answer.groups);
    return answer;
  }
  const SelectedGroups page = isMany ? many.Select() : SelectPage(groups(), query);
  answer.exceeded = page.exceeded;
  answer.groups = ReadObjects(related, query, page.groups, answer.spatialReference);
  return answer;
}

}  // namespace orvane
