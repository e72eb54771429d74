/*
 * Builds a replica's content in a geodatabase file: tables, relationships, rows and controllers,
 * read from the scope as of the replica's server moment. CopyInto sets up the connection and hands
 * over to Copier, whose Run does the whole copy within one schema change. Classes come first
 * because relationships need their new ids, and rows wait until the tables have got their extra
 * fields. The list m_copies ties shares to the ids of their tables in the file; the steps that
 * make tables extend it, and the later ones read it. What comes back is the caller's replica with
 * the names that the tables have in the file and without filters.
 */
#include "geodatabase/replicas/copy.h"

#include <algorithm>

#include "base/files.h"
#include "com/error_info.h"
#include "geodatabase/history/other_programs.h"
#include "geodatabase/replicas/bulk_rows.h"
#include "geodatabase/schema/schema_batch.h"
#include "geodatabase/schema/schema_change.h"
#include "geodatabase/schema/table_layout.h"
#include "geodatabase/store/class_edits.h"

namespace kelvo::replicas {
namespace {

// From here on their global ids are sorted first and then indexed.
constexpr int64_t kManyRows = 100'000;

// Drops the indexes and triggers of a table and gives the SQL that makes them again: after the rows that is far
// quicker.
std::vector<String> PutOffIndexes(SqliteConnection& connection, const DatasetEntry& entry) {
  std::vector<String> definitions, drops;
  // Most triggers wait in the batch, and to look for words all that the file has must be searched.
  if (entry.ourTriggers.empty() &&
      !QueryNumber(connection, "SELECT 1 FROM pragma_index_list(?) WHERE origin = 'c'", entry.tableName)) {
    // The empty list leaves CopyRows with nothing to make again.
    return definitions;
  }
  // Indexes that stem from a UNIQUE or PRIMARY KEY clause have no SQL in sqlite_master and cannot
  // be dropped, so they are passed over. The order of rowid keeps that in which they were made.
  for (SqliteStatement rows(connection,
                            "SELECT type, name, sql FROM sqlite_master WHERE tbl_name = ? AND type <> 'table' "
                            "AND sql IS NOT NULL ORDER BY rowid",
                            entry.tableName);
       rows.Next();) {
    drops.push_back(Format("DROP %s %s", rows.Text(0), QuoteName(rows.Text(1))));
    definitions.emplace_back(rows.Text(2));
  }
  // This must wait until the loop has closed its statement: SQLite refuses to drop an index while
  // a query is still reading.
  connection.Execute(Join(drops, "; "));
  return definitions;
}

// Maps have no name for standard time all year but its distance from UTC.
String NameOf(const DateZone& zone) {
  ComPtr<ITimeReference> named;
  if (Succeeded(CreateTimeReference(zone.Name(), named.Out()))) return zone.Name();
  // The failed attempt was only a test, so its error must not linger and be taken for that of a
  // later call.
  ClearErrorInfo();
  const Moment now = NowMoment();
  const int64_t minutes = (zone.FromUtc(now) - now) / kMillisecondsPerMinute;
  // "GMT+00:00" is no name of a zone.
  if (minutes == 0) return "UTC";
  // The sign is written apart from the hours, which would lose it below one hour: -30 minutes give
  // "GMT-00:30", and 330 give "GMT+05:30".
  return Format("GMT%s%02d:%02d", minutes < 0 ? "-" : "+", std::abs(minutes) / 60, std::abs(minutes) % 60);
}

// A file has room for one zone. Only in an odd map do the layers differ.
String ZoneOfDates(Scope& scope) {
  const auto hasZone = [](const Share& share) { return share.dates && share.fields.FindType(FieldType::Date) >= 0; };
  // The first share with both a zone and a date field decides. Without one the file's zone is UTC.
  const auto share = std::ranges::find_if(scope.Shares(), hasZone);
  return share == scope.Shares().end() ? "UTC" : NameOf(*share->dates);
}

class Copier {
 public:
  Copier(IWorkspace& file, Scope& scope, const Replica& replica, const ReplicaOptions& options)
      : m_file(file),
        m_change(file),
        m_scope(scope),
        m_source(scope.Version().GetStore().GetCatalogue()),
        m_description(replica.description),
        m_options(options),
        m_moment(replica.serverGen),
        m_synchronises(replica.model != SyncModel::None),
        m_result(replica) {}

