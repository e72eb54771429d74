// Which rows a version has inserted, updated and deleted; on DEFAULT, between two moments.

#include <algorithm>

#include "geodatabase/cursor.h"
#include "geodatabase/history.h"
#include "json/writer.h"
#include "sibling/visible_rows.h"
#include "versionmanagement/handlers.h"
#include "versionmanagement/parameter_readers.h"

namespace orvane::versions {

struct DifferencesParameters : SessionParameters {
  enum class ResultType : int32_t { ObjectIds, Features };

  Moment moment = 0, fromMoment = 0;
  ResultType resultType = ResultType::ObjectIds;
  std::vector<int32_t> layers;  // empty: all
  bool async = false;
  ComPtr<ISpatialReference> outSR;
};

namespace {

using Parameters = DifferencesParameters;
using ResultType = Parameters::ResultType;

constexpr ParameterKey<Parameters> kKeys[] = {
    {c_sessionId, Plain<&Parameters::sessionId>, Need::Exact},
    {c_moment, PastMoment<&Parameters::moment>, Need::Exact},
    {c_fromMoment, GivenMoment<&Parameters::fromMoment>, Need::Exact},
    {c_resultType, Word<&Parameters::resultType, differencesResultTypes>, Need::Exact},
    {c_layers, Plain<&Parameters::layers>, Need::Exact},
    {c_async, Plain<&Parameters::async>, Need::Exact},
    {c_outSR, Plain<&Parameters::outSR>, Need::Exact},
};

constexpr std::pair<Change, const char*> kKinds[] = {
    {Change::Insert, c_inserts}, {Change::Update, c_updates}, {Change::Delete, c_deletes}};

// Both are fixed before the first row is read, so that edits which come meanwhile enter no part of the answer.
struct Span {
  Moment from = 0, to = 0;
};

HRESULT ChooseSpan(const VersionOperation& operation, const Parameters& parameters, Span* span) {
  if (parameters.fromMoment != 0 && !operation.info.isDefault) {
    return operation.Report(E_PARAMETER_VALUE, "Invalid fromMoment for branch. The fromMoment can be empty or 0 only.",
                            MessageFormat(Msg::FromMomentOnlyOnDefault));
  }
  if (parameters.fromMoment != 0 && parameters.fromMoment >= parameters.moment) {
    return operation.Report(E_PARAMETER_VALUE,
                            "Invalid moments. The 'fromMoment' cannot be greater than or equal to 'moment'.",
                            MessageFormat(Msg::FromMomentNotBeforeMoment));
  }
  RETURN_IF_FAILED(operation.Check(operation.workspace->GetMoment(&span->to), "Differences failure"));
  if (parameters.moment > 0) span->to = std::min(span->to, parameters.moment);
  span->from = std::min(parameters.fromMoment, span->to);
  return S_OK;
}

HRESULT GetModifiedClasses(const VersionOperation& operation, const Span& span, std::vector<String>* names) {
  ComPtr<IWorkspace> atEnd;
  RETURN_IF_FAILED(operation.workspace->At({.branch = operation.info.id, .moment = span.to}, atEnd.Out()));
  return query<IVersion>(atEnd)->GetModifiedClasses(span.from, names);
}

// Opens the lists of the answer when their first row comes: one without rows is left out.
class DifferenceWriter {
 public:
  explicit DifferenceWriter(ResultType type) : m_type(type) { m_writer.StartObject(); }

  HRESULT WriteLayer(int32_t layerId, ITable* table, const VisibleRows& visible, const Span& span) {
    const auto filter = MakeFilter(m_type == ResultType::Features ? visible.Filter() : visible.IdFilter());
    FeatureJSON features = visible.FeatureWriter(m_writer);
    m_hasLayer = false;
    for (const auto& [kind, key] : kKinds) {
      ComPtr<IDifferenceCursor> rows;
      RETURN_IF_FAILED(OpenDifferences(table, kind, span.from, span.to, filter, rows.Out()));
      RETURN_IF_FAILED(WriteRows(layerId, key, rows, features));
    }
    if (m_hasLayer) m_writer.EndObject();
    return S_OK;
  }

  HRESULT Answer(RestResponse& response) {
    if (m_hasList) m_writer.EndArray();
    m_writer.EndObject();
    return AnswerDocument(response, m_writer);
  }

 private:
  HRESULT WriteRows(int32_t layerId, const char* key, IDifferenceCursor* rows, FeatureJSON& features) {
    int64_t id = 0;
    ComPtr<IRow> row;
    HRESULT read = rows->Next(&id, row.Out(), nullptr);
    if (read != S_OK) return read;
    NeedLayer(layerId);
    m_writer.StartArray(key);
    for (; read == S_OK; read = rows->Next(&id, row.Out(), nullptr)) {
      if (m_type == ResultType::Features) {
        RETURN_IF_FAILED(features.Write({}, row));
      } else {
        m_writer.Write({}, id);
      }
    }
    m_writer.EndArray();
    return read;
  }

  void NeedLayer(int32_t layerId) {
    if (!std::exchange(m_hasList, true))
      m_writer.StartArray(m_type == ResultType::Features ? c_features : c_differences);
    if (std::exchange(m_hasLayer, true)) return;
    m_writer.StartObject();
    m_writer.Write(c_layerId, layerId);
  }

  ResultType m_type;
  JSONWriter m_writer;
  bool m_hasList = false, m_hasLayer = false;
};

HRESULT WriteLayers(const VersionOperation& operation, const Parameters& parameters, const Span& span,
                    DifferenceWriter& writer) {
  std::vector<String> modified;
  RETURN_IF_FAILED(operation.Check(GetModifiedClasses(operation, span, &modified), "Get modified classes failure"));
  const SiblingServer& server = operation.call.server;
  for (const auto& [layerId, published] : server.Tables().ByLayerId()) {
    const String& name = published->Name();
    if (!parameters.layers.empty() && std::ranges::count(parameters.layers, layerId) == 0) continue;
    if (std::ranges::none_of(modified, [&](const String& other) { return EqualNoCase(other, name); })) continue;
    ComPtr<ITable> table;
    VisibleRows visible;
    HRESULT opened = server.Tables().Open(layerId, operation.workspace, table.Out());
    if (Succeeded(opened)) opened = visible.Open(server.Map(), layerId, parameters.outSR);
    RETURN_IF_FAILED(operation.Check(opened, "Open dataset (%s) failure", name));
    RETURN_IF_FAILED(operation.Check(writer.WriteLayer(layerId, table, visible, span), "Differences failure"));
  }
  return S_OK;
}

}  // namespace

constinit const ParameterTable<DifferencesParameters> kDifferencesParameters = TableOf<kKeys>;

HRESULT HandleREST_DifferencesOperation(Call& call) {
  VersionOperation operation(call);
  Parameters parameters;
  RETURN_IF_FAILED(operation.Begin(kDifferencesParameters, &parameters));
  if (parameters.async) return operation.AnswerWithJob(true);

  Span span;
  RETURN_IF_FAILED(operation.Open());
  RETURN_IF_FAILED(operation.JoinAsReader());
  RETURN_IF_FAILED(ChooseSpan(operation, parameters, &span));
  DifferenceWriter writer(parameters.resultType);
  RETURN_IF_FAILED(WriteLayers(operation, parameters, span, writer));
  operation.EndInSession();
  return writer.Answer(call.response);
}

}  // namespace orvane::versions
