#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "geodatabase/cursor.h"
#include "geodatabase/preparing.h"
#include "geodatabase/schema/catalogue.h"
#include "geodatabase/workspace.h"

// What Workspace, Table and Row hand on. These functions may throw: call them inside `Guarded`. Each change is whole
// or absent, inside the open unit of work or one of its own, and leaves the store with a fresh catalogue.
namespace kelvo {
class Table;
class Workspace;
struct IAttachments;
}  // namespace kelvo

namespace kelvo::schema {

// Makes an empty database a GeoPackage with our catalogue.
HRESULT CreateGeodatabase(SqliteConnection& connection);

HRESULT CreateClass(Workspace& workspace, const TableInfo& wanted, ISpatialReference* reference, ITable** table);
HRESULT ChangeClass(Workspace& workspace, ITable* table, const TableInfo& wanted);
// Many together cost far less than one after the other. `place` is that of the one that fails.
HRESULT ChangeClasses(Workspace& workspace, std::span<const ClassChange> changes, size_t* place);
HRESULT CreateRelationshipClass(Workspace& workspace, std::string_view name, const RelationshipInfo& wanted,
                                IRelationshipClass** made);
HRESULT CreateDataset(Workspace& workspace, DatasetType type, std::string_view name, int32_t parent,
                      IJSONObject* definition, IDataset** dataset);
// Also ITable::Delete.
HRESULT DeleteDatasets(Workspace& workspace, std::span<const String> names, bool ownDomains);

// A new object for a dataset that is no plain table or feature class: a relationship class, a feature dataset, or
// what a DatasetKind opens.
HRESULT MakeDataset(Workspace& workspace, const DatasetEntryPtr& entry, IDataset** dataset);

HRESULT Describe(const Catalogue& catalogue, const DatasetEntry& entry, const DescribeOptions& options,
                 IJSONObject* out);
HRESULT QueryContingentValues(const Catalogue& catalogue, std::span<const LayerClass> classes, std::string_view format,
                              Variant* answer);

// ITable::GetAttachments.
HRESULT OpenAttachments(const Catalogue& catalogue, ITable* table, IAttachments** attachments);
// IRow::Split.
HRESULT SplitRow(IRow* row, const Shape& cutter, std::vector<ComPtr<IRow>>* made);

}  // namespace kelvo::schema