  // Can run only once, since it moves the result out at the end.
  Replica Run() {
    m_change.Start();
    // An upload knows the table by the server's name.
    if (m_synchronises) m_change.TakeForeignNames();
    m_change.Connection().Execute("UPDATE kelvo_geodatabase SET time_zone = ?", ZoneOfDates(m_scope));
    // The triggers come after the rows.
    schema::SchemaBatch batch(m_change.Connection());
    for (const Share& share : m_scope.Shares()) {
      // Tables of attachments and of pairs are made along with their relationships in
      // AddRelationships.
      if (share.kind != Share::Kind::Class) continue;
      m_copies.emplace_back(&share, AddClass(share, DatasetOf(share).layerId, true));
    }
    m_change.Publish();
    AddRelationships();
    for (const auto& [share, id] : m_copies) CopyRows(*share, id);
    batch.Flush();
    m_change.Publish();
    CopyControllers();
    // CopyControllers may have added empty classes, whose triggers went into the batch after the
    // first flush.
    batch.Flush();
    m_change.Commit();
    // Only the result loses its filters. The caller's description, which m_description refers to,
    // stays as it was.
    for (ReplicaDataset& dataset : m_result.description.datasets) {
      dataset.where.clear();
      dataset.shown.clear();
    }
    return std::move(m_result);
  }

 private:
  // The index also serves for m_result, so the datasets of both descriptions must keep the same
  // order.
  const ReplicaDataset& DatasetOf(const Share& share) const { return m_description.datasets[share.dataset]; }

  ISpatialReference* ReferenceFor(const DatasetEntry& entry) const {
    return m_description.reference ? m_description.reference : entry.reference;
  }

  // Foreign tables may bear names that a class of ours may not.
  String FreeName(String name, int32_t layerId) const {
    // A name that is taken gets the layer's id until it is free: with layer 3, "roads" becomes
    // "roads_3" and then "roads_3_3". When synchronising, an invalid name is left as it is.
    if (!m_synchronises && !schema::IsValidName(name)) name = "t_" + Replace(SafeFileName(name), ".", "_");
    while (m_change.Find(name)) name += Format("_%d", layerId);
    return name;
  }

  // Takes an id of the source and returns one of the file, with 0 for no parent. Classes with the
  // same parent share one copy, which the later ones find by its name.
  int32_t CopyOfParent(int32_t id) {
    if (id == 0) return 0;
    DatasetEntry parent = *m_source->Find(id);
    if (const DatasetEntryPtr known = m_change.Find(parent.name)) return known->id;
    parent.reference = ReferenceFor(parent);
    id = m_change.AddDataset(parent);
    m_change.Publish();
    return id;
  }

  int32_t AddClass(const Share& share, int32_t layerId, bool getsRows) {
    TableInfo copy = DescribeCopy(share, m_description.data, m_synchronises);
    copy.name = FreeName(share.name, layerId);
    const bool isSecond = share.name != share.entry->name;
    // Uploads go by the server's name, so a synchronising replica cannot accept the substitute
    // that FreeName found. A share named differently from its class is a further layer of it, and
    // needs manyLayersPerClass.
    if (m_synchronises && (copy.name != share.name || (isSecond && !m_options.manyLayersPerClass))) {
      Fail(E_INVALIDARG, Format("A replica cannot hold '%s' twice, or under that name.", share.entry->name));
    }
    copy.parent = CopyOfParent(copy.parent);
    // Without rows to come the scope is not asked at all; the shares that CopyControllers makes up
    // are not part of it. Such a class gets its index on global ids at once, as CopyRows will not
    // visit it.
    const bool isLarge = getsRows && m_scope.Open(share, 0)->EstimateCount() >= kManyRows;
    const int32_t id =
        m_change.AddClass(copy, ReferenceFor(*share.entry), DatasetType::AnyDataset,
                          {.hasSpatialIndex = !m_synchronises, .indexesGlobalIds = !isLarge, .findsMeasures = false});
    m_change.PublishOnly({id});
    return id;
  }

