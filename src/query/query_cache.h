#pragma once

#include <optional>

#include "host/stores.h"
#include "map/query_parameters.h"
#include "query/query_answers.h"
#include "service/service_call.h"

namespace orvane {

// What spares a layer's query its work: the client's own copy, and the host's cache of answers. Both hang on the
// layer's last edit. A cache that fails never fails the request. One object serves one request.
class QueryCache {
 public:
  // `method` names the handler in the log.
  QueryCache(ServiceCall& call, std::string_view method, const GraphicFeatureLayer& layer,
             const QueryParameters& parameters)
      : m_call(call), m_method(method), m_layer(layer), m_parameters(parameters) {}

  // Before the query, which may change the parameters. False: the query must run.
  bool TryAnswer();
  // Answers with the query's result and its tag, and keeps it when TryAnswer has looked for it in vain: at once for a
  // count or with "cacheHint", else when the request comes a second time.
  void Answer(QueryAnswer answer);

 private:
  void ReadLastEdit();
  Moment ChangedAt() const;
  bool IsClientCurrent();
  bool MayBeShared() const;
  void LogCacheFailure(std::string_view otherwise) const;
  void Store(const CachedAnswer& answer) const;
  void Send(CachedAnswer answer);

  ServiceCall& m_call;
  const std::string_view m_method;
  const GraphicFeatureLayer& m_layer;
  const QueryParameters& m_parameters;
  // The last one that the rows of this request have in them. 0 where nothing is known of edits, or the settings want no
  // use made of it.
  Moment m_edited = 0;
  // What the answer tells of its age, as it was before the rows were read.
  ComPtr<IJSONObject> m_properties = MakeJSONObject();
  std::optional<CacheKey> m_missedKey;
};

}  // namespace orvane
