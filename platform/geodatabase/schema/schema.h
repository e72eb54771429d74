#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "geodatabase/cursor.h"
#include "geodatabase/preparing.h"
#include "geodatabase/schema/catalogue.h"
#include "geodatabase/workspace.h"

// What Workspace, Table and Row hand on. Each change is whole
// or absent, inside the open unit of work or one of its own, and leaves the store with a fresh catalogue.
namespace kelvo {
class Table;
class Workspace;
struct IAttachments;
}  // namespace kelvo

namespace kelvo::schema {

// Makes an empty database a GeoPackage with our catalogue.
void CreateGeodatabase(SqliteConnection& connection);

ComPtr<ITable> CreateClass(Workspace& workspace, const TableInfo& wanted, ISpatialReference* reference);
void ChangeClass(Workspace& workspace, ITable* table, const TableInfo& wanted);
// Many together cost far less than one after the other. `place` is that of the one that fails.
void ChangeClasses(Workspace& workspace, std::span<const ClassChange> changes, size_t* place);
ComPtr<IRelationshipClass> CreateRelationshipClass(Workspace& workspace, std::string_view name,
                                                   const RelationshipInfo& wanted);
ComPtr<IDataset> CreateDataset(Workspace& workspace, DatasetType type, std::string_view name, int32_t parent,
                               IJSONObject* definition);
// Also ITable::Delete.
void DeleteDatasets(Workspace& workspace, std::span<const String> names, bool ownDomains);

// A new object for a dataset that is no plain table or feature class: a relationship class, a feature dataset, or
// what a DatasetKind opens.
ComPtr<IDataset> MakeDataset(Workspace& workspace, const DatasetEntryPtr& entry);

void Describe(const Catalogue& catalogue, const DatasetEntry& entry, const DescribeOptions& options, IJSONObject* out);
Variant QueryContingentValues(const Catalogue& catalogue, std::span<const LayerClass> classes, std::string_view format);

// ITable::GetAttachments.
ComPtr<IAttachments> OpenAttachments(const Catalogue& catalogue, ITable* table);
// IRow::Split.
std::vector<ComPtr<IRow>> SplitRow(IRow* row, const Shape& cutter);

}  // namespace kelvo::schema
