/*
 * Decides which tables a replica holds, and which rows of each belong to it at a given moment. A
 * planner turns the datasets of a description into shares, placed so that links lead only to
 * earlier ones. The row queries rely on that order: a share that follows others reads keys on one
 * side of a link, looks them up on the other, and asks the linked share in turn which of its rows
 * belong. This recursion ends because no link leads forward.
 */
#include "geodatabase/replicas/scope.h"

#include <algorithm>
#include <unordered_set>

#include "geodatabase/each_row.h"
#include "geodatabase/feature_mentions.h"
#include "geodatabase/history/version_table.h"
#include "geodatabase/names.h"
#include "geodatabase/store/criteria.h"
#include "geodatabase/store/observers.h"
#include "geodatabase/validation.h"
#include "geodatabase/versions.h"
#include "geometry/projection.h"
#include "sql/store_functions.h"

namespace kelvo::replicas {
namespace {

// Keys are held in memory for this many rows at a time.
constexpr size_t kBatch = 20'000;
// So many are looked up one by one.
constexpr int64_t kFew = 100;

// Hands on the ids in sets of at most kBatch: 45,000 ids give calls with 20,000, 20,000 and 5,000.
// Without ids there is no call.
void InBatches(const IdSet& ids, const Work<void(IdSet)>& work) {
  const std::span<const int64_t> all = ids.Items();
  for (size_t first = 0; first < all.size(); first += kBatch) {
    IdSet batch;
    batch.AddAll(all.subspan(first, std::min(kBatch, all.size() - first)));
    work(std::move(batch));
  }
}

QueryFilter ByKeys(const Field& field, const std::vector<std::pair<int64_t, String>>& rows) {
  QueryFilter filter{.keyField = field.name};
  for (const auto& [id, key] : rows) filter.keys.push_back(key);
  return filter;
}

// Puts the datasets of a description in an order in which each follows only earlier ones.
class Planner {
 public:
  // `shares` must keep its elements in place while it grows, as a deque does at its end, since
  // links are pointers to shares already in it.
  Planner(const Catalogue& catalogue, const ReplicaDescription& description, std::deque<Share>& shares)
      : m_catalogue(catalogue), m_description(description), m_shares(shares) {}

  void Plan() {
    for (size_t place = 0; place < m_description.datasets.size(); ++place) Read(place);
    // After each share taken the search starts again with the strictest test, as the new share may
    // complete others. The first test wants a link and nothing left to wait for. The second takes
    // any share with a link, which breaks circles of classes that wait for each other. What passes
    // no test, such as attachments without their class, is left out.
    while (TakeNext([&](Share& share) { return Link(&share) && HasAllOrigins(share); }) ||
           TakeNext([&](Share& share) { return Link(&share); }) ||
           TakeNext([&](Share& share) { return StandsAlone(&share); })) {
    }
  }

 private:
  // Classes that choose their own rows are placed at once; pairs, attachments and classes with
  // RowChoice::None wait. A relationship without a table is only remembered, for linking others.
  void Read(size_t place) {
    const ReplicaDataset& dataset = m_description.datasets[place];
    if (dataset.leaveOut) return;
    Share share{.dataset = place, .entry = FindEntry(m_catalogue, dataset.datasetName)};
    if (share.entry->relationship) {
      if (std::ranges::count(m_relationships, share.entry) > 0) return;
      m_relationships.push_back(share.entry);
      share.kind = Share::Kind::Pairs;
    }
    if (!share.entry->table) return;
    if (AttachmentLinkOf(m_catalogue, *share.entry)) share.kind = Share::Kind::Attachments;
    share.name = share.entry->name;
    // A table listed again needs a name of its own: Wells, listed a second time for layer 3,
    // becomes Wells_3.
    const auto isSame = [&](const Share& other) { return other.entry == share.entry; };
    if (std::ranges::any_of(m_shares, isSame) || std::ranges::any_of(m_waiting, isSame)) {
      share.name += Format("_%d", dataset.layerId);
    }
    share.fields = share.Info().fields;
    share.dates = dataset.dates;
    share.follows = share.kind != Share::Kind::Class || dataset.rows == RowChoice::None;
    if (share.kind != Share::Kind::Attachments) {
      share.KeepFields(dataset.fields, dataset.geometryType != GeometryType::None);
      share.filter = FilterOf(dataset, share.Info());
    }
    if (share.follows) {
      m_waiting.push_back(std::move(share));
    } else {
      m_shares.push_back(std::move(share));
    }
  }

