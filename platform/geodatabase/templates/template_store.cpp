/*
 * Reads and writes the rows of editing templates and of the references between them and other
 * items. ForEachColumn is the one list that pairs the members of SharedTemplate with columns; the
 * table layout, the searches and the writes all walk it, so they agree on names, types and order.
 * Optional members carry the difference between a column that is not given and one that is to be
 * cleared. TemplateStore needs Open before its other methods, and its deletions in one table do
 * not touch the other.
 */
#include "base/text.h"
#include "geodatabase/each_row.h"
#include "geodatabase/templates.h"
#include "geodatabase/workspace.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

constexpr char kTemplatesTable[] = "GDB_EditingTemplates";
constexpr char kReferencesTable[] = "GDB_EditingTemplateRelationships";

// The definition comes last, so that a search without it does not touch its pages.
void ForEachColumn(auto& of, auto&& visit) {
  visit("Type", FieldType::Integer, of.type);
  visit("Name", FieldType::String, of.name);
  visit(c_fnEditingTemplatesDefaultTool, FieldType::GUID, of.defaultTool);
  visit(c_fnEditingTemplatesDatasetGUID, FieldType::GUID, of.dataset);
  visit("Subtype", FieldType::Integer, of.subtype);
  visit("Description", FieldType::String, of.description);
  visit("Thumbnail", FieldType::Blob, of.thumbnail);
  visit("Tags", FieldType::String, of.tags);
  visit("Visible", FieldType::SmallInteger, of.visible);
  visit("Hash", FieldType::String, of.hash);
  visit(c_fnEditingTemplatesUserIdentity, FieldType::String, of.user);
  visit("Status", FieldType::Integer, of.status);
  visit(c_fnEditingTemplatesDefinition, FieldType::Blob, of.definition);
}

TableInfo TemplatesClass() {
  TableInfo info{.name = kTemplatesTable,
                 .fields = {{.name = c_fnEditingTemplatesObjectId, .type = FieldType::OID},
                            {.name = c_fnEditingTemplatesGlobalId, .type = FieldType::GlobalID}}};
  // Just there to be walked: the visitor takes names and types and ignores the values.
  const SharedTemplate any;
  ForEachColumn(any,
                [&](const char* name, FieldType type, const auto&) { info.fields.Add({.name = name, .type = type}); });
  // These serve the searches by key in Find and Search. The columns must be added before their
  // positions can be looked up.
  info.indexes = {{"editing_templates_id", {info.fields.Find(c_fnEditingTemplatesGlobalId)}, true, true},
                  {"editing_templates_dataset", {info.fields.Find(c_fnEditingTemplatesDatasetGUID)}}};
  return info;
}

TableInfo ReferencesClass() {
  TableInfo info{.name = kReferencesTable,
                 .fields = {{.name = c_fnEditingTemplatesObjectId, .type = FieldType::OID},
                            {.name = c_fnEditingTemplateRelationshipsOriginID, .type = FieldType::GUID},
                            {.name = c_fnEditingTemplateRelationshipsDestID, .type = FieldType::GUID},
                            {.name = c_fnEditingTemplateRelationshipsType, .type = FieldType::Integer}}};
  // One index for each side that FindReferences can ask for. DeleteReferences uses the one of the
  // origin.
  info.indexes = {{"editing_templates_origin", {info.fields.Find(c_fnEditingTemplateRelationshipsOriginID)}},
                  {"editing_templates_destination", {info.fields.Find(c_fnEditingTemplateRelationshipsDestID)}}};
  return info;
}

// The null GUID for what is none.
Guid GuidIn(const Cell& cell) { return GuidOf(cell.View()).value_or(kNullGuid); }

template <class T>
void ReadCell(const Cell& cell, std::optional<T>* value) {
  // A null leaves the member not engaged, and so does a number column whose cell holds no integer.
  // Writing back a template that was read therefore does not touch its null columns.
  if (cell.IsNull()) return;
  if constexpr (std::same_as<T, String>) {
    *value = cell.View();
  } else if constexpr (std::same_as<T, Guid>) {
    *value = GuidIn(cell);
  } else if (cell.kind == Cell::Int) {
    *value = static_cast<T>(cell.i);
  }
}

