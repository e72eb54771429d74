/*
 * Builds the Catalogue of a GeoPackage from its system tables and answers lookups in it by name,
 * id and catalogue guid. CatalogueReader collects mutable drafts keyed by id, lets relationships
 * and controllers write into the drafts of their classes, and only then turns them into shared
 * entries. Read goes through the whole file; Reread starts from a copy of the former catalogue and
 * replaces the entries that changed. Both run inside a ReadTransaction, so that their many queries
 * see one state of the file.
 */
#include "geodatabase/schema/catalogue.h"

#include <algorithm>
#include <set>

#include "geodatabase/names.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/catalogue_tables.h"
#include "geodatabase/schema/cell_types.h"
#include "geodatabase/schema/class_rows.h"
#include "geodatabase/schema/control_rows.h"
#include "geodatabase/schema/domains.h"
#include "geodatabase/schema/global_ids.h"
#include "geodatabase/schema/read_transaction.h"
#include "geodatabase/schema/real_table.h"
#include "geodatabase/schema/stored_reference.h"
#include "geodatabase/schema/table_layout.h"

namespace kelvo {
namespace {

using namespace schema;

// A text that GuidOf cannot read ends the whole reading; a null guid in its place would pass for
// an unregistered dataset.
Guid StoredGuid(std::string_view text) {
  const std::optional<Guid> id = GuidOf(text);
  if (!id) Fail(E_INVALIDARG);
  return *id;
}

class CatalogueReader {
 public:
  // `before` may be null for Read, where it only lends its domains; Reread dereferences it.
  CatalogueReader(SqliteConnection& connection, const Catalogue* before)
      : m_connection(connection), m_file(connection), m_before(before) {}

  CataloguePtr Read() {
    // From here on m_file answers questions about names from memory, which saves a query for each
    // dataset. Reread does without this.
    m_file.ReadNames();
    if (!m_file.HasTable("gpkg_contents")) Fail(E_DATABASE, "The file is no GeoPackage.");
    m_catalogue.schemaCookie = QueryNumber(m_connection, "PRAGMA schema_version");
    m_catalogue.columnTables = HashColumnTables(m_file);
    m_catalogue.isOurs = m_file.HasTable("kelvo_geodatabase");
    if (m_catalogue.isOurs) {
      ReadHead();
      ReadDomains(m_file, &m_catalogue.domains);
      // The order matters: relationships and controllers look up the drafts made here, and
      // ReadUnregistered needs the registered tables and ids to stay clear of them.
      ReadRegistered();
      ReadRelationships();
      ReadControllers();
    }
    ReadLastListed();
    ReadUnregistered();
    // An empty GeoPackage is accepted; only a foreign one without a readable table is searched for
    // tiles.
    if (!m_catalogue.isOurs && m_drafts.empty()) RefuseTiles();
    if (m_before) KeepDomains();
    AddDrafts();
    return std::make_shared<Catalogue>(std::move(m_catalogue));
  }

  CataloguePtr Reread(std::span<const int32_t> changed) {
    const Catalogue& before = *m_before;
    std::vector<String> ids;
    for (const int32_t id : changed) ids.push_back(std::to_string(id));
    const String list = " IN (" + Join(ids, ", ") + ")";
    // Exists and AddDrafts work on this copy, so a relationship may have a side that is not read
    // anew.
    m_catalogue = before;
    m_catalogue.schemaCookie = QueryNumber(m_connection, "PRAGMA schema_version");
    ReadLastListed();
    m_catalogue.columnTables = HashColumnTables(m_file);
    ReadHead();
    ReadDomains(m_file, &m_catalogue.domains);
    ReadRegistered("WHERE id" + list);
    // A relationship is read as well when just one of its sides changed, since that side's new
    // draft must list it again.
    ReadRelationships(Format("WHERE dataset%1 OR origin%1 OR destination%1", list));
    // ReadControllers does not run here, so the drafts inherit what the former catalogue knew of
    // their controllers.
    for (auto& [id, draft] : m_drafts) {
      if (const DatasetEntryPtr known = before.Find(id)) TakeControllers(*known, &draft);
    }
    // A table that has just been registered had another id.
    std::erase_if(m_catalogue.datasets, [&](const DatasetEntryPtr& entry) {
      // Such a table sits in the copy under the id from IdOfUnregistered, which matches no draft;
      // only the table name gives it away.
      return m_drafts.contains(entry->id) || (entry->table && m_registeredTables.contains(entry->tableName));
    });
    AddDrafts();
    // The new entries were appended behind the old ones, and Find by id needs ascending order.
    std::ranges::sort(m_catalogue.datasets, {}, &DatasetEntry::id);
    return std::make_shared<Catalogue>(std::move(m_catalogue));
  }

