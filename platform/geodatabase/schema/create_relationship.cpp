#include "com/error_info.h"
#include "geodatabase/schema/attachment_columns.h"
#include "geodatabase/schema/schema.h"
#include "geodatabase/schema/schema_change.h"
#include "geodatabase/schema/table_layout.h"
#include "geodatabase/table.h"

namespace kelvo::schema {
namespace {

HRESULT FindSide(const SchemaChange& change, int32_t id, DatasetEntryPtr* side) {
  *side = change.Find(id);
  if (*side && (*side)->table && (*side)->table->registered && (*side)->table->objectId >= 0) return S_OK;
  return Refuse(E_INVALIDARG, Format("The dataset %d is no registered class with a key.", id));
}

// Gives the name the field's spelling.
HRESULT FindField(const DatasetEntry& side, String* name, int* field) {
  *field = side.table->fields.Find(*name);
  if (*field < 0) return Refuse(E_NO_SUCH_FIELD, Format("The class '%s' has no field '%s'.", side.name, *name));
  *name = side.table->fields[*field].name;
  return S_OK;
}

// Without a name it is the global id or the object id. Rows are looked up by it, so it gets an index.
HRESULT PrepareKey(SchemaChange& change, const DatasetEntry& side, bool byGlobalId, String* name, const Field** key) {
  const TableInfo& info = *side.table;
  if (name->empty() && byGlobalId && info.globalId < 0) return E_NO_GLOBAL_ID;
  if (name->empty()) *name = info.fields[byGlobalId ? info.globalId : info.objectId].name;
  int field = -1;
  RETURN_IF_FAILED(FindField(side, name, &field));
  *key = &info.fields[field];
  const Cell::Kind kind = CellKindOf((*key)->type);
  if (kind != Cell::Int && kind != Cell::Text) {
    return Refuse(E_INVALIDARG, Format("The field '%s' of '%s' cannot be a key.", *name, side.name));
  }
  return IndexField(change.Connection(), side, field, false);
}

HRESULT PrepareForeignKey(SchemaChange& change, const DatasetEntry& holder, const Field& key, String* name) {
  int field = -1;
  RETURN_IF_FAILED(FindField(holder, name, &field));
  if (CellKindOf(holder.table->fields[field].type) != CellKindOf(key.type)) {
    return Refuse(E_INVALIDARG, Format("The field '%s' cannot hold the values of '%s'.", *name, key.name));
  }
  return IndexField(change.Connection(), holder, field, false);
}

Field ForeignKeyFor(const Field& key, const String& name) {
  Field field;
  field.name = name;
  field.type = key.type == FieldType::OID        ? FieldType::BigInteger
               : key.type == FieldType::GlobalID ? FieldType::GUID
                                                 : key.type;
  field.length = key.length;
  field.nullable = false;
  return field;
}

HRESULT AddAttachmentTable(SchemaChange& change, const DatasetEntry& origin, RelationshipInfo* relationship) {
  if (origin.table->attachments >= 0) {
    return Refuse(E_INVALIDARG, Format("The class '%s' has attachments already.", origin.name));
  }
  TableInfo files;
  files.name = Replace(origin.name, ".", "_") + "_attachments";
  files.registration = origin.table->registration;
  for (const AttachmentColumn& column : kAttachmentColumns) {
    Field field;
    field.name = column.name;
    field.type = column.type;
    field.nullable = column.role != AttachmentRole::ParentKey;
    files.fields.Add(std::move(field));
  }
  relationship->cardinality = Cardinality::OneToMany;
  relationship->composite = relationship->byGlobalId = true;
  relationship->originKey = relationship->destinationKey = relationship->destinationForeignKey = "";
  relationship->originForeignKey = files.fields[RoleOf(files.fields, AttachmentRole::ParentKey)].name;
  RETURN_IF_FAILED(change.AddClass(files, nullptr, DatasetType::AnyDataset, &relationship->destination));
  return change.PublishOnly({relationship->destination});
}

// The destination holds the foreign key.
HRESULT AddWithoutTable(SchemaChange& change, std::string_view name, const Field& key, const DatasetEntry& destination,
                        RelationshipInfo* relationship, int32_t* id) {
  RETURN_IF_FAILED(PrepareForeignKey(change, destination, key, &relationship->originForeignKey));
  DatasetEntry entry;
  entry.name = name;
  entry.type = DatasetType::RelationshipClass;
  RETURN_IF_FAILED(change.CheckNewName(name));
  return change.AddDataset(entry, id);
}

// A plain table of the relationship's name becomes its table, with its rows and other columns.
HRESULT TakeInTable(SchemaChange& change, const DatasetEntry& links, const DatasetEntry& origin, const Field& originKey,
                    const Field& destinationKey, RelationshipInfo* relationship) {
  if (links.id == relationship->origin || links.id == relationship->destination) {
    return Refuse(E_INVALIDARG, Format("'%s' cannot hold a relationship of its own rows.", links.name));
  }
  RETURN_IF_FAILED(PrepareForeignKey(change, links, originKey, &relationship->originForeignKey));
  RETURN_IF_FAILED(PrepareForeignKey(change, links, destinationKey, &relationship->destinationForeignKey));
  RETURN_IF_FAILED(change.Connection().Execute("UPDATE kelvo_dataset SET type = ? WHERE id = ?",
                                               DatasetType::RelationshipClass, links.id));
  if (links.table->registration != Registration::NotVersioned) return S_OK;
  return change.GetStore().History().Register(links.id, origin.table->registration);
}

HRESULT AddWithTable(SchemaChange& change, std::string_view name, const DatasetEntry& origin, const Field& originKey,
                     const DatasetEntry& destination, RelationshipInfo* relationship, int32_t* id) {
  const Field* destinationKey = nullptr;
  // Else a class that is related to itself would get the index of its key twice.
  RETURN_IF_FAILED(change.PublishOnly({origin.id}));
  const DatasetEntryPtr indexed = change.Find(destination.id);
  RETURN_IF_FAILED(
      PrepareKey(change, *indexed, relationship->byGlobalId, &relationship->destinationKey, &destinationKey));
  if (relationship->originForeignKey.empty()) relationship->originForeignKey = "origin_id";
  if (relationship->destinationForeignKey.empty()) relationship->destinationForeignKey = "destination_id";
  if (const DatasetEntryPtr present = change.Find(name);
      present && present->type == DatasetType::Table && present->table->registered) {
    *id = present->id;
    return TakeInTable(change, *present, origin, originKey, *destinationKey, relationship);
  }

  TableInfo links;
  links.name = name;
  links.registration = origin.table->registration;
  Field objectId;
  objectId.name = "object_id";
  objectId.type = FieldType::OID;
  links.fields = {objectId, ForeignKeyFor(originKey, relationship->originForeignKey),
                  ForeignKeyFor(*destinationKey, relationship->destinationForeignKey)};
  links.indexes = {{"", {1}, true, false}, {"", {2}, true, false}};
  return change.AddClass(links, nullptr, DatasetType::RelationshipClass, id);
}

HRESULT WriteRelationshipRow(SqliteConnection& connection, int32_t id, const RelationshipInfo& info) {
  return connection.Execute(
      "INSERT INTO kelvo_relationship(dataset, origin, destination, cardinality, composite, attachment, by_global_id, "
      "origin_key, origin_foreign_key, destination_key, destination_foreign_key, forward_label, backward_label) "
      "VALUES(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
      id, info.origin, info.destination, info.cardinality, info.composite, info.attachment, info.byGlobalId,
      info.originKey, info.originForeignKey, info.destinationKey, info.destinationForeignKey, info.forwardLabel,
      info.backwardLabel);
}

}  // namespace

HRESULT CreateRelationshipClass(Workspace& workspace, std::string_view name, const RelationshipInfo& wanted,
                                IRelationshipClass** made) {
  if (wanted.composite && wanted.cardinality == Cardinality::ManyToMany) {
    return Refuse(E_INVALIDARG, "A relationship of many to many cannot be composite.");
  }
  SchemaChange change(workspace);
  RETURN_IF_FAILED(change.Start());
  RelationshipInfo relationship = wanted;
  DatasetEntryPtr origin, destination;
  RETURN_IF_FAILED(FindSide(change, relationship.origin, &origin));
  if (relationship.attachment) RETURN_IF_FAILED(AddAttachmentTable(change, *origin, &relationship));
  RETURN_IF_FAILED(FindSide(change, relationship.destination, &destination));

  const Field* key = nullptr;
  RETURN_IF_FAILED(PrepareKey(change, *origin, relationship.byGlobalId, &relationship.originKey, &key));
  relationship.byGlobalId = key->type == FieldType::GlobalID;
  const bool hasTable =
      relationship.cardinality == Cardinality::ManyToMany || !relationship.destinationForeignKey.empty();
  int32_t id = 0;
  RETURN_IF_FAILED(hasTable ? AddWithTable(change, name, *origin, *key, *destination, &relationship, &id)
                            : AddWithoutTable(change, name, *key, *destination, &relationship, &id));
  RETURN_IF_FAILED(WriteRelationshipRow(change.Connection(), id, relationship));
  // Their histories index the keys too.
  HistoryStore& history = change.GetStore().History();
  RETURN_IF_FAILED(history.Register(origin->id, origin->table->registration));
  RETURN_IF_FAILED(history.Register(destination->id, destination->table->registration));
  if (hasTable) RETURN_IF_FAILED(history.Register(id, origin->table->registration));
  RETURN_IF_FAILED(change.CommitOnly({id, origin->id, destination->id}));
  return change.Open(id, made);
}

}  // namespace kelvo::schema