// Turns the value of an engaged member into what the column gets. Enumerations and flags take the
// last branch as numbers: a visible template is stored as 1, and a subtype of -1 as null.
template <class T>
Variant StoredForm(const T& value, FieldType type) {
  if constexpr (std::same_as<T, String>) {
    if (value.empty()) return Variant::Null();
    // Thumbnail and definition are held as String in memory but live in blob columns, so they are
    // passed on as bytes.
    return type == FieldType::Blob ? Variant::FromBytes(value) : Variant(value);
  } else if constexpr (std::same_as<T, Guid>) {
    return value == kNullGuid ? Variant::Null() : Variant(GuidText(value));
  } else {
    const auto number = static_cast<int32_t>(value);
    return number == -1 ? Variant::Null() : Variant(number);
  }
}

void WriteEngaged(const SharedTemplate& of, IRow* row) {
  ForEachColumn(of, [&](const char* name, FieldType type, const auto& value) {
    // An engaged but empty text is written as null and so clears the column; a member that is not
    // engaged leaves it. This is what lets Update change one column alone.
    if (value) row->PutValue(row->GetFields().Find(name), StoredForm(*value, type));
  });
}

QueryFilter RowsWith(const char* field, std::span<const Guid> guids) {
  QueryFilter filter{.keyField = field};
  for (const Guid& guid : guids) filter.keys.push_back(GuidText(guid));
  return filter;
}

void DeleteRowsWith(ITable* table, const char* field, std::span<const Guid> guids) {
  // An empty list means nothing to delete. Without this test the filter would name a field but no
  // keys.
  if (!guids.empty()) table->DeleteRows(RowsWith(field, guids));
}

std::vector<SharedTemplate> ReadTemplates(ITable* table, QueryFilter filter, TemplateStore::Definitions definitions) {
  // The same answer decides about a column in the query as ForEachColumn walks along; without the
  // definition it is not asked for and its member stays not engaged.
  const auto isRead = [&](std::string_view name) {
    return definitions == TemplateStore::Definitions::Read || name != c_fnEditingTemplatesDefinition;
  };
  filter.subFields = c_fnEditingTemplatesGlobalId;
  filter.orderBy = c_fnEditingTemplatesObjectId;
  // An empty template to walk for the column names, once to build the query and once to find the
  // positions.
  const SharedTemplate any;
  ForEachColumn(any, [&](const char* name, FieldType, const auto&) {
    if (isRead(name)) filter.subFields.append(",").append(name);
  });
  const ComPtr<ICursor> cursor = table->Search(std::move(filter));

  const int globalId = cursor->Find(c_fnEditingTemplatesGlobalId);
  // One entry for each step of ForEachColumn, in its order, with a negative one for a column that
  // the cursor does not have. Looked up once, so that the rows need no search by name.
  std::vector<int> positions;
  ForEachColumn(any, [&](const char* name, FieldType, const auto&) { positions.push_back(cursor->Find(name)); });
  std::vector<SharedTemplate> found;
  ForEachRow(*cursor, [&](const Cell* cells, int64_t id) {
    SharedTemplate& read = found.emplace_back(SharedTemplate{.id = id, .globalId = GuidIn(cells[globalId])});
    // Moves on with each visit, also for a column that was not read. If it skipped those, the
    // members after them would get the cells of others.
    auto position = positions.begin();
    ForEachColumn(read, [&](const char*, FieldType, auto& value) {
      if (const int column = *position++; column >= 0) ReadCell(cells[column], &value);
    });
  });
  return found;
}

}  // namespace

bool CreateTemplateTables(IWorkspace* workspace) {
  if (WorkspaceSupportsEditingTemplates(workspace)) return false;
  // The second argument is null since neither table belongs to a dataset that has to be named.
  for (const TableInfo& wanted : {TemplatesClass(), ReferencesClass()}) workspace->CreateClass(wanted, nullptr);
  return true;
}

bool IsTemplateTable(ITable* table) {
  return EqualNoCase(table->Name(), kTemplatesTable) || EqualNoCase(table->Name(), kReferencesTable);
}

bool WorkspaceSupportsEditingTemplates(IWorkspace* workspace) {
  // Both tables must be there. A null workspace gives false, so callers need not test for it.
  return workspace && workspace->FindDataset(kTemplatesTable) && workspace->FindDataset(kReferencesTable);
}

