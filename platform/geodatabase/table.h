#pragma once

#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "geodatabase/cursor.h"
#include "geodatabase/dataset.h"
#include "geodatabase/filter.h"
#include "geodatabase/table_info.h"

// The rows of a class: searching, counting, analysing and writing them.
namespace kelvo {

struct IAttachments;
struct TableSource;
struct WritePlan;

// One column of an analysis. Kinds: value, count, sum, min, max, avg, stddev, var, percentile (of `value`, 0 to 1),
// extent (a polygon), readableExtent (which passes over malformed shapes), and over partitions also rowNumber, rank,
// denseRank. With partitionBy or orderBy a measure is computed for each row over its partition; only a percentile
// without partition takes orderBy as its direction.
struct Measure {
  String kind;
  // For count also empty, "*" or "DISTINCT expression".
  String expression;
  String name;
  String partitionBy;
  String orderBy;
  double value = 0;
  bool discrete = false;
};

// The result has the columns of groupBy, then those of the measures. `having` may call aggregates; it, resultWhere
// and orderBy may name the result's columns.
struct Analysis {
  std::vector<Measure> measures;
  std::vector<String> groupBy;
  String having;
  String resultWhere;
  String orderBy;
  int64_t offset = 0;
  int64_t count = -1;
};

// Called after the row was written, on the same thread. The unit of work may still be undone: collect, and act after
// the save. The result is ignored.
struct ITableEvents : IUnknown {
  static constexpr Guid kIids[] = {"E53AFB0E-E6D4-11D2-9F29-00C04F6BC979"_guid};

  virtual HRESULT OnCreate(IRow* row) noexcept = 0;
  virtual HRESULT OnDelete(IRow* row) noexcept = 0;
  virtual HRESULT OnChange(IRow* row) noexcept = 0;
};

struct IdRange {
  int64_t first = 0, count = 0;
};

// The rows of a class in one state.
class ITable : public Object<IDataset, ClassFace<ITable>> {
 public:
  static constexpr Guid kIids[] = {
      "FCB01CB5-9F0B-11D0-BEC7-00805F7C4268"_guid, "767E0D9A-04C2-4928-894D-06C438531E26"_guid,
      "C09BDE0F-52E7-4AFE-8AE2-09E533CCAC14"_guid, "C83795F1-678B-4747-A981-22BF6BE3A17C"_guid};

  using Object::Object;
  ~ITable() override;

  // Hold it while reading: IWorkspace::Refresh brings a new one.
  TableInfoPtr Info() noexcept;

  // Sees the unit of work's own edits. A recycling cursor is the fast one and ends with E_ABORT when a unit of work
  // starts; the rows of any other may be stored and deleted while it runs.
  ComPtr<ICursor> Search(const QueryFilter& filter = {}, bool recycling = true);
  // Over the rows that match now; those that vanish meanwhile are passed over.
  ComPtr<ICursor> OpenForUpdate(const QueryFilter& filter = {});
  ComPtr<IInsertCursor> OpenInsert(bool buffered);
  // Exact; a page is ignored.
  int64_t Count(const QueryFilter& filter = {});
  // Reads no further than it must. A page is ignored.
  bool HasMoreThan(int64_t rows, const QueryFilter& filter);
  ComPtr<ICursor> Analyse(const Analysis& what, const QueryFilter& filter = {});
  // All or none. A filter without any criterion is E_INVALIDARG, a page is ignored.
  void DeleteRows(const QueryFilter& filter);

  // E_NO_SUCH_ROW.
  ComPtr<IRow> GetRow(int64_t id);
  // Those that exist, ascending.
  ComPtr<ICursor> GetRows(const IdSet& ids);
  // Not yet stored, with the default subtype's values.
  ComPtr<IRow> CreateRow();

  // At once, without counting or reading shapes; -1 and empty when unknown.
  int64_t EstimateCount();
  Envelope EstimateExtent();
  // 0.0 for never; moves with deletes too.
  Date GetLastEdit();

  // Ids that nobody else ever gets, also not after they were returned.
  IdRange ReserveIds(std::string_view session, int32_t wanted);
  void ReturnIds(std::string_view session, int64_t first);

  // Null when the class has none.
  ComPtr<IAttachments> GetAttachments();
  // With its attachments, relationship classes, rules and history.
  void Delete();

  // For edits in every state of the store. The table holds the sink; the sink must not hold the table.
  void Advise(ITableEvents* sink);
  void Unadvise(ITableEvents* sink) noexcept;

  // For the store. Where its rows are in its state. E_NOT_FOUND once the class is deleted.
  TableSource GetSource();
  // Kept until the catalogue changes. E_NO_PERMISSION for a class that cannot be written in this state.
  std::shared_ptr<const WritePlan> GetWritePlan();
  // Search over another source with the class's columns: `source.name` may be a query in parentheses.
  ComPtr<ICursor> SearchIn(TableSource source, const QueryFilter& filter, bool recycling);

 private:
  std::shared_ptr<const WritePlan> m_writePlan;
};

// Answered exactly by classes with a shape.
class IFeatureClass final : public Object<ITable, ClassFace<IFeatureClass>> {
 public:
  static constexpr Guid kIids[] = {"D4803EE6-79F4-11D0-97FC-0080C7F79481"_guid};

  using Object::Object;

  bool Answers(const Guid& iid) override;

  // Any for a class that takes any.
  GeometryType ShapeType() noexcept;
  // Then each search by place reads all rows. A view cannot have a spatial index, and lacks none.
  bool LacksSpatialIndex() noexcept;
};

// Answers ITable exactly when it has a table of its own: ask for that with `query` before you use its rows.
class IRelationshipClass final : public Object<ITable, ClassFace<IRelationshipClass>> {
 public:
  static constexpr Guid kIids[] = {"79CE2129-71DB-422A-87D8-B6A3807B2062"_guid,
                                   "A01CCFF4-ADAD-42BE-9014-64DF5774FAA4"_guid};

  IRelationshipClass(IWorkspace& workspace, const DatasetEntryPtr& entry);

  bool Answers(const Guid& iid) override;

  const RelationshipInfo& Relationship() const noexcept { return m_info; }
  ComPtr<ITable> GetOriginClass();
  ComPtr<ITable> GetDestinationClass();
  // Rows of the other side, each once, in the state of the workspace; `role` is the side of `ids`.
  ComPtr<ICursor> Related(const IdSet& ids, Role role, QueryFilter filter = {});
  // (source id, related id), ascending.
  std::vector<std::pair<int64_t, int64_t>> Pairs(const IdSet& ids, Role role);

 private:
  const RelationshipInfo m_info;
};

struct Selection {
  ComPtr<ITable> table;
  IdSet ids;
  std::vector<String> globalIds;
};

// Global ids become object ids; ids unknown or outside the filter go.
void Restrict(Selection& selection, QueryFilter filter = {});

}  // namespace kelvo