 private:
  // A dataset still under construction: entry.table stays null until AddDrafts moves `info` into
  // it.
  struct Draft {
    DatasetEntry entry;
    TableInfo info;
  };

  // So that two descriptions of a class can be compared.
  void KeepDomains() {
    // From a domain just read to the equal one of m_before. A new or altered domain is not in
    // here, and a field without domain finds nothing, so `keep` leaves both as they are.
    std::map<DomainPtr, DomainPtr> former;
    for (auto& [name, domain] : m_catalogue.domains) {
      const auto known = m_before->domains.find(name);
      if (known == m_before->domains.end() || *known->second != *domain) continue;
      former.emplace(domain, known->second);
      domain = known->second;
    }
    const auto keep = [&](DomainPtr* domain) {
      if (const auto found = former.find(*domain); found != former.end()) *domain = found->second;
    };
    for (auto& [id, draft] : m_drafts) {
      for (Field& field : draft.info.fields) keep(&field.domain);
      for (Subtype& subtype : draft.info.subtypes) {
        for (auto& [field, domain] : subtype.domains) keep(&domain);
      }
    }
  }

  void AddDrafts() {
    // m_drafts is ordered by id, so a full read yields `datasets` in ascending order. A dataset
    // without a table name keeps a null table.
    for (auto& [id, draft] : m_drafts) {
      if (!draft.entry.tableName.empty()) draft.entry.table = std::make_shared<TableInfo>(std::move(draft.info));
      m_catalogue.datasets.push_back(std::make_shared<DatasetEntry>(std::move(draft.entry)));
    }
  }

  static void TakeControllers(const DatasetEntry& known, Draft* draft) {
    draft->entry.controllers = known.controllers;
    if (!known.table) return;
    draft->info.controller = known.table->controller;
    draft->info.controller2 = known.table->controller2;
  }

  void ReadHead() {
    for (SqliteStatement row(m_connection, "SELECT format, guid, version, time_zone FROM kelvo_geodatabase");
         row.Next();) {
      // A format above kCatalogueFormat ends the reading here; an equal or lower one passes and is
      // recorded.
      if (row.Integer(0) > kCatalogueFormat) Fail(E_DATABASE, "The file was written by a newer program.");
      m_catalogue.format = row.Integer32(0);
      m_catalogue.version = row.Integer(2);
      m_catalogue.timeZone = row.Text(3);
      m_catalogue.guid = StoredGuid(row.Text(1));
    }
    m_catalogue.keptIds = ReadKeptIds(m_connection);
    m_catalogue.lacksTriggers = !IsTable(m_connection, "kelvo_copied_id");
  }

  // False when its table is gone.
  bool ReadTable(Draft* draft) {
    DatasetEntry& entry = draft->entry;
    TableInfo& info = draft->info;
    info.id = entry.id;
    info.parent = entry.parent;
    info.name = info.alias = info.modelName = entry.name;
    if (!ReadRealTable(m_file, &entry, &info)) return false;
    if (info.shape >= 0) CompleteReference(m_connection, &entry);
    return true;
  }

