#include "edit/append/append_engine.h"

#include <algorithm>

#include "base/process.h"
#include "edit/append/upsert.h"
#include "edit/rows/row_edits.h"
#include "host/jobs.h"
#include "module/edit_result.h"
#include "module/log.h"

namespace orvane {
namespace {

constexpr char kRepeatedKey[] = "An earlier row of the source has the same key.";
// Each report is a commit in the host's database.
constexpr int64_t kReportMilliseconds = 250;

// Writes the batches of one layer.
class LayerAppend {
 public:
  LayerAppend(const GraphicFeatureLayer& layer, const AppendOptions& options, EditSession& session)
      : m_layer(layer), m_options(options), m_session(session), m_matcher(layer, session.options) {}

  void Begin() {
    if (m_options.upsert) m_matcher.Init(m_options.upsertMatchingField);
    if (!m_options.truncateExisting) return;
    EditOutcome outcome;
    Delete(m_layer, {}, {.where = "1=1"}, m_session.options, outcome);
    m_session.Record(outcome, kRowsDeleted);
  }

  void Write(const DataObjects& batch) {
    m_batch = batch.objects;
    m_hasValues = m_hasValues || std::ranges::any_of(batch.objects, [&](auto& row) { return HasValues(row); });
    m_options.upsert ? Upsert(batch) : Apply(Add, batch, false);
    m_rowsBefore += std::ssize(batch.objects);
  }

  void End(const Appender& source, LeftOutRows& leftOut) const {
    const String name = m_layer.DataSourceTypeAndName();
    const bool hasRows = m_rowsBefore > 0;
    if (hasRows && !m_hasValues) {
      const String columns = source.ColumnNames();
      Fail(E_FAIL, Format("No column of the source matches a field of %s.", name) +
                       (columns.empty() ? "" : " It has: " + columns));
    }
    if (hasRows && m_storedCount == 0 && (m_failedCount > 0 || m_options.truncateExisting)) {
      Fail(E_FAIL, Trim(Format("No row could be appended to %s. %s", name, m_firstReason)));
    }
    if (m_failedCount > 0) {
      LogError("GraphicOrvane::PerformAppend", "%d rows could not be appended to %s. The first: %s", m_failedCount,
               name, m_firstReason);
    }
    if (leftOut.count == 0) leftOut.firstReason = m_failedCount > 0 ? m_firstReason : kRepeatedKey;
    leftOut.count += m_failedCount + m_repeatedCount;
  }

 private:
  // Every table has object ids, so those alone do not make it the source that was meant.
  bool HasValues(const DataObject& row) const {
    return row.geometry ||
           row.properties->Items().size() > (row.properties->Find(m_layer.fields.oidPropName) ? 1u : 0u);
  }

  void Upsert(const DataObjects& batch) {
    DataObjects updates{{}, batch.spatialReference}, inserts = updates;
    m_matcher.Divide(batch.objects, updates.objects, inserts.objects);
    m_repeatedCount += std::ssize(batch.objects) - std::ssize(updates.objects) - std::ssize(inserts.objects);
    if (!m_options.updateGeometry) {
      for (DataObject& row : updates.objects) row.geometry.Reset();
    }
    if (!m_options.skipUpdates) Apply(Update, updates, false);
    if (!m_options.skipInserts) Apply(Add, inserts, m_layer.HasGlobalIDField());
  }

  void Apply(decltype(&Add) operation, const DataObjects& rows, bool useGlobalIds) {
    EditOptions options = m_session.options;
    options.useGlobalIds = useGlobalIds;
    DataObjectsSource source(rows);
    EditOutcome outcome;
    const HRESULT applied = Guarded([&] { operation(m_layer, source, options, outcome); });
    CountResults(outcome.results, rows.objects);
    if (Failed(applied) && options.rollbackOnFailure && m_failedCount > 0) Fail(applied, m_firstReason);
    ThrowIfFailed(applied);
    m_session.Record(outcome, operation == Add ? kRowsCreated : kRowsChanged);
  }

  // The results are in the order of the rows.
  void CountResults(const EditResults& results, std::span<const DataObject> rows) {
    const int32_t undoneForAnother = ErrorOf(EditErrorKind::RolledBack).code;
    for (size_t i = 0; i < results.size(); ++i) {
      m_storedCount += results[i].succeeded;
      if (results[i].succeeded || results[i].code == undoneForAnother) continue;
      if (m_failedCount++ == 0) m_firstReason = Format("Row %d: %s", PositionOf(rows[i]), results[i].description);
    }
  }

  // In the source, from 1. An upsert has divided the batch, but its lists share the objects.
  int64_t PositionOf(const DataObject& row) const {
    const auto found =
        std::ranges::find(m_batch, row.properties.Get(), [](auto& read) { return read.properties.Get(); });
    return m_rowsBefore + (found - m_batch.begin()) + 1;
  }

  const GraphicFeatureLayer& m_layer;
  const AppendOptions& m_options;
  EditSession& m_session;
  UpsertMatcher m_matcher;
  // What is being written, and how many rows came before it.
  std::span<const DataObject> m_batch;
  int64_t m_rowsBefore = 0;
  bool m_hasValues = false;
  int64_t m_storedCount = 0, m_failedCount = 0, m_repeatedCount = 0;
  String m_firstReason;
};

// A file for other layers is a mistake, and must not empty its target as an empty source may.
void RefuseForeignSource(std::span<const AppenderPtr> appenders, const AppendOptions& options) {
  if (!options.truncateExisting && CountRowsRead(appenders) > 0) return;
  for (const AppenderPtr& appender : appenders) {
    if (appender->RowsRead() > 0 || !appender->HasPassedOverEdits()) continue;
    Fail(E_FAIL, Format("The source has edits, but no rows for %s.", appender->Target().DataSourceTypeAndName()));
  }
}

}  // namespace

LeftOutRows PerformAppend(std::span<const AppenderPtr> appenders, const AppendOptions& options, EditSession& session) {
  LeftOutRows leftOut;
  for (const AppenderPtr& appender : appenders) appender->Rewind();
  int64_t nextReport = 0;
  for (const AppenderPtr& appender : appenders) {
    LayerAppend target(appender->Target(), options, session);
    target.Begin();
    DataObjects batch;
    while (appender->GetNextBatch(&batch)) {
      target.Write(batch);
      if (MonotonicMilliseconds() < nextReport) continue;
      ReportJobProgress(-1, Format("%d records read.", CountRowsRead(appenders)));
      nextReport = MonotonicMilliseconds() + kReportMilliseconds;
    }
    target.End(*appender, leftOut);
  }
  RefuseForeignSource(appenders, options);
  return leftOut;
}

int64_t CountRowsRead(std::span<const AppenderPtr> appenders) {
  int64_t count = 0;
  for (const AppenderPtr& appender : appenders) count += appender->RowsRead();
  return count;
}

}  // namespace orvane