void TemplateStore::Open(IWorkspace* workspace) {
  m_templates = workspace->OpenTable(kTemplatesTable);
  m_references = workspace->OpenTable(kReferencesTable);
}

std::vector<SharedTemplate> TemplateStore::Search(std::span<const Guid> datasets, const IdSet& ids,
                                                  Definitions definitions) const {
  // Datasets and ids together narrow the result to rows that match both. With both empty every
  // template is read.
  QueryFilter filter = datasets.empty() ? QueryFilter() : RowsWith(c_fnEditingTemplatesDatasetGUID, datasets);
  if (!ids.IsEmpty()) filter.ids = ids;
  return ReadTemplates(m_templates, std::move(filter), definitions);
}

std::vector<SharedTemplate> TemplateStore::Find(std::span<const Guid> globalIds, Definitions definitions) const {
  // Unlike in Search, an empty list finds nothing here; it must not turn into a search without
  // keys.
  if (globalIds.empty()) return {};
  return ReadTemplates(m_templates, RowsWith(c_fnEditingTemplatesGlobalId, globalIds), definitions);
}

void TemplateStore::Insert(SharedTemplate* added) const {
  const ComPtr<IRow> row = m_templates->CreateRow();
  // Written by itself because ForEachColumn leaves it out. The caller has to set the global id
  // before; none is made here.
  row->PutValue(Info()->globalId, GuidText(added->globalId));
  WriteEngaged(*added, row);
  row->Store();
  // The id is taken after the row has been stored, so a failure before leaves the caller's
  // template without one.
  added->id = row->Id();
}

void TemplateStore::Update(const SharedTemplate& changed) const {
  // The row is found by `id`, and the global id is not written, so changing that member of the
  // template has no effect.
  const ComPtr<IRow> row = m_templates->GetRow(changed.id);
  WriteEngaged(changed, row);
  row->Store();
}

void TemplateStore::Delete(std::span<const Guid> globalIds) const {
  // References from or to these templates stay in their table. Those that start at them are
  // removed with DeleteReferences.
  DeleteRowsWith(m_templates, c_fnEditingTemplatesGlobalId, globalIds);
}

std::vector<TemplateReference> TemplateStore::FindReferences(Side side, std::span<const Guid> guids) const {
  std::vector<TemplateReference> found;
  // Nothing asked for gives nothing, without a query. The rows that are found come in no
  // particular order.
  if (guids.empty()) return found;
  const char* field =
      side == Side::Origin ? c_fnEditingTemplateRelationshipsOriginID : c_fnEditingTemplateRelationshipsDestID;
  const ComPtr<ICursor> cursor = m_references->Search(RowsWith(field, guids));
  const int kind = cursor->Find(c_fnEditingTemplateRelationshipsType);
  const int origin = cursor->Find(c_fnEditingTemplateRelationshipsOriginID);
  const int destination = cursor->Find(c_fnEditingTemplateRelationshipsDestID);
  ForEachRow(*cursor, [&](const Cell* cells) {
    found.push_back(
        {static_cast<TemplateReference::Kind>(cells[kind].i), GuidIn(cells[origin]), GuidIn(cells[destination])});
  });
  return found;
}

void TemplateStore::AddReferences(std::span<const TemplateReference> references) const {
  // Each reference becomes a row of its own, also when an equal one exists; keeping them unique is
  // up to the caller.
  for (const TemplateReference& reference : references) {
    const ComPtr<IRow> row = m_references->CreateRow();
    const auto put = [&](const char* name, const Variant& value) { row->PutValue(row->GetFields().Find(name), value); };
    put(c_fnEditingTemplateRelationshipsOriginID, GuidText(reference.origin));
    put(c_fnEditingTemplateRelationshipsDestID, GuidText(reference.destination));
    put(c_fnEditingTemplateRelationshipsType, static_cast<int32_t>(reference.kind));
    row->Store();
  }
}

void TemplateStore::DeleteReferences(std::span<const Guid> origins) const {
  // Goes by the origin alone. References that point to one of these GUIDs remain and can be found
  // with Side::Destination.
  DeleteRowsWith(m_references, c_fnEditingTemplateRelationshipsOriginID, origins);
}

}  // namespace kelvo