  // The first copy of a class, if it has that field; else 0.
  int32_t CopyWith(int32_t original, std::string_view field) const {
    for (const auto& [share, id] : m_copies) {
      // The search ends at the first copy even if the field is missing there; a later copy of the
      // same class is not tried.
      if (share->entry->id == original) return field.empty() || share->fields.Find(field) >= 0 ? id : 0;
    }
    return 0;
  }

  DatasetEntryPtr Relate(const DatasetEntry& original, RelationshipInfo relationship, int32_t layerId) {
    const String name = FreeName(original.name, layerId);
    m_file.CreateRelationshipClass(name, relationship);
    return m_change.Find(name);
  }

  void AddAttachments(const Share& share) {
    const DatasetEntryPtr link = AttachmentLinkOf(*m_source, *share.entry);
    RelationshipInfo files = *link->relationship;
    // Run has put the class into m_copies by now, and its id in the file replaces that of the
    // source.
    files.origin = std::ranges::find(m_copies, share.links[0].other, &Copy::first)->second;
    m_copies.emplace_back(&share, Relate(*link, files, DatasetOf(share).layerId)->relationship->destination);
  }

  void AddRelationship(const DatasetEntry& original) {
    RelationshipInfo related = *original.relationship;
    related.origin = CopyWith(related.origin, related.originKey);
    // With a table of pairs the destination is matched by its own key; without one it holds the
    // foreign key itself. Either field must have come along.
    related.destination =
        CopyWith(related.destination, original.table ? related.destinationKey : related.originForeignKey);
    const auto pairs =
        std::ranges::find_if(m_scope.Shares(), [&](const Share& share) { return share.entry->id == original.id; });
    const bool lacksPairs = original.table && pairs == m_scope.Shares().end();
    // A relationship is left out when an end or its key is missing, when its pairs are not in the
    // scope, or when the name exists already, as after being listed twice.
    if (related.origin == 0 || related.destination == 0 || lacksPairs || m_change.Find(original.name)) return;
    const DatasetEntryPtr made = Relate(original, related, 0);
    // The relationship's own table holds the pairs, so its id is the one to fill.
    if (original.table) m_copies.emplace_back(&*pairs, made->id);
  }

  void AddRelationships() {
    for (const ReplicaDataset& dataset : m_description.datasets) {
      const DatasetEntryPtr entry = dataset.leaveOut ? nullptr : FindEntry(*m_source, dataset.datasetName);
      // Attachments are left to the next loop, which goes by the shares.
      if (entry && entry->relationship && !entry->relationship->attachment) AddRelationship(*entry);
    }
    for (const Share& share : m_scope.Shares()) {
      if (share.kind == Share::Kind::Attachments) AddAttachments(share);
    }
    // Must precede CopyRows, which writes all fields of a share.
    for (const auto& [share, id] : m_copies) AddMissingFields(*share, id);
  }

  // The tables of attachments and pairs are made with their usual columns, and may have been given more.
  void AddMissingFields(const Share& share, int32_t id) {
    const ComPtr<ITable> table = m_file.OpenTable(id);
    TableInfo wanted = *table->Info();
    for (const Field& field : share.fields) {
      if (wanted.fields.Find(field.name) < 0) wanted.fields.Add(field);
    }
    if (wanted.fields.Count() > table->Info()->fields.Count()) m_file.ChangeClass(table, wanted);
  }

  void CopyRows(const Share& share, int32_t id) {
    const DatasetEntryPtr copy = m_change.Find(id);
    SqliteConnection& connection = m_change.Connection();
    m_result.description.datasets[share.dataset].datasetName = copy->name;
    // It gets a log of its own, and a download writes it too.
    if (m_synchronises) history::DropNoteTriggers(connection, id);
    // The table exists all the same, only empty, and keeps its indexes.
    if (share.kind == Share::Kind::Attachments && !m_options.returnAttachments) return;
    // From here to the end of the loop below the table has no triggers or indexes of its own, so
    // nothing fires for the rows.
    const std::vector<String> indexes = PutOffIndexes(connection, *copy);
    InsertRows(share, *copy);
    schema::FillSpatialIndex(connection, *copy);
    for (const String& definition : indexes) connection.Execute(definition);
    // AddClass made large classes without this index.
    if (copy->table->globalId >= 0) schema::IndexField(connection, *copy, copy->table->globalId, true);
  }