  void ReadFullText(Draft* draft) {
    const String index = FullTextIndexName(draft->entry.id);
    if (ReadsOnlyStoredTables(m_connection) || !m_file.HasTable(index)) return;
    for (SqliteStatement row(m_connection, "SELECT name FROM pragma_table_info(?)", index); row.Next();) {
      draft->info.fullText.push_back(draft->info.fields.Find(row.Text(0)));
    }
    std::erase(draft->info.fullText, -1);
    if (draft->info.fullText.empty()) return;
    // An index that lost its triggers when another program built the table anew is not kept up: searches do without.
    if (std::ranges::count(draft->entry.ourTriggers, index + "_insert") > 0) draft->entry.fullTextIndex = index;
  }

  // `which` is a WHERE clause, or empty.
  void ReadRegistered(std::string_view which = "") {
    for (SqliteStatement row(m_connection,
                             "SELECT id, guid, name, table_name, type, parent, spatial_reference, definition "
                             "FROM kelvo_dataset " +
                                 String(which));
         row.Next();) {
      Draft draft;
      DatasetEntry& entry = draft.entry;
      entry.id = row.Integer32(0);
      // Noted before the table is looked for, so that an unregistered table cannot get the id of a
      // dataset whose table is gone.
      m_registeredIds.insert(entry.id);
      entry.guid = StoredGuid(row.Text(1));
      entry.name = row.Text(2);
      entry.tableName = row.Text(3);
      entry.type = static_cast<DatasetType>(row.Integer(4));
      entry.parent = row.Integer32(5);
      entry.reference = ReferenceOfText(row.Text(6));
      entry.definition = row.Text(7);
      if (!entry.tableName.empty()) {
        // On a reread `absent` still holds the names from before; a table that is back must leave
        // it.
        m_catalogue.absent.erase(entry.name);
        if (!ReadTable(&draft)) {
          m_catalogue.absent.emplace(entry.name, entry.id);
          continue;
        }
        draft.info.registered = true;
        ReadClassRows(m_file, entry.tableName, &m_catalogue, &draft.info);
        ReadFullText(&draft);
        entry.lacksGlobalIdTriggers = LacksGlobalIdTriggers(draft.info, entry);
        m_registeredTables.insert(entry.tableName);
      }
      m_drafts.emplace(entry.id, std::move(draft));
    }
  }

  void ReadRelationships(std::string_view which = "") {
    for (SqliteStatement row(
             m_connection,
             "SELECT dataset, origin, destination, cardinality, composite, attachment, by_global_id, origin_key, "
             "origin_foreign_key, destination_key, destination_foreign_key, forward_label, backward_label "
             "FROM kelvo_relationship " +
                 String(which) + " ORDER BY dataset");
         row.Next();) {
      const auto id = row.Integer32(0);
      Draft *own = Find(id), *origin = Find(row.Integer(1)), *destination = Find(row.Integer(2));
      const bool isAttachment = row.Integer(5) != 0;
      // Set before the check below: a table of attachments stays marked as one even when the class
      // it belonged to is gone.
      if (destination && isAttachment) destination->info.holdsAttachments = true;
      if (!Exists(id) || !Exists(row.Integer(1)) || !Exists(row.Integer(2))) continue;
      if (origin) origin->info.relationships.push_back(id);
      if (origin && isAttachment) origin->info.attachments = id;
      if (destination && destination != origin) destination->info.relationships.push_back(id);
      // On a reread the relationship's own dataset may be unchanged; then the entry from before
      // stays.
      if (!own) continue;
      RelationshipInfo& relationship = own->entry.relationship.emplace();
      relationship.origin = row.Integer32(1);
      relationship.destination = row.Integer32(2);
      relationship.cardinality = static_cast<Cardinality>(row.Integer(3));
      relationship.composite = row.Integer(4) != 0;
      relationship.attachment = isAttachment;
      relationship.byGlobalId = row.Integer(6) != 0;
      relationship.originKey = row.Text(7);
      relationship.originForeignKey = row.Text(8);
      relationship.destinationKey = row.Text(9);
      relationship.destinationForeignKey = row.Text(10);
      relationship.forwardLabel = row.Text(11);
      relationship.backwardLabel = row.Text(12);
    }
    // Another program may have dropped the table of one side.
    std::erase_if(m_drafts, [](const auto& item) {
      return item.second.entry.type == DatasetType::RelationshipClass && !item.second.entry.relationship;
    });
  }