  // The condition and the geometry type are set for any choice of rows, so related rows of a class
  // with RowChoice::None must meet them too. The area counts only with RowChoice::Filtered.
  QueryFilter FilterOf(const ReplicaDataset& dataset, const TableInfo& info) const {
    QueryFilter filter{.where = dataset.where, .geometryType = dataset.geometryType};
    const ComPtr<IGeometry>& area = dataset.area ? dataset.area : m_description.area;
    if (dataset.rows == RowChoice::Filtered && dataset.useGeometry && info.shape >= 0 && area) {
      filter.geometry = area->Get();
      ComPtr<ISpatialReference>& reference = filter.geometry->reference;
      reference = reference ? WithTransformationsOf(m_description.reference, reference) : m_description.reference;
    }
    return filter;
  }

  // The predicate may change even the shares it turns down, as Link rewrites their links. Those
  // left keep their order.
  bool TakeNext(const std::function<bool(Share&)>& isReady) {
    const auto next = std::ranges::find_if(m_waiting, isReady);
    if (next == m_waiting.end()) return false;
    m_shares.push_back(std::move(*next));
    m_waiting.erase(next);
    return true;
  }

  // Pairs that are asked for without both their sides are a table like any other.
  bool StandsAlone(Share* share) const {
    const ReplicaDataset& dataset = m_description.datasets[share->dataset];
    const bool hasTable = dataset.rows != RowChoice::None || m_description.hasPairsOfOneSide;
    if (share->kind == Share::Kind::Pairs && dataset.layerId >= 0 && hasTable) {
      // Must come before KeepFields, which keeps the two foreign keys unasked only for Pairs. As a
      // class the table keeps them if they are named.
      share->kind = Share::Kind::Class;
      share->KeepFields(dataset.fields, dataset.geometryType != GeometryType::None);
      share->follows = dataset.rows == RowChoice::None;
      if (share->follows && dataset.includeRelated) LinkToEnds(share);
    }
    // A class comes here only after Link found nothing for it. If it follows, no row can be
    // related, and its filter finds none.
    return share->kind == Share::Kind::Class;
  }

  // Of a class that is listed for several layers, the share of that layer.
  const Share* Taken(int32_t id, int32_t layerId = -1) const {
    // Falls back to the first share taken of the class, or null if there is none. With layers 2
    // and 5 taken in that order, 5 finds its own share and 9 that of layer 2.
    const Share* first = nullptr;
    for (const Share& share : m_shares) {
      if (share.entry->id != id) continue;
      if (m_description.datasets[share.dataset].layerId == layerId) return &share;
      if (!first) first = &share;
    }
    return first;
  }

  bool IsWaiting(int32_t id) const {
    return std::ranges::any_of(m_waiting, [&](const Share& share) { return share.entry->id == id; });
  }

  // Where a table names rows of another class without a relationship, or these name its own.
  struct Mention {
    std::string_view own;
    int32_t other;
    String others;
  };

  // Gathers what could be linked besides relationship classes: from a table of errors to the
  // classes of the description, and between classes of one controller by their roles. Classes that
  // are not taken are listed too; AddLink drops them.
  std::vector<Mention> MentionsOf(const Share& share) const {
    std::vector<Mention> mentions;
    for (const ReplicaDataset& dataset : m_description.datasets) {
      const DatasetEntryPtr other =
          ErrorTypeOfTable(share.entry->name) ? m_catalogue.Find(dataset.datasetName) : nullptr;
      if (!other || !other->table || other->table->globalId < 0 || HoldsFindings(m_catalogue, *other)) continue;
      mentions.push_back({kErrorFeature, other->id, other->table->fields[other->table->globalId].name});
    }
    for (const int32_t id : share.entry->controllers) {
      const Control& control = *m_catalogue.Find(id)->control;
      const ClassRole role = control.FindClass(share.entry->id)->role;
      for (const ControllerClass& member : control.classes) {
        const DatasetEntryPtr other = m_catalogue.Find(member.classId);
        if (other == share.entry || other->table->globalId < 0) continue;
        for (const FeatureMention& mention : kFeatureMentions) {
          const bool isNamed = mention.role == role && member.sourceId > 0;
          if (isNamed)
            mentions.push_back({mention.feature, other->id, other->table->fields[other->table->globalId].name});
        }
        for (const std::string_view column : kRecordMentions) {
          if (role == ClassRole::Records) mentions.push_back({share.GlobalIdName(), other->id, String(column)});
        }
      }
    }
    return mentions;
  }

