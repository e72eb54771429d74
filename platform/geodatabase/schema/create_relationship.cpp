/*
 * Makes relationship classes between two registered classes. The origin's key is settled first;
 * then either the destination holds the foreign key, or a table of links holds one for each side,
 * newly made or taken in from a plain table of that name. Attachments first get a table of files,
 * which becomes the destination. The helpers fill the blanks in one working copy of the wanted
 * RelationshipInfo, so its row is written only after they are done. The histories are registered
 * last, before the commit.
 */
#include "geodatabase/names.h"
#include "geodatabase/schema/attachment_columns.h"
#include "geodatabase/schema/schema_change.h"
#include "geodatabase/schema/table_layout.h"
#include "geodatabase/table.h"

namespace kelvo {

using namespace schema;

namespace {

DatasetEntryPtr FindSide(const SchemaChange& change, int32_t id) {
  DatasetEntryPtr side = change.Find(id);
  // `objectId` is the position of a field, and a negative one means that the class has none.
  if (side && side->table && side->table->registered && side->table->objectId >= 0) return side;
  Fail(E_INVALIDARG, Format("The dataset %d is no registered class with a key.", id));
}

// Gives the name the field's spelling.
int FindField(const DatasetEntry& side, String* name) {
  const int field = side.table->fields.Find(*name);
  if (field < 0) Fail(E_NO_SUCH_FIELD, Format("The class '%s' has no field '%s'.", side.name, *name));
  *name = side.table->fields[field].name;
  return field;
}

// Rows are looked up by keys. Global ids have an index, or get one when their many rows are in.
void IndexKey(SchemaChange& change, const DatasetEntry& side, int field) {
  if (field != side.table->globalId) IndexField(change.Connection(), side, field, false);
}

// Without a name it is the global id or the object id.
const Field& PrepareKey(SchemaChange& change, const DatasetEntry& side, bool byGlobalId, String* name) {
  const TableInfo& info = *side.table;
  // Only a blank name needs the global id. A key that is named works in a class without one.
  if (name->empty() && byGlobalId && info.globalId < 0) Fail(E_NO_GLOBAL_ID);
  // The name is written back through the pointer, so the relationship's row later stores the real
  // field and not a blank.
  if (name->empty()) *name = info.fields[byGlobalId ? info.globalId : info.objectId].name;
  const int field = FindField(side, name);
  const Field& key = info.fields[field];
  const Cell::Kind kind = CellKindOf(key.type);
  // Real numbers, dates and the like are refused, since rows are matched by equal whole numbers or
  // texts.
  if (kind != Cell::Int && kind != Cell::Text) {
    Fail(E_INVALIDARG, Format("The field '%s' of '%s' cannot be a key.", *name, side.name));
  }
  IndexKey(change, side, field);
  // The reference points into the side's own table info, so the caller has to hold that entry for
  // as long as it uses the key.
  return key;
}

void PrepareForeignKey(SchemaChange& change, const DatasetEntry& holder, const Field& key, String* name) {
  const int field = FindField(holder, name);
  const FieldType type = holder.table->fields[field].type;
  // Kinds are compared and not exact types, so the foreign key need not have the very type of the
  // key.
  if (CellKindOf(type) != CellKindOf(key.type)) {
    Fail(E_INVALIDARG, Format("The field '%s' cannot hold the values of '%s'.", *name, key.name));
  }
  // Global ids have one form, and a text keeps whatever it has.
  if (key.type == FieldType::GlobalID && type == FieldType::String) {
    Fail(
        E_INVALIDARG,
        Format("The field '%s' needs \"type\": \"GUID\", since '%s' holds global ids. If it holds another field of the "
               "origin, name that as \"originKey\".",
               *name, key.name));
  }
  IndexKey(change, holder, field);
}

Field ForeignKeyFor(const Field& key, const String& name) {
  Field field;
  field.name = name;
  // The links repeat the values of a key and have an object id of their own, so an OID is copied
  // as BigInteger and a GlobalID as GUID. Other types stay, with their length.
  field.type = key.type == FieldType::OID        ? FieldType::BigInteger
               : key.type == FieldType::GlobalID ? FieldType::GUID
                                                 : key.type;
  field.length = key.length;
  // A link without one of its ends would relate nothing.
  field.nullable = false;
  return field;
}

void AddAttachmentTable(SchemaChange& change, const DatasetEntry& origin, RelationshipInfo* relationship) {
  // A class has at most one table of attachments.
  if (origin.table->attachments >= 0) {
    Fail(E_INVALIDARG, Format("The class '%s' has attachments already.", origin.name));
  }
  TableInfo files;
  files.name = AttachmentTableName(origin.name);
  files.registration = origin.table->registration;
  for (const AttachmentColumn& column : kAttachmentColumns) {
    Field field;
    field.name = column.name;
    field.type = column.type;
    // Only the key of the parent row must be filled.
    field.nullable = column.role != AttachmentRole::ParentKey;
    files.fields.Add(std::move(field));
  }
  relationship->cardinality = Cardinality::OneToMany;
  // Overrules whatever the caller asked for: attachments are always one to many, composite and
  // tied by global id.
  relationship->composite = relationship->byGlobalId = true;
  // The blanks steer the steps that follow. Without an origin key PrepareKey takes the global id,
  // and fails if the origin has none. Without a destination foreign key no table of links is made.
  relationship->originKey = relationship->destinationKey = relationship->destinationForeignKey = "";
  relationship->originForeignKey = files.fields[RoleOf(files.fields, AttachmentRole::ParentKey)].name;
  relationship->destination = change.AddClass(files, nullptr);
  // The caller looks the destination up by this id next, so the new table has to be in the
  // catalogue by then.
  change.PublishOnly({relationship->destination});
}

// The destination holds the foreign key.
int32_t AddWithoutTable(SchemaChange& change, std::string_view name, const Field& key, const DatasetEntry& destination,
                        RelationshipInfo* relationship) {
  // The foreign key has to be an existing field of the destination. No default name is filled in
  // here, unlike with a table of links.
  PrepareForeignKey(change, destination, key, &relationship->originForeignKey);
  DatasetEntry entry;
  entry.name = name;
  entry.type = DatasetType::RelationshipClass;
  change.CheckNewName(name);
  return change.AddDataset(entry);
}

// A plain table of the relationship's name becomes its table, with its rows and other columns.
void TakeInTable(SchemaChange& change, const DatasetEntry& links, const DatasetEntry& origin, const Field& originKey,
                 const Field& destinationKey, RelationshipInfo* relationship) {
  // Either side would otherwise turn from a class into the relationship itself.
  if (links.id == relationship->origin || links.id == relationship->destination) {
    Fail(E_INVALIDARG, Format("'%s' cannot hold a relationship of its own rows.", links.name));
  }
  // Both columns must be there already, under the names given or the defaults; none is added to a
  // table that is taken in.
  PrepareForeignKey(change, links, originKey, &relationship->originForeignKey);
  PrepareForeignKey(change, links, destinationKey, &relationship->destinationForeignKey);
  // Only the type changes, so the table keeps its id.
  change.Connection().Execute("UPDATE kelvo_dataset SET type = ? WHERE id = ?", DatasetType::RelationshipClass,
                              links.id);
  // A history that the table already has is kept. Without one it takes the registration of the
  // origin.
  if (links.table->registration != Registration::NotVersioned) return;
  change.GetStore().History().Register(links.id, origin.table->registration);
}

int32_t AddWithTable(SchemaChange& change, std::string_view name, const DatasetEntry& origin, const Field& originKey,
                     const DatasetEntry& destination, RelationshipInfo* relationship) {
  // Else a class that is related to itself would get the index of its key twice.
  change.PublishOnly({origin.id});
  // Read again after publishing. For a class related to itself this entry knows the index just
  // made on the origin's key, which the older `destination` does not.
  const DatasetEntryPtr indexed = change.Find(destination.id);
  // Only a table of links uses a key of the destination, so it is prepared here and not for both
  // ways.
  const Field& destinationKey = PrepareKey(change, *indexed, relationship->byGlobalId, &relationship->destinationKey);
  if (relationship->originForeignKey.empty()) relationship->originForeignKey = "origin_id";
  if (relationship->destinationForeignKey.empty()) relationship->destinationForeignKey = "destination_id";
  // Anything else of that name, such as a feature class or an unregistered table, is not taken in
  // and goes on to AddClass below.
  if (const DatasetEntryPtr present = change.Find(name);
      present && present->type == DatasetType::Table && present->table->registered) {
    TakeInTable(change, *present, origin, originKey, destinationKey, relationship);
    return present->id;
  }

  TableInfo links;
  links.name = name;
  links.registration = origin.table->registration;
  Field objectId;
  objectId.name = "object_id";
  objectId.type = FieldType::OID;
  // The order counts: the indexes below name their fields by position, 1 for the origin's foreign
  // key and 2 for the destination's.
  links.fields = {objectId, ForeignKeyFor(originKey, relationship->originForeignKey),
                  ForeignKeyFor(destinationKey, relationship->destinationForeignKey)};
  links.indexes = {{"", {1}, true, false}, {"", {2}, true, false}};
  return change.AddClass(links, nullptr, DatasetType::RelationshipClass);
}

void WriteRelationshipRow(SqliteConnection& connection, int32_t id, const RelationshipInfo& info) {
  connection.Execute(
      "INSERT INTO kelvo_relationship(dataset, origin, destination, cardinality, composite, attachment, by_global_id, "
      "origin_key, origin_foreign_key, destination_key, destination_foreign_key, forward_label, backward_label) "
      "VALUES(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
      id, info.origin, info.destination, info.cardinality, info.composite, info.attachment, info.byGlobalId,
      info.originKey, info.originForeignKey, info.destinationKey, info.destinationForeignKey, info.forwardLabel,
      info.backwardLabel);
}

}  // namespace

ComPtr<IRelationshipClass> IWorkspace::CreateRelationshipClass(std::string_view name, const RelationshipInfo& wanted) {
  // Parts of a composite belong to one origin, so many origins are refused before any change is
  // started.
  if (wanted.composite && wanted.cardinality == Cardinality::ManyToMany) {
    Fail(E_INVALIDARG, "A relationship of many to many cannot be composite.");
  }
  SchemaChange change(*this);
  change.Start();
  RelationshipInfo relationship = wanted;
  const DatasetEntryPtr origin = FindSide(change, relationship.origin);
  // Must come before the destination is looked up, since it sets the destination's id.
  if (relationship.attachment) AddAttachmentTable(change, *origin, &relationship);
  const DatasetEntryPtr destination = FindSide(change, relationship.destination);

  const Field& key = PrepareKey(change, *origin, relationship.byGlobalId, &relationship.originKey);
  // Follows the key in use and not the wish: asked for global ids but with a whole number named as
  // origin key, it becomes false. AddWithTable then picks the destination's default key by it.
  relationship.byGlobalId = key.type == FieldType::GlobalID;
  // Naming a destination foreign key asks for a table of links even for one to many, as only such
  // a table has a place for it.
  const bool hasTable =
      relationship.cardinality == Cardinality::ManyToMany || !relationship.destinationForeignKey.empty();
  const int32_t id = hasTable ? AddWithTable(change, name, *origin, key, *destination, &relationship)
                              : AddWithoutTable(change, name, key, *destination, &relationship);
  WriteRelationshipRow(change.Connection(), id, relationship);
  // Their histories index the keys too.
  HistoryStore& history = change.GetStore().History();
  history.Register(origin->id, origin->table->registration);
  history.Register(destination->id, destination->table->registration);
  // Without a table of its own the relationship has no rows to keep a history of.
  if (hasTable) history.Register(id, origin->table->registration);
  change.CommitOnly({id, origin->id, destination->id});
  return change.Open<IRelationshipClass>(id);
}

}  // namespace kelvo
