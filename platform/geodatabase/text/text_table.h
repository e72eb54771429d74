/*
 * Describes a CSV file as a table whose rows can be read through and added to, but not changed or
 * fetched by id. The fields and the row count are handed to the constructor and kept, so
 * describing and counting need no look at the file. Rows and cursors hold the table, and the table
 * holds its workspace, so each outlives what depends on it.
 */
#pragma once

#include "base/files.h"
#include "geodatabase/table.h"
#include "geodatabase/workspace.h"

namespace kelvo {

// One file of a folder of text files. The id of a row is its number, from 1.
class TextTable final : public Object<ITable> {
 public:
  TextTable(IWorkspace* workspace, path file, Fields fields, int64_t rowCount);

  const path& File() const { return m_file; }
  int64_t RowCount() const { return m_rowCount; }
  // Has to be told of rows added through this object, or Count falls behind: 10 rows on opening
  // and 3 written make 13. Another object on the same file keeps its own count.
  void CountWritten(int64_t rows) { m_rowCount += rows; }

  const String& Name() noexcept override { return m_info->name; }
  DatasetType Type() noexcept override { return DatasetType::Table; }
  int32_t Id() noexcept override { return m_info->id; }
  const Guid& CatalogId() noexcept override { return kNullGuid; }
  bool IsSame(IDataset* other) noexcept override;
  HRESULT GetWorkspace(IWorkspace** workspace) noexcept override { return m_workspace.CopyTo(workspace); }
  HRESULT GetParent(IFeatureDataset** parent) noexcept override { return None(parent); }
  HRESULT GetSpatialReference(ISpatialReference** reference) noexcept override { return None(reference); }
  HRESULT GetExtent(Envelope*) noexcept override { return S_FALSE; }

  TableInfoPtr Info() noexcept override { return m_info; }
  HRESULT Search(IQueryFilter* filter, bool recycling, ICursor** cursor) noexcept override;
  HRESULT OpenInsert(bool buffered, IInsertCursor** cursor) noexcept override;
  HRESULT Count(IQueryFilter* filter, int64_t* count) noexcept override;
  HRESULT CreateRow(IRow** row) noexcept override;
  HRESULT Estimate(int64_t* rows, Envelope* extent) noexcept override;
  HRESULT GetAttachments(IAttachments** attachments) noexcept override { return None(attachments); }
  HRESULT Delete() noexcept override;

  HRESULT Describe(const DescribeOptions&, IJSONObject*) noexcept override { return E_NOTIMPL; }
  HRESULT OpenForUpdate(IQueryFilter*, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT Analyse(IQueryFilter*, const Analysis&, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT DeleteRows(IQueryFilter*) noexcept override { return E_NOTIMPL; }
  HRESULT GetRow(int64_t, IRow**) noexcept override { return E_NOTIMPL; }
  HRESULT GetRows(const IdSet&, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT GetLastEdit(Date*) noexcept override { return E_NOTIMPL; }
  HRESULT ReserveIds(std::string_view, int32_t, int64_t*, int64_t*) noexcept override { return E_NOTIMPL; }
  HRESULT ReturnIds(std::string_view, int64_t) noexcept override { return E_NOTIMPL; }
  HRESULT Advise(ITableEvents*) noexcept override { return E_NOTIMPL; }
  HRESULT Unadvise(ITableEvents*) noexcept override { return E_NOTIMPL; }

 private:
  // Succeeds without an object: S_FALSE passes a test for failure, so callers have to look at the
  // pointer or the exact result.
  template <class Interface>
  static HRESULT None(Interface** out) {
    if (!out) return E_POINTER;
    *out = nullptr;
    return S_FALSE;
  }

  ComPtr<IWorkspace> m_workspace;
  path m_file;
  // Shared with the rows and cursors, which index their values by the order of its fields.
  TableInfoPtr m_info;
  int64_t m_rowCount;
};

}  // namespace kelvo