  // False while a class it mentions, or an origin it is the destination of, still waits. If the
  // relationship has a table, that table is waited for, since the link leads there.
  bool HasAllOrigins(const Share& share) const {
    const auto waitsFor = [&](const Mention& mention) { return IsWaiting(mention.other); };
    if (std::ranges::any_of(MentionsOf(share), waitsFor)) return false;
    return std::ranges::none_of(m_relationships, [&](const DatasetEntryPtr& entry) {
      const RelationshipInfo& relationship = *entry->relationship;
      return relationship.destination == share.entry->id && relationship.origin != share.entry->id &&
             IsWaiting(entry->table ? entry->id : relationship.origin);
    });
  }

  // Positions count in the whole table, not in the fields that travel. A share not yet taken, or a
  // field that is not found, adds no link.
  static void AddLink(Share* share, std::string_view own, const Share* other, std::string_view others) {
    if (!other) return;
    const Share::Link link{other, share->Info().fields.Find(own), other->Info().fields.Find(others)};
    if (link.own >= 0 && link.others >= 0) share->links.push_back(link);
  }

  // Pairs would tell the values of keys that are hidden, or of a class that is not taken.
  bool ShowsKey(int32_t id, std::string_view key) const {
    const auto shows = [&](const Share& share) { return share.entry->id == id && share.fields.Find(key) >= 0; };
    return std::ranges::any_of(m_shares, shows) || std::ranges::any_of(m_waiting, shows);
  }

  // Both keys must travel, but links go only to ends already taken. With the origin taken and the
  // destination waiting, the pairs follow the origin, and the destination can then follow the
  // pairs.
  void LinkPairs(Share* share) const {
    const RelationshipInfo& pairs = *share->entry->relationship;
    if (ShowsKey(pairs.origin, pairs.originKey) && ShowsKey(pairs.destination, pairs.destinationKey)) LinkToEnds(share);
  }

  void LinkToEnds(Share* share) const {
    const RelationshipInfo& pairs = *share->entry->relationship;
    AddLink(share, pairs.originForeignKey, Taken(pairs.origin), pairs.originKey);
    AddLink(share, pairs.destinationForeignKey, Taken(pairs.destination), pairs.destinationKey);
  }

  void LinkClass(Share* share) const {
    if (!m_description.datasets[share->dataset].includeRelated) return;
    for (const DatasetEntryPtr& entry : m_relationships) {
      const RelationshipInfo& related = *entry->relationship;
      const bool isOrigin = related.origin == share->entry->id, isDestination = related.destination == share->entry->id;
      if (related.attachment) continue;
      // If the relationship has a table, either side links to that table; otherwise the origin's
      // key meets the foreign key in the destination. A class at both ends goes through both
      // branches.
      if (isOrigin) {
        AddLink(share, related.originKey, Taken(entry->table ? entry->id : related.destination),
                related.originForeignKey);
      }
      if (isDestination && entry->table) {
        AddLink(share, related.destinationKey, Taken(entry->id), related.destinationForeignKey);
      } else if (isDestination) {
        AddLink(share, related.originForeignKey, Taken(related.origin), related.originKey);
      }
    }
    for (const Mention& mention : MentionsOf(*share)) {
      AddLink(share, mention.own, Taken(mention.other), mention.others);
    }
  }

  // To the shares taken so far; whether there is any such link.
  bool Link(Share* share) const {
    // An earlier round may have linked it when fewer shares were taken.
    share->links.clear();
    if (share->kind == Share::Kind::Class) LinkClass(share);
    if (share->kind == Share::Kind::Pairs) LinkPairs(share);
    if (share->kind == Share::Kind::Attachments) {
      const RelationshipInfo& files = *AttachmentLinkOf(m_catalogue, *share->entry)->relationship;
      const Share* parent = Taken(files.origin, m_description.datasets[share->dataset].layerId);
      // Attachments are taken only with a link, so links[0] exists. A second share of the same
      // files under the same parent gets no link and is dropped.
      const auto hasFiles = [&](const Share& other) {
        return other.entry == share->entry && other.links[0].other == parent;
      };
      if (std::ranges::none_of(m_shares, hasFiles)) AddLink(share, files.originForeignKey, parent, files.originKey);
      if (parent) share->name = AttachmentTableName(parent->name);
    }
    return !share->links.empty();
  }

