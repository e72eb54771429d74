// The forms that return their results, over those with out values.

#include "com/error_info.h"
#include "geodatabase/attachments.h"
#include "geodatabase/table.h"
#include "geodatabase/workspace.h"
#include "geometry/reference.h"
#include "geometry/shape.h"

namespace kelvo {
namespace {

// Turns calls that report by HRESULT and an out value into calls that return the value and throw
// on failure. Interface results go through Take, where each failure throws, or through Find, which
// turns one expected failure into an empty result; other values are mostly filled into a local and
// checked on the spot. Most lambdas call an overload of their wrapper's own name, and the out
// pointer among the arguments picks the HRESULT form, so the wrapper does not call itself. A
// success that leaves the pointer unset comes back as null.
template <class Interface, class F>
ComPtr<Interface> Take(F&& work) {
  ComPtr<Interface> taken;
  ThrowIfFailed(work(taken.Out()));
  return taken;
}

// Null where the failure says only that there is none.
template <class Result, class F>
Result Find(HRESULT missing, F&& work) {
  // Value-initialised, so the result is empty even when the failing call never wrote to it.
  Result found{};
  const HRESULT result = work(&found);
  if (result != missing) ThrowIfFailed(result);
  // Only the expected failure gets this far, as any other has thrown above. Its error information
  // is dropped so that it cannot be taken for that of a later failure.
  if (Failed(result)) ClearErrorInfo();
  return found;
}

}  // namespace

ComPtr<ITable> IRow::GetTable() {
  return Take<ITable>([&](ITable** table) { return GetTable(table); });
}

Variant IRow::GetValue(int field) {
  Variant value;
  ThrowIfFailed(GetValue(field, &value));
  return value;
}

std::optional<Shape> IRow::GetShape() {
  Shape shape;
  const HRESULT result = GetShape(&shape);
  ThrowIfFailed(result);
  // Only S_OK counts as a shape; another success code, such as S_FALSE, gives nothing instead of a
  // default Shape.
  return result == S_OK ? std::optional(std::move(shape)) : std::nullopt;
}

// Null means that there are no more rows; a failure throws instead.
const Cell* ICursor::Next(int64_t* id) {
  const Cell* cells = nullptr;
  ThrowIfFailed(Step(&cells, id));
  return cells;
}

// The IRow** argument picks the out form here, not the Next above, which takes an int64_t*.
ComPtr<IRow> ICursor::NextRow() {
  return Take<IRow>([&](IRow** row) { return Next(row); });
}

// The filter can be moved from inside the lambda because Take runs its work exactly once.
ComPtr<ICursor> ITable::Search(QueryFilter filter, bool recycling) {
  return Take<ICursor>([&](ICursor** rows) { return Search(MakeFilter(std::move(filter)), recycling, rows); });
}

ComPtr<ICursor> ITable::OpenForUpdate(QueryFilter filter) {
  return Take<ICursor>([&](ICursor** rows) { return OpenForUpdate(MakeFilter(std::move(filter)), rows); });
}

ComPtr<IInsertCursor> ITable::OpenInsert(bool buffered) {
  return Take<IInsertCursor>([&](IInsertCursor** cursor) { return OpenInsert(buffered, cursor); });
}

int64_t ITable::Count(QueryFilter filter) {
  int64_t count = 0;
  ThrowIfFailed(Count(MakeFilter(std::move(filter)), &count));
  return count;
}

// The arguments change places on the way: the out form wants the filter first.
ComPtr<ICursor> ITable::Analyse(const Analysis& what, QueryFilter filter) {
  return Take<ICursor>([&](ICursor** rows) { return Analyse(MakeFilter(std::move(filter)), what, rows); });
}

// Null for a row that does not exist, so callers must test for it.
ComPtr<IRow> ITable::GetRow(int64_t id) {
  return Find<ComPtr<IRow>>(E_NO_SUCH_ROW, [&](ComPtr<IRow>* row) { return GetRow(id, row->Out()); });
}

ComPtr<ICursor> ITable::GetRows(const IdSet& ids) {
  return Take<ICursor>([&](ICursor** rows) { return GetRows(ids, rows); });
}

ComPtr<IRow> ITable::CreateRow() {
  return Take<IRow>([&](IRow** row) { return CreateRow(row); });
}

Date ITable::GetLastEdit() {
  Date date = 0;
  ThrowIfFailed(GetLastEdit(&date));
  return date;
}

ComPtr<IAttachments> ITable::GetAttachments() {
  return Take<IAttachments>([&](IAttachments** attachments) { return GetAttachments(attachments); });
}

ComPtr<IWorkspace> IDataset::GetWorkspace() {
  return Take<IWorkspace>([&](IWorkspace** workspace) { return GetWorkspace(workspace); });
}

ComPtr<IFeatureDataset> IDataset::GetParent() {
  return Take<IFeatureDataset>([&](IFeatureDataset** parent) { return GetParent(parent); });
}

ComPtr<ISpatialReference> IDataset::GetSpatialReference() {
  return Take<ISpatialReference>([&](ISpatialReference** reference) { return GetSpatialReference(reference); });
}

Envelope IDataset::GetExtent() {
  Envelope extent;
  ThrowIfFailed(GetExtent(&extent));
  return extent;
}

String IWorkspace::GetPath() {
  String path;
  ThrowIfFailed(GetPath(&path));
  return path;
}

std::vector<ComPtr<IDataset>> IWorkspace::GetDatasets(DatasetType type) {
  std::vector<ComPtr<IDataset>> datasets;
  ThrowIfFailed(GetDatasets(type, &datasets));
  return datasets;
}

ComPtr<ITable> IWorkspace::OpenTable(std::string_view name) {
  return Take<ITable>([&](ITable** table) { return OpenTable(name, table); });
}

ComPtr<IDataset> IWorkspace::OpenDataset(DatasetType type, std::string_view name) {
  return Take<IDataset>([&](IDataset** dataset) { return OpenDataset(type, name, dataset); });
}

ComPtr<IRelationshipClass> IWorkspace::OpenRelationshipClass(std::string_view name) {
  return Take<IRelationshipClass>([&](IRelationshipClass** opened) { return OpenRelationshipClass(name, opened); });
}

ComPtr<IDataset> IWorkspace::FindDataset(const Guid& catalogId) {
  return Find<ComPtr<IDataset>>(E_NOT_FOUND,
                                [&](ComPtr<IDataset>* dataset) { return FindDataset(catalogId, dataset->Out()); });
}

ComPtr<IWorkspace> IWorkspace::At(const RowState& state) {
  return Take<IWorkspace>([&](IWorkspace** workspace) { return At(state, workspace); });
}

ComPtr<ITable> IWorkspace::CreateClass(const TableInfo& wanted, ISpatialReference* reference) {
  return Take<ITable>([&](ITable** table) { return CreateClass(wanted, reference, table); });
}

// The out form fills a DomainPtr itself, so its address goes in without the Out() that a ComPtr
// needs.
DomainPtr IWorkspace::FindDomain(std::string_view name) {
  return Find<DomainPtr>(E_NOT_FOUND, [&](DomainPtr* domain) { return FindDomain(name, domain); });
}

Moment IWorkspace::GetMoment() {
  Moment moment = 0;
  ThrowIfFailed(GetMoment(&moment));
  return moment;
}

}  // namespace kelvo