  // A parcel fabric comes second, behind its topology.
  void ReadControllers() {
    if (!m_file.HasTable("kelvo_controller_class")) return;
    // `type = ?` is 0 for other kinds and 1 for a parcel fabric, which sorts it last;
    // ReadController then puts the first controller of a class in `controller` and the next in
    // `controller2`.
    for (SqliteStatement row(
             m_connection,
             "SELECT id FROM kelvo_dataset WHERE definition IS NOT NULL AND table_name IS NULL ORDER BY type = ?, id",
             DatasetType::ParcelFabric);
         row.Next();) {
      ReadController(&Find(row.Integer(0))->entry);
    }
  }

  void ReadController(DatasetEntry* controller) {
    Control control = ReadControl(m_connection, controller->id, controller->definition);
    // Another program may have dropped a table.
    std::erase_if(control.classes, [&](const ControllerClass& member) { return !Find(member.classId); });
    // A rule without a positive otherClassId needs only its own class.
    std::erase_if(control.rules, [&](const TopologyRule& rule) {
      return !Find(rule.classId) || (rule.otherClassId > 0 && !Find(rule.otherClassId));
    });
    for (ControllerClass& member : control.classes) {
      auto& [entry, info] = *Find(member.classId);
      member.name = entry.name;
      // A class can be listed more than once for the same controller. Controllers are read one
      // after another, so comparing with the last id is enough.
      if (!entry.controllers.empty() && entry.controllers.back() == controller->id) continue;
      (entry.controllers.empty() ? info.controller : info.controller2) = controller->type;
      entry.controllers.push_back(controller->id);
    }
    controller->control = std::make_shared<Control>(std::move(control));
  }

  void ReadLastListed() {
    m_catalogue.lastListed = m_connection.QueryValue<int64_t>("SELECT max(rowid) FROM gpkg_contents");
  }

  // By its place in gpkg_contents, where a table keeps it from its first day on. One that came after the catalogue
  // stays clear of the ids that this gives, until it gets one of them.
  int32_t IdOfUnregistered(int64_t row) const {
    // The row is added to the start of the block of kLaterIds ids in which `kept` lies; an id
    // beyond `kept`, or one that is registered, moves one block up. If kLaterIds were 1000 and
    // kept 2004, row 3 would give 2003 and row 7 would give 3007. In a foreign file the block
    // starts at 0, so the id is the row itself up to kLaterIds - 1.
    const int32_t kept = m_catalogue.isOurs ? m_catalogue.keptIds.value_or(2 * kLaterIds - 1) : kLaterIds - 1;
    const auto id = static_cast<int32_t>(kept - kept % kLaterIds + row);
    return id <= kept && !m_registeredIds.contains(id) ? id : id + kLaterIds;
  }

