#pragma once

#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "com/unknown.h"

// What a program needs that changes the schema of a whole file at once.
namespace kelvo {

class ITable;
class IWorkspace;
struct TableInfo;

// Nobody else can use the file until the workspace is released, and its bytes stay as they are until a unit of work is
// saved. E_DATA_LOCKED while a server has it open: its layers would not follow the change.
ComPtr<IWorkspace> OpenWorkspaceAlone(std::string_view path);

// The classes in which rows of other programs would have got no global id, until this unit of work began.
std::vector<String> MendedTables(IWorkspace* workspace);

// Settles the types of columns that declare none, by all their cells.
void SettleTypes(ITable& table, TableInfo* wanted);

// Refuses a type that a column cannot take. A plan asks before it reads the rows.
void CheckTypes(const TableInfo& present, const TableInfo& wanted);

struct ClassChange {
  ITable* table = nullptr;
  const TableInfo* wanted = nullptr;
};

// As IWorkspace::ChangeClass for each, and all or nothing. In a file of many tables that is far quicker than one after
// the other. When it fails, `place` is that of the class at fault, or the number of classes.
void ChangeClasses(IWorkspace* workspace, std::span<const ClassChange> changes, size_t* place);

// While it lives, long statements of the workspace call `tell` with the rows written so far; false ends the statement
// and its unit of work with E_ABORT.
class WriteWatch {
 public:
  WriteWatch(IWorkspace* workspace, std::function<bool(int64_t rows)> tell);
  WriteWatch(const WriteWatch&) = delete;
  WriteWatch& operator=(const WriteWatch&) = delete;
  ~WriteWatch();

 private:
  IWorkspace* m_workspace;
  std::function<bool(int64_t)> m_tell;
  int64_t m_rows = 0;
};

}  // namespace kelvo
