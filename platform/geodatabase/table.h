#pragma once

#include <string_view>
#include <vector>

#include "geodatabase/cursor.h"
#include "geodatabase/dataset.h"
#include "geodatabase/filter.h"
#include "geodatabase/table_info.h"

// The rows of a class: searching, counting, analysing and writing them.
namespace kelvo {

struct IAttachments;

// One column of an analysis. Kinds: value, count, sum, min, max, avg, stddev, var, percentile (of `value`, 0 to 1),
// extent (a polygon), and over partitions also rowNumber, rank, denseRank. With partitionBy or orderBy a measure is
// computed for each row over its partition; only a percentile without partition takes orderBy as its direction.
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
struct ITable : Extends<IDataset> {
  static constexpr Guid kIids[] = {
      "FCB01CB5-9F0B-11D0-BEC7-00805F7C4268"_guid, "767E0D9A-04C2-4928-894D-06C438531E26"_guid,
      "C09BDE0F-52E7-4AFE-8AE2-09E533CCAC14"_guid, "C83795F1-678B-4747-A981-22BF6BE3A17C"_guid};

  // Hold it while reading: IWorkspace::Refresh brings a new one.
  virtual TableInfoPtr Info() noexcept = 0;

  // Sees the unit of work's own edits. A recycling cursor is the fast one and ends with E_ABORT when a unit of work
  // starts; the rows of any other may be stored and deleted while it runs.
  virtual ComPtr<ICursor> Search(const QueryFilter& filter = {}, bool recycling = true) = 0;
  // Over the rows that match now; those that vanish meanwhile are passed over.
  virtual ComPtr<ICursor> OpenForUpdate(const QueryFilter& filter = {}) = 0;
  virtual ComPtr<IInsertCursor> OpenInsert(bool buffered) = 0;
  // Exact; a page is ignored.
  virtual int64_t Count(const QueryFilter& filter = {}) = 0;
  virtual ComPtr<ICursor> Analyse(const Analysis& what, const QueryFilter& filter = {}) = 0;
  // All or none. A filter without any criterion is E_INVALIDARG, a page is ignored.
  virtual void DeleteRows(const QueryFilter& filter) = 0;

  // E_NO_SUCH_ROW.
  virtual ComPtr<IRow> GetRow(int64_t id) = 0;
  // Those that exist, ascending.
  virtual ComPtr<ICursor> GetRows(const IdSet& ids) = 0;
  // Not yet stored, with the default subtype's values.
  virtual ComPtr<IRow> CreateRow() = 0;

  // At once, without counting or reading shapes; -1 and empty when unknown.
  virtual int64_t EstimateCount() = 0;
  virtual Envelope EstimateExtent() = 0;
  // 0.0 for never; moves with deletes too.
  virtual Date GetLastEdit() = 0;

  // Ids that nobody else ever gets, also not after they were returned.
  virtual IdRange ReserveIds(std::string_view session, int32_t wanted) = 0;
  virtual void ReturnIds(std::string_view session, int64_t first) = 0;

  // Null when the class has none.
  virtual ComPtr<IAttachments> GetAttachments() = 0;
  // With its attachments, relationship classes, rules and history.
  virtual void Delete() = 0;

  // For edits in every state of the store. The table holds the sink; the sink must not hold the table.
  virtual void Advise(ITableEvents* sink) = 0;
  virtual void Unadvise(ITableEvents* sink) noexcept = 0;
};

// Answered exactly by classes with a shape.
struct IFeatureClass : Extends<ITable> {
  static constexpr Guid kIids[] = {"D4803EE6-79F4-11D0-97FC-0080C7F79481"_guid};

  // Any for a class that takes any.
  virtual GeometryType ShapeType() noexcept = 0;
};

struct Selection {
  ComPtr<ITable> table;
  IdSet ids;
  std::vector<String> globalIds;
};

// Global ids become object ids; ids unknown or outside the filter go.
void Restrict(Selection& selection, QueryFilter filter = {});

}  // namespace kelvo