  const Catalogue& m_catalogue;
  const ReplicaDescription& m_description;
  std::deque<Share>& m_shares;
  std::vector<Share> m_waiting;
  std::vector<DatasetEntryPtr> m_relationships;
};

}  // namespace

// Keeps the table's order and ignores case: of an object id, a global id, DEPTH and NAME, asking
// for "depth" leaves the first three. A shape goes by `withShape` alone, even if it is named, but
// without names `withShape` has no effect.
void Share::KeepFields(const std::vector<String>& names, bool withShape) {
  if (names.empty()) return;
  Fields kept;
  for (const Field& field : fields) {
    const bool isKey = field.type == FieldType::OID || field.type == FieldType::GlobalID ||
                       (kind == Kind::Pairs && (field.name == entry->relationship->originForeignKey ||
                                                field.name == entry->relationship->destinationForeignKey));
    const auto isIt = [&](const String& name) { return EqualNoCase(name, field.name); };
    const bool isKept = field.type == FieldType::Geometry ? withShape : isKey || std::ranges::any_of(names, isIt);
    if (isKept) kept.Add(field);
  }
  fields = std::move(kept);
}

Scope::Scope(IWorkspace& version, const ReplicaDescription& description) : m_version(version) {
  const CataloguePtr catalogue = version.GetStore().GetCatalogue();
  Planner(*catalogue, description, m_shares).Plan();
  // Until then it seems to have no history.
  for (const Share& share : m_shares) version.GetStore().CheckIsWhole(share.entry->id, share.Info().name);
}

ComPtr<ITable> Scope::Open(const Share& share, Moment moment) const {
  RowState state = m_version.State();
  state.moment = share.Info().registration == Registration::NotVersioned ? 0 : moment;
  return m_version.GetStore().At(state)->OpenTable(share.entry->id);
}

void Scope::ForEach(const Share& share, Moment moment, QueryFilter filter, const Visit& visit) const {
  // An empty set of ids means no rows, while a missing set means no limit by id.
  if (filter.ids && filter.ids->IsEmpty()) return;
  filter.dates = share.dates;
  filter.where.SetDates(share.dates);
  // Must last for the whole walk, since a cursor may test the condition only as it steps, and that
  // condition may speak of the present time.
  const ClockScope clock(moment);
  const ComPtr<ICursor> rows = Open(share, moment)->Search(filter);
  ForEachRow(*rows, [&](const Cell* cells, int64_t id) { visit(cells, id, rows->GetProjector().get()); });
}

IdSet Scope::Ids(const Share& share, Moment moment, QueryFilter filter) const {
  IdSet ids;
  filter.subFields = QuoteName(share.Info().fields[share.Info().objectId].name);
  ForEach(share, moment, std::move(filter), [&](const Cell*, int64_t id, const Projector*) { ids.Add(id); });
  return ids;
}

// The key is the only field asked for, hence cells[0]. A cell of which WithKey makes no key drops
// its row from the result.
Scope::Keys Scope::ReadKeys(const Share& share, int field, Moment moment, QueryFilter filter) const {
  Keys keys;
  filter.subFields = QuoteName(share.Info().fields[field].name);
  ForEach(share, moment, std::move(filter), [&](const Cell* cells, int64_t id, const Projector*) {
    for (String& key : WithKey("", cells[0]).keys) keys.emplace_back(id, std::move(key));
  });
  return keys;
}

// Finds candidates only: neither the share's own filter nor its other links are tested here.
IdSet Scope::Related(const Share& share, const Share::Link& link, Moment moment, const IdSet& others) const {
  IdSet related;
  InBatches(others, [&](IdSet batch) {
    const Keys keys = ReadKeys(*link.other, link.others, moment, {.ids = std::move(batch)});
    related.AddAll(Ids(share, moment, ByKeys(share.Info().fields[link.own], keys)));
  });
  return related;
}

IdSet Scope::WithMemberIn(const Share& share, const Share::Link& link, Moment moment, const IdSet& ids) const {
  IdSet found;
  const Share& other = *link.other;
  // One row may be named by most of a table: the first that is found will do.
  if (link.IsOneToMany(share) && !other.follows && ids.Count() <= kFew) {
    for (const auto& [id, key] : ReadKeys(share, link.own, moment, {.ids = ids})) {
      // The other share does not follow, so its filter alone decides whether a row belongs, and a
      // single hit is proof enough.
      QueryFilter naming = other.filter;
      naming.keyField = other.Info().fields[link.others].name;
      naming.keys = {key};
      naming.count = 1;
      if (!Ids(other, moment, std::move(naming)).IsEmpty()) found.Add(id);
    }
    return found;
  }
  InBatches(ids, [&](IdSet batch) {
    // Goes there and back by the keys. If rows 1, 2 and 3 hold a, b and c, and in the other share
    // row 10 holds a and row 11 holds c, but only row 10 is a member, then `held` is {a} and only
    // row 1 is found.
    const Keys own = ReadKeys(share, link.own, moment, {.ids = std::move(batch)});
    const IdSet related = Ids(other, moment, ByKeys(other.Info().fields[link.others], own));
    std::unordered_set<String> held;
    for (auto& [id, key] : ReadKeys(other, link.others, moment, {.ids = Members(other, moment, related)})) {
      held.insert(std::move(key));
    }
    for (const auto& [id, key] : own) {
      if (held.contains(key)) found.Add(id);
    }
  });
  return found;
}

IdSet Scope::Members(const Share& share, Moment moment, const IdSet& candidates) const {
  QueryFilter filter = share.filter;
  filter.ids = candidates;
  IdSet passing = Ids(share, moment, std::move(filter));
  if (!share.follows) return passing;
  // Pairs must pass each link, other shares any one. If the links pass {1, 2} and {2, 3}, pairs
  // keep {2} and others {1, 2, 3}.
  if (share.kind == Share::Kind::Pairs) {
    for (const Share::Link& link : share.links) passing = WithMemberIn(share, link, moment, passing);
    return passing;
  }
  IdSet members;
  for (const Share::Link& link : share.links) members.AddAll(WithMemberIn(share, link, moment, passing));
  return members;
}

// The search for related rows starts at the smaller side: a million wells may have ten attachments, and ten wells of a
// small area stand before a million readings. What many rows may name is found by those that are taken.
QueryFilter Scope::Filter(const Share& share, Moment moment) const {
  if (!share.follows) return share.filter;
  const int64_t rows = Open(share, 0)->EstimateCount();
  IdSet candidates;
  for (const Share::Link& link : share.links) {
    QueryFilter ofOther = Filter(*link.other, moment);
    // One row more than this table is thought to hold tells that the other side is larger. With 10
    // rows here the limit is 11: if 11 ids come back, all rows of this table are tested instead;
    // 10 or fewer are followed by their keys. A negative estimate counts as 0.
    if (rows <= kFew || !link.IsOneToMany(share)) ofOther.count = std::max<int64_t>(rows, 0) + 1;
    const IdSet others = Ids(*link.other, moment, ofOther);
    if (others.Count() == ofOther.count) return {.ids = Members(share, moment, Ids(share, moment, {}))};
    candidates.AddAll(Related(share, link, moment, others));
  }
  // A candidate pair may be related at one end only, so it must still pass all links. For other
  // shares the link is already proved, and only their own filter is left.
  if (share.kind == Share::Kind::Pairs) return {.ids = Members(share, moment, candidates)};
  QueryFilter related = share.filter;
  related.ids = std::move(candidates);
  return {.ids = Ids(share, moment, std::move(related))};
}

// The refresh comes before the name is looked up. Of the workspace's state only the branch is
// taken over, not its moment.
ComPtr<IWorkspace> OpenVersion(IWorkspace& workspace, std::string_view name) {
  Store& store = workspace.GetStore();
  store.Refresh();
  if (name.empty()) return store.At({.branch = workspace.State().branch});
  return store.At({.branch = history::BranchNamed(store, name)});
}

void CheckNoSessionEdits(IWorkspace& version) {
  const auto sessions = query<IBranchSessions>(&version);
  if (sessions && version.State().branch != 0 && sessions->GetState().isLockedByOther)
    Fail(E_LOCK_CONFLICT, "A session is editing the version.");
}

// Both limits are included: with history since 100 and now at 500, generations 100 and 500 pass,
// 99 and 501 fail.
void CheckGeneration(const Share& share, Moment generation, Moment now) {
  const TableInfo& info = share.Info();
  if (info.registration == Registration::NotVersioned) Fail(E_HISTORY_MISSING, Format("%s has no history.", info.name));
  if (generation <= 0 || generation < info.historySince) {
    Fail(E_HISTORY_MISSING, Format("The history of %s does not reach back to generation %d.", info.name, generation));
  }
  if (generation > now) Fail(E_HISTORY_MISSING, Format("The generation %d lies in the future.", generation));
}

// The entry must have a table. A class that has attachments can stand in the same relationship as
// its origin, so the destination is compared too.
DatasetEntryPtr AttachmentLinkOf(const Catalogue& catalogue, const DatasetEntry& table) {
  for (int32_t id : table.table->relationships) {
    const DatasetEntryPtr link = catalogue.Find(id);
    if (link->relationship->attachment && link->relationship->destination == table.id) return link;
  }
  return nullptr;
}

DatasetEntryPtr FindEntry(const Catalogue& catalogue, std::string_view name) {
  const DatasetEntryPtr entry = catalogue.Find(name);
  if (!entry) Fail(E_NOT_FOUND, Format("There is no dataset '%s'.", name));
  return entry;
}

}  // namespace kelvo::replicas
