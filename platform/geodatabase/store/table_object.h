#pragma once

#include "geodatabase/edits.h"
#include "geodatabase/store/dataset_object.h"
#include "geodatabase/table.h"

namespace kelvo {

struct TableSource;
struct WritePlan;

// One class in one workspace.
class Table : public Object<DatasetObject<IFeatureClass>, IEditedDataset> {
 public:
  // Null for null and for a table of another kind.
  static Table* From(IUnknown* table);

  using Object::Object;
  ~Table() override;

  // Where its rows are in its state. E_NOT_FOUND once the class is deleted.
  HRESULT GetSource(TableSource* source);
  // Kept until the catalogue changes. E_NO_PERMISSION for a class that cannot be written in this state.
  HRESULT GetWritePlan(std::shared_ptr<const WritePlan>* plan);

  // Search over another source with the class's columns: `source.name` may be a query in parentheses.
  HRESULT SearchIn(const TableSource& source, IQueryFilter* filter, bool recycling, ICursor** cursor) noexcept;

  bool Answers(const Guid& iid) override;

  TableInfoPtr Info() noexcept override { return Entry()->table; }
  HRESULT Search(IQueryFilter* filter, bool recycling, ICursor** cursor) noexcept override;
  HRESULT OpenForUpdate(IQueryFilter* filter, ICursor** cursor) noexcept override;
  HRESULT OpenInsert(bool buffered, IInsertCursor** cursor) noexcept override;
  HRESULT Count(IQueryFilter* filter, int64_t* count) noexcept override;
  HRESULT Analyse(IQueryFilter* filter, const Analysis& what, ICursor** cursor) noexcept override;
  HRESULT DeleteRows(IQueryFilter* filter) noexcept override;
  HRESULT GetRow(int64_t id, IRow** row) noexcept override;
  HRESULT GetRows(const IdSet& ids, ICursor** cursor) noexcept override;
  HRESULT CreateRow(IRow** row) noexcept override;
  HRESULT Estimate(int64_t* rows, Envelope* extent) noexcept override;
  HRESULT GetLastEdit(Date* date) noexcept override;
  HRESULT ReserveIds(std::string_view session, int32_t wanted, int64_t* first, int64_t* count) noexcept override;
  HRESULT ReturnIds(std::string_view session, int64_t first) noexcept override;
  HRESULT GetAttachments(IAttachments** attachments) noexcept override;
  HRESULT Delete() noexcept override;
  HRESULT Advise(ITableEvents* sink) noexcept override;
  HRESULT Unadvise(ITableEvents* sink) noexcept override;
  GeometryType ShapeType() noexcept override;

  HRESULT GetInserted(ICursor** rows) noexcept override;
  HRESULT GetUpdated(ICursor** original, ICursor** current) noexcept override;
  HRESULT GetDeleted(ICursor** rows) noexcept override;

 private:
  std::shared_ptr<const WritePlan> m_writePlan;
};

}  // namespace kelvo
