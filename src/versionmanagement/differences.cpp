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

  // In both, 0 means that no moment was given.
  Moment moment = 0, fromMoment = 0;
  ResultType resultType = ResultType::ObjectIds;
  std::vector<int32_t> layers;  // empty: all
  bool async = false;
  ComPtr<ISpatialReference> outSR;
};

namespace {

using ResultType = DifferencesParameters::ResultType;

constexpr ParameterKey<DifferencesParameters> kKeys[] = {
    {c_sessionId, Plain<&DifferencesParameters::sessionId>, Need::Exact},
    {c_moment, PastMoment<&DifferencesParameters::moment>, Need::Exact},
    {"fromMoment", GivenMoment<&DifferencesParameters::fromMoment>, Need::Exact},
    {c_resultType, Word<&DifferencesParameters::resultType, differencesResultTypes>, Need::Exact},
    {c_layers, Plain<&DifferencesParameters::layers>, Need::Exact},
    {c_async, Plain<&DifferencesParameters::async>, Need::Exact},
    {c_outSR, Plain<&DifferencesParameters::outSR>, Need::Exact},
    kOtherKey<DifferencesParameters>,
};

constexpr std::pair<Change, const char*> kKinds[] = {
    {Change::Insert, "inserts"}, {Change::Update, c_updates}, {Change::Delete, c_deletes}};

// Both are fixed before the first row is read, so that edits which come meanwhile enter no part of the answer.
struct Span {
  Moment from = 0, to = 0;
};

// Turns the requested moments into the span to compare, refusing a start on a version other than
// DEFAULT and a span that is empty or runs backwards. A start of 500 with an end of 500 is
// refused, one of 499 is not.
Span ChooseSpan(const VersionOperation& operation, const DifferencesParameters& parameters) {
  if (parameters.fromMoment != 0 && !operation.info.isDefault) {
    Fail(operation.Report(E_PARAMETER_VALUE, "Invalid fromMoment for branch. The fromMoment can be empty or 0 only.",
                          MessageFormat(Msg::FromMomentOnlyOnDefault)));
  }
  if (parameters.fromMoment != 0 && parameters.fromMoment >= parameters.moment) {
    Fail(operation.Report(E_PARAMETER_VALUE,
                          "Invalid moments. The 'fromMoment' cannot be greater than or equal to 'moment'.",
                          MessageFormat(Msg::FromMomentNotBeforeMoment)));
  }
  Span span;
  operation.Check([&] { span.to = operation.workspace->GetMoment(); }, "Differences failure");
  // The end never lies after the workspace's own moment. With that at 1000, a moment of 1200 gives
  // 1000, and a fromMoment of 1100 is drawn back to 1000 as well, so from never passes to. With
  // neither given the span is 0 to 1000.
  if (parameters.moment > 0) span.to = std::min(span.to, parameters.moment);
  span.from = std::min(parameters.fromMoment, span.to);
  return span;
}

// Asks the version as it stood at the end of the span, so a class that was first changed after
// that is not counted.
std::vector<String> GetModifiedClasses(const VersionOperation& operation, const Span& span) {
  const auto atEnd = query<IVersion>(operation.workspace->At({.branch = operation.info.id, .moment = span.to}));
  return atEnd->GetModifiedClasses(span.from);
}

// Opens the lists of the answer when their first row comes: one without rows is left out.
class DifferenceWriter {
 public:
  // The outer object is opened here and closed by Answer, so Answer must be called once, after the
  // last layer.
  explicit DifferenceWriter(ResultType type) : m_type(type) { m_writer.StartObject(); }

  void WriteLayer(int32_t layerId, ITable* table, const VisibleRows& visible, const Span& span) {
    // When only ids are wanted, the narrower IdFilter is enough.
    const QueryFilter filter = m_type == ResultType::Features ? visible.Filter() : visible.IdFilter();
    // A row that an edit took out of the layer has changed too.
    const Filtering filtering = visible.View().restriction.IsEmpty() ? Filtering::OfResult : Filtering::AsView;
    FeatureJSON features = visible.FeatureWriter(m_writer);
    // Each layer starts without an object; NeedLayer opens it with the first changed row of any
    // kind.
    m_hasLayer = false;
    for (const auto& [kind, key] : kKinds) {
      // What OpenDifferences returns is a temporary that lives to the end of this statement, and
      // so for as long as WriteRows reads from it.
      WriteRows(layerId, key, *OpenDifferences(table, kind, span.from, span.to, &filter, filtering), features);
    }
    if (m_hasLayer) m_writer.EndObject();
  }

