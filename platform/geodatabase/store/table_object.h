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
  TableSource GetSource();
  // Kept until the catalogue changes. E_NO_PERMISSION for a class that cannot be written in this state.
  std::shared_ptr<const WritePlan> GetWritePlan();

  // Search over another source with the class's columns: `source.name` may be a query in parentheses.
  ComPtr<ICursor> SearchIn(TableSource source, const QueryFilter& filter, bool recycling);

  bool Answers(const Guid& iid) override;

  TableInfoPtr Info() noexcept override { return Entry()->table; }
  ComPtr<ICursor> Search(const QueryFilter& filter = {}, bool recycling = true) override;
  ComPtr<ICursor> OpenForUpdate(const QueryFilter& filter = {}) override;
  ComPtr<IInsertCursor> OpenInsert(bool buffered) override;
  int64_t Count(const QueryFilter& filter = {}) override;
  ComPtr<ICursor> Analyse(const Analysis& what, const QueryFilter& filter = {}) override;
  void DeleteRows(const QueryFilter& filter) override;
  ComPtr<IRow> GetRow(int64_t id) override;
  ComPtr<ICursor> GetRows(const IdSet& ids) override;
  ComPtr<IRow> CreateRow() override;
  int64_t EstimateCount() override;
  Envelope EstimateExtent() override;
  Date GetLastEdit() override;
  IdRange ReserveIds(std::string_view session, int32_t wanted) override;
  void ReturnIds(std::string_view session, int64_t first) override;
  ComPtr<IAttachments> GetAttachments() override;
  void Delete() override;
  void Advise(ITableEvents* sink) override;
  void Unadvise(ITableEvents* sink) noexcept override;
  GeometryType ShapeType() noexcept override;

  ComPtr<ICursor> GetInserted() override;
  EditedRows GetUpdated() override;
  ComPtr<ICursor> GetDeleted() override;

 private:
  std::shared_ptr<const WritePlan> m_writePlan;
};

}  // namespace kelvo
