#include "query/query_cache.h"

#include <array>
#include <atomic>
#include <mutex>

#include "host/environment.h"
#include "layer/versioning.h"
#include "map/row_access.h"
#include "module/log.h"
#include "request/answers.h"
#include "service/graphic_orvane.h"
#include "service/response_caching.h"

namespace orvane {
namespace {

constexpr char kServiceType[] = "Orvane";
// Storing copies the answer in memory, and all other answers go unstored meanwhile.
constexpr size_t kLargestStoredAnswer = 32 << 20;

// Storing costs more than a small query, and most windows of a map are asked for only once. Requests that share a slot
// make each other wait for another time.
bool WasMissedBefore(const CacheKey& key) {
  static std::array<std::atomic<size_t>, 1 << 16> missed;
  const size_t digest = std::hash<String>()(key.service + key.request) + key.layer;
  return missed[digest % missed.size()].exchange(digest, std::memory_order_relaxed) == digest;
}

}  // namespace

bool QueryCache::TryAnswer() {
  ReadLastEdit();
  if (m_edited == 0) return false;
  if (IsClientCurrent()) {
    m_call.response.properties = m_properties;
    return true;
  }
  ResponseCache::AddLastModified(ChangedAt(), m_properties);

  const GraphicOrvane& service = m_call.server;
  if (!IsResponseCachingEnabledForLayer(service, m_layer.id) || !MayBeShared()) return false;
  const String structure = m_layer.source.workspace->GetStructureMark();
  if (structure.empty()) return false;
  // Answers may hold the address at which the client has come.
  const String request = ResponseCache::MakeRequestKey(m_parameters.input, m_call.request.format);
  CacheKey key = {ResponseCacheServiceKey(service), kServiceType, m_layer.id,
                  Join(std::array{request, structure, RequestContextUrl()}, " ")};
  std::optional<CachedAnswer> cached;
  Stopwatch watch;
  const int32_t timing = watch.Start();
  Ignore(GuardedOut(&cached, [&] { return ResponseCache::Get(key, m_edited); }));
  if (cached) {
    LogTrace(m_method, "QueryResponseCaching - Time elapsed to get cache : %f Seconds.", watch.Stop(timing));
    Send(std::move(*cached));
    return true;
  }
  LogCacheFailure("No current answer is stored");
  if (m_parameters.cacheHint || m_parameters.returnCountOnly || WasMissedBefore(key)) m_missedKey = std::move(key);
  return false;
}

void QueryCache::Answer(QueryAnswer answer) {
  String tag = ComputeResponseETag(answer.bytes);
  CachedAnswer tagged = {std::move(answer.bytes), std::move(answer.contentType), std::move(tag)};
  if (m_missedKey && tagged.bytes.size() <= kLargestStoredAnswer) Store(tagged);
  Send(std::move(tagged));
}

void QueryCache::ReadLastEdit() {
  const GraphicOrvane& service = m_call.server;
  if (!service.settings.enableQueryResponseCaching && !service.settings.includeLastModifiedHeader) return;
  const Date lastEdit = GetLastEditDate(m_layer);
  if (lastEdit > 0) m_edited = ToMoment(lastEdit);
}

// A restart may have brought another map, and so other answers from the same rows.
Moment QueryCache::ChangedAt() const { return std::max(m_edited, m_call.server.data.connectedAt); }

// The time of the last edit says nothing about an answer that changes with the clock, the user or a version.
bool QueryCache::IsClientCurrent() {
  const auto since = Member<String>(m_call.request.properties, kRestIfModifiedSince);
  return since && MayBeShared() && ResponseCache::IsNotModified(RequestETag(m_call), *since, ChangedAt(), m_properties);
}

bool QueryCache::MayBeShared() const {
  return ResponseCache::IsCacheable(m_parameters.input, m_layer.source.definitionExpression,
                                    m_layer.tracking.editorTrackingInfo.enabled,
                                    DependsOnCaller(m_layer.source.mapLayer));
}

void QueryCache::Store(const CachedAnswer& answer) const {
  // The cache takes one writer at a time. A worker that would have to wait leaves its answer to a later request.
  static std::mutex storing;
  const std::unique_lock turn(storing, std::try_to_lock);
  if (!turn) return;
  Stopwatch watch;
  const int32_t timing = watch.Start();
  if (Succeeded(Guarded([&] { ResponseCache::Put(*m_missedKey, m_edited, answer); }))) {
    return LogTrace(m_method, "QueryResponseCaching - Time elapsed to update cache : %f Seconds.", watch.Stop(timing));
  }
  LogCacheFailure("The answer was not stored");
}

// Takes the failure's words, which must not turn up in a later error answer.
void QueryCache::LogCacheFailure(std::string_view otherwise) const {
  const std::optional<ErrorInfo> cause = TakeErrorInfo();
  if (!WillLog(kLogEverything)) return;
  LogTrace(m_method, "QueryResponseCaching - %s.", cause ? ErrorInfoText(*cause) : String(otherwise));
}

void QueryCache::Send(CachedAnswer answer) {
  RestResponse& response = m_call.response;
  response.properties = m_properties;
  AnswerBytes(response, std::move(answer.bytes), answer.contentType);
  ApplyETag(RequestETag(m_call), answer.tag, response);
}

}  // namespace orvane