  // A foreign class may lack the global ids that every class of ours has.
  void InsertRows(const Share& share, const DatasetEntry& copy) {
    Fields columns = share.fields;
    const bool needsIds = share.Info().globalId < 0;
    // The id becomes the last column, behind those of the share.
    if (needsIds) columns.Add(copy.table->fields[copy.table->globalId]);
    BulkRows rows(m_change.Connection(), copy.tableName, columns, copy.srsId);
    QueryFilter filter = m_scope.Filter(share, m_moment);
    // The cells must arrive in the order of the columns given to BulkRows.
    filter.subFields = ColumnList(share.fields);
    if (share.Info().shape >= 0) filter.outputReference = m_description.reference;
    std::vector<Cell> withId(columns.Count());
    m_scope.ForEach(share, m_moment, std::move(filter), [&](const Cell* cells, int64_t, const Projector* projector) {
      const String globalId = needsIds ? GuidText(NewGuid()) : String();
      // copy_n returns the place behind the last copied cell: with 5 fields, cells 0 to 4 are
      // copied and cell 5 takes the new id. The text lives until the row has been added.
      if (needsIds) *std::copy_n(cells, share.fields.Count(), withId.begin()) = Cell::OfText(globalId);
      rows.Add(needsIds ? withId.data() : cells, projector);
    });
    m_file.GetStore().Edits().NoteChange(copy.id, rows.Count(), rows.Extent());
  }

  void CopyControllers() {
    std::map<String, String> classNames;
    // Maps names in the source to those in the file. Of several copies of a class, emplace keeps
    // the first.
    for (const auto& [share, id] : m_copies) classNames.emplace(share->entry->name, m_change.Find(id)->name);
    for (const Controller& controller : m_description.controllers) {
      for (const ReplicaDataset& dataset : controller.emptyClasses) {
        // Classes that the controller needs without their rows. They stay out of m_copies, since
        // nothing is to be copied into them.
        Share share{.entry = FindEntry(*m_source, dataset.datasetName)};
        share.name = share.entry->name;
        share.fields = share.Info().fields;
        share.KeepFields(dataset.fields);
        classNames.emplace(share.entry->name, m_change.Find(AddClass(share, dataset.layerId, false))->name);
      }
      const DatasetKind* kind = FindDatasetKind(controller.type);
      // One controller of a kind that cannot be copied fails the whole copy.
      if (!kind || !kind->copy) Fail(E_DATASET_TYPE, Format("'%s' cannot be copied.", controller.name));
      const ComPtr<IDataset> original = m_scope.Version().OpenDataset(controller.type, controller.name);
      kind->copy(original, &m_file, classNames);
    }
  }

  using Copy = std::pair<const Share*, int32_t>;

  IWorkspace& m_file;
  schema::SchemaChange m_change;
  Scope& m_scope;
  const CataloguePtr m_source;
  const ReplicaDescription& m_description;
  const ReplicaOptions& m_options;
  const Moment m_moment;
  const bool m_synchronises;
  // A copy of the caller's replica, so that it can be changed while m_description is still being
  // read.
  Replica m_result;
  std::vector<Copy> m_copies;  // with the id that each has in the file
};

}  // namespace

// Use it only on a file that may be discarded: with these settings a crash midway can leave it
// corrupt. They are made before Run starts its change, as SQLite does not let the journal mode or
// synchronous be changed inside a transaction.
Replica CopyInto(IWorkspace& file, Scope& scope, const Replica& replica, const ReplicaOptions& options) {
  // A log would have every page written twice, and a file that breaks off is thrown away.
  file.GetStore().Connection().Execute("PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF; PRAGMA mmap_size = 0");
  return Copier(file, scope, replica, options).Run();
}

}  // namespace kelvo::replicas