  void ReadUnregistered() {
    bool hasLooseFields = false;
    for (SqliteStatement row(m_connection,
                             "SELECT rowid, table_name, identifier FROM gpkg_contents "
                             "WHERE lower(data_type) IN ('features', 'attributes', 'aspatial') ORDER BY rowid");
         row.Next();) {
      if (m_registeredTables.contains(row.Text(1))) continue;
      Draft draft;
      DatasetEntry& entry = draft.entry;
      entry.id = IdOfUnregistered(row.Integer(0));
      entry.name = entry.tableName = row.Text(1);
      if (!ReadTable(&draft)) continue;
      entry.type = draft.info.shape >= 0 ? DatasetType::FeatureClass : DatasetType::Table;
      if (!row.Text(2).empty()) draft.info.alias = row.Text(2);
      ReadDataColumns(m_file, entry.tableName, &draft.info, &m_catalogue.domains);
      hasLooseFields |= std::ranges::any_of(draft.info.fields, &Field::isLoose);
      m_drafts.emplace(entry.id, std::move(draft));
    }
    if (hasLooseFields) m_catalogue.namedTypes = CountNamedTypes(m_connection);
  }

  void RefuseTiles() {
    if (QueryNumber(m_connection,
                    "SELECT count(*) FROM gpkg_contents WHERE lower(data_type) IN ('tiles', '2d-gridded-coverage')") >
        0) {
      Fail(E_DATABASE, "The GeoPackage holds only tiles: it has no features or tables.");
    }
  }

  // In a full read m_catalogue has no datasets yet, so only drafts count; on a reread the former
  // entries do too.
  bool Exists(int64_t id) { return Find(id) || m_catalogue.Find(static_cast<int32_t>(id)); }

  Draft* Find(int64_t id) {
    const auto found = m_drafts.find(static_cast<int32_t>(id));
    return found == m_drafts.end() ? nullptr : &found->second;
  }

  SqliteConnection& m_connection;
  FileReader m_file;
  const Catalogue* const m_before;
  Catalogue m_catalogue;
  std::map<int32_t, Draft> m_drafts;
  std::set<String, NoCaseLess> m_registeredTables;
  std::set<int32_t> m_registeredIds;  // those of dropped tables too
};

template <class Test>
DatasetEntryPtr FindIf(const std::vector<DatasetEntryPtr>& datasets, Test test) {
  for (const DatasetEntryPtr& entry : datasets) {
    if (test(*entry)) return entry;
  }
  return nullptr;
}

}  // namespace

DatasetEntryPtr Catalogue::Find(std::string_view name) const {
  const auto named = [&](std::string_view wanted) {
    return FindIf(datasets, [&](const DatasetEntry& entry) { return EqualNoCase(entry.name, wanted); });
  };
  // All entries are compared with the whole name first, so a dataset with a dot in its own name is
  // not mistaken for a qualified one.
  const DatasetEntryPtr whole = named(name);
  return whole ? whole : named(SplitTableName(name).table);
}

DatasetEntryPtr Catalogue::Find(int32_t id) const {
  // Relies on ascending ids. Among 2, 5 and 9, a search for 6 stops at 9, whose id differs, and
  // gives null.
  const auto found = std::lower_bound(datasets.begin(), datasets.end(), id,
                                      [](const DatasetEntryPtr& entry, int32_t wanted) { return entry->id < wanted; });
  return found != datasets.end() && (*found)->id == id ? *found : nullptr;
}

DatasetEntryPtr Catalogue::Find(const Guid& catalogId) const {
  // Unregistered datasets all carry the null guid, so it would match whichever comes first.
  if (catalogId == kNullGuid) return nullptr;
  return FindIf(datasets, [&](const DatasetEntry& entry) { return entry.guid == catalogId; });
}

CataloguePtr ReadCatalogue(SqliteConnection& connection, const CataloguePtr& before) {
  // Held until the result is built. Between separate queries another connection could otherwise
  // commit, and ids from one state would be joined with tables from another.
  const ReadTransaction transaction(connection);
  return CatalogueReader(connection, before.get()).Read();
}

CataloguePtr RereadCatalogue(SqliteConnection& connection, const Catalogue& before, std::span<const int32_t> changed) {
  const ReadTransaction transaction(connection);
  return CatalogueReader(connection, &before).Reread(changed);
}

}  // namespace kelvo
