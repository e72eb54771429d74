#include "edit/append/append_engine.h"

#include "base/process.h"
#include "edit/append/upsert.h"
#include "host/jobs.h"
#include "layer/edits/failed_edits.h"
#include "layer/edits/row_edits.h"
#include "module/log.h"

namespace orvane {
namespace {

constexpr char kMethod[] = "GraphicOrvane::PerformAppend";
// Each report is a commit in the host's database.
constexpr int64_t kReportMilliseconds = 250;

// Writes the batches of one layer.
class LayerAppend {
 public:
  LayerAppend(const GraphicFeatureLayer& layer, const AppendOptions& options, EditSession& session)
      : m_layer(layer), m_options(options), m_session(session), m_matcher(layer, session.options) {}

  HRESULT Begin(ITimeReference* ofSource) {
    if (m_options.upsert) RETURN_IF_FAILED(m_matcher.Init(m_options.upsertMatchingField, ofSource));
    EditOutcome outcome;
    return m_options.truncateExisting ? Delete(m_layer, {}, {.where = "1=1"}, m_session.options, &outcome) : S_OK;
  }

  HRESULT Write(const DataObjects& batch) { return m_options.upsert ? Upsert(batch) : Apply(Add, batch, false); }

  void LogFailedRows() const {
    if (m_failedCount == 0) return;
    LogError(kMethod, "%d rows could not be appended to %s. The first: %s", m_failedCount,
             m_layer.DataSourceTypeAndName(), m_firstReason);
  }

 private:
  HRESULT Upsert(const DataObjects& batch) {
    DataObjects updates{{}, batch.spatialReference, batch.timeReference}, inserts = updates;
    RETURN_IF_FAILED(m_matcher.Divide(batch.objects, &updates.objects, &inserts.objects));
    if (!m_options.updateGeometry) {
      for (DataObject& row : updates.objects) row.geometry.Reset();
    }
    if (!m_options.skipUpdates) RETURN_IF_FAILED(Apply(Update, updates, false));
    return m_options.skipInserts ? S_OK : Apply(Add, inserts, m_layer.HasGlobalIDField());
  }

  HRESULT Apply(decltype(&Add) operation, const DataObjects& rows, bool useGlobalIds) {
    EditOptions options = m_session.options;
    options.useGlobalIds = useGlobalIds;
    DataObjectsSource source(rows);
    EditOutcome outcome;
    const HRESULT applied = operation(m_layer, source, options, &outcome);
    CountFailures(outcome.results);
    if (Failed(applied))
      return options.rollbackOnFailure && m_failedCount > 0 ? Refuse(applied, m_firstReason) : applied;
    m_session.Record(outcome, operation == Add ? kRowsCreated : kRowsChanged);
    return S_OK;
  }

  void CountFailures(const EditResults& results) {
    const int32_t undoneForAnother = ErrorOf(EditErrorKind::RolledBack).code;
    for (const EditResult& result : results) {
      if (result.succeeded || result.code == undoneForAnother) continue;
      if (m_failedCount++ == 0) m_firstReason = result.description;
    }
  }

  const GraphicFeatureLayer& m_layer;
  const AppendOptions& m_options;
  EditSession& m_session;
  UpsertMatcher m_matcher;
  int64_t m_failedCount = 0;
  String m_firstReason;
};

}  // namespace

HRESULT PerformAppend(std::span<const AppenderPtr> appenders, const AppendOptions& options, EditSession& session) {
  for (const AppenderPtr& appender : appenders) RETURN_IF_FAILED(appender->Rewind());
  int64_t nextReport = 0;
  for (const AppenderPtr& appender : appenders) {
    LayerAppend target(appender->Target(), options, session);
    RETURN_IF_FAILED(target.Begin(appender->TimeReference()));
    DataObjects batch;
    HRESULT read = S_OK;
    while ((read = appender->GetNextBatch(&batch)) == S_OK) {
      RETURN_IF_FAILED(target.Write(batch));
      if (MonotonicMilliseconds() < nextReport) continue;
      ReportJobProgress(-1, Format("%d records read.", CountRowsRead(appenders)));
      nextReport = MonotonicMilliseconds() + kReportMilliseconds;
    }
    RETURN_IF_FAILED(read);
    target.LogFailedRows();
  }
  return S_OK;
}

int64_t CountRowsRead(std::span<const AppenderPtr> appenders) {
  int64_t count = 0;
  for (const AppenderPtr& appender : appenders) count += appender->RowsRead();
  return count;
}

}  // namespace orvane