  void Answer(RestResponse& response) {
    // If no layer had a row, the list was never opened and the answer is an empty object.
    if (m_hasList) m_writer.EndArray();
    m_writer.EndObject();
    AnswerDocument(response, m_writer);
  }

 private:
  void WriteRows(int32_t layerId, const char* key, IDifferenceCursor& rows, FeatureJSON& features) {
    // The first row is fetched before anything is written, since only a row justifies opening the
    // layer and the array.
    auto changed = rows.Next();
    if (!changed) return;
    NeedLayer(layerId);
    m_writer.StartArray(key);
    for (; changed; changed = rows.Next()) {
      if (m_type == ResultType::Features) {
        features.Write({}, changed->row);
      } else {
        // An empty key, because the elements of an array have no names.
        m_writer.Write({}, changed->row->Id());
      }
    }
    m_writer.EndArray();
  }

  void NeedLayer(int32_t layerId) {
    // exchange sets the flag and returns its old value, so each part is opened once. If layer 3
    // has inserts 5 and 6 and no other changes, the answer is {"differences": [{"layerId": 3,
    // "inserts": [5, 6]}]}, with the real key for layerId.
    if (!std::exchange(m_hasList, true))
      m_writer.StartArray(m_type == ResultType::Features ? c_features : "differences");
    if (std::exchange(m_hasLayer, true)) return;
    m_writer.StartObject();
    m_writer.Write(c_layerId, layerId);
  }

  ResultType m_type;
  JSONWriter m_writer;
  bool m_hasList = false, m_hasLayer = false;
};

void WriteLayers(const VersionOperation& operation, const DifferencesParameters& parameters, const Span& span,
                 DifferenceWriter& writer) {
  // Asked once for all layers, so that tables without changes in the span need not be opened.
  const std::vector<String> modified =
      operation.Check([&] { return GetModifiedClasses(operation, span); }, "Get modified classes failure");
  const SiblingServer& server = operation.call.server;
  // Goes by layer and not by class: a class under two layers is read for each, through that
  // layer's own filter.
  for (const auto& [layerId, published] : server.Tables().ByLayerId()) {
    const String& name = published->Name();
    if (!parameters.layers.empty() && std::ranges::count(parameters.layers, layerId) == 0) continue;
    // Class names are compared without regard to case, as the two lists come from different
    // sources.
    if (std::ranges::none_of(modified, [&](const String& other) { return EqualNoCase(other, name); })) continue;
    const ComPtr<ITable> table = operation.Check([&] { return server.Tables().Open(layerId, operation.workspace); },
                                                 "Open dataset (%s) failure", name);
    const VisibleRows visible = operation.Check([&] { return VisibleRows(server.Map(), layerId, parameters.outSR); },
                                                "Open dataset (%s) failure", name);
    operation.Check([&] { writer.WriteLayer(layerId, table, visible, span); }, "Differences failure");
  }
}

}  // namespace

constinit const ParameterTable<DifferencesParameters> kDifferencesParameters = TableOf<kKeys>;

void HandleREST_DifferencesOperation(Call& call) {
  VersionOperation operation(call);
  const DifferencesParameters parameters = operation.Begin(kDifferencesParameters);
  // Leaves before the version is opened; the work is then answered with a job.
  if (parameters.async) return operation.AnswerWithJob(true);

  operation.Open();
  // The session is joined before the span is chosen, so the end of the span is read from the
  // workspace within the session.
  operation.JoinAsReader();
  const Span span = ChooseSpan(operation, parameters);
  DifferenceWriter writer(parameters.resultType);
  WriteLayers(operation, parameters, span, writer);
  // Comes before the answer is sent, so a failure up to here can still be reported in place of the
  // document.
  operation.EndInSession();
  writer.Answer(call.response);
}

}  // namespace orvane::versions
