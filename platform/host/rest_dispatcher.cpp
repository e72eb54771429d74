/*
 * Finds the route for a request's resource and operation and calls its handler. The constructor
 * splits and sorts the routes once, Dispatch takes the first that fits, and Schema lists them in
 * the same order. Bodies that are JSON objects become bytes here; other kinds are left as they
 * are.
 */
#include <algorithm>

#include "host/rest.h"
#include "host/route_path.h"
#include "json/writer.h"

namespace kelvo {
namespace {

std::map<String, String> IdsOf(std::span<const std::string_view> pattern, std::span<const std::string_view> elements) {
  std::map<String, String> ids;
  // An id is named after the element before it: a pattern of "layers" and an id turns "layers/7"
  // into ids["layers"] = "7". An id in first place would have no name, so the loop starts at 1.
  // The elements must have fitted the pattern before.
  for (size_t i = 1; i < pattern.size(); ++i) {
    if (pattern[i] == kAnyId) ids[String(pattern[i - 1])] = elements[i];
  }
  return ids;
}

HRESULT AnswerNotFound(const RestRequest& request, RestResponse& response) {
  const char* separator = request.resource.empty() || request.operation.empty() ? "" : "/";
  return AnswerError(response, 404,
                     Format("Resource or operation not found: %s%s%s", request.resource, separator, request.operation));
}

HRESULT BodyToBytes(RestResponse& response) {
  const auto object = query<IJSONObject>(response.body.Object());
  if (!object) return S_OK;
  String text;
  RETURN_IF_FAILED(object->ToText(&text));
  response.body = Variant::FromBytes(std::move(text));
  return S_OK;
}

}  // namespace

RestDispatcher::RestDispatcher(std::span<const RestRoute> routes) {
  // The entries point to the routes, which must therefore outlive the dispatcher.
  for (const RestRoute& route : routes) m_entries.push_back({&route, SplitRoutePath(route.path)});
  // The first entry that fits counts, and a name comes before an id.
  std::stable_sort(m_entries.begin(), m_entries.end(), [](const Entry& a, const Entry& b) {
    return std::count(a.elements.begin(), a.elements.end(), kAnyId) <
           std::count(b.elements.begin(), b.elements.end(), kAnyId);
  });
}

HRESULT RestDispatcher::Dispatch(void* service, const RestRequest& request, RestResponse* response) const noexcept {
  if (!response) return E_POINTER;
  return Guarded([&] {
    const auto elements = SplitRoutePath(request.resource);
    for (const Entry& entry : m_entries) {
      if (!FitsRoute(entry.elements, elements) || !EqualNoCase(entry.route->operation, request.operation)) continue;
      RestCall call{service, request, *entry.route, IdsOf(entry.elements, elements), *response};
      // The first fitting route decides, even if its handler fails. The body is converted in that
      // case too, before the handler's result is returned.
      const HRESULT result = entry.route->handler(call);
      RETURN_IF_FAILED(BodyToBytes(*response));
      return result;
    }
    return AnswerNotFound(request, *response);
  });
}

String RestDispatcher::Schema() const {
  JSONWriter writer;
  writer.StartObject();
  writer.StartArray("routes");
  for (const Entry& entry : m_entries) {
    const RestRoute& route = *entry.route;
    writer.StartObject();
    writer.Write("path", route.path);
    writer.Write("operation", route.operation);
    writer.Write("parameters", route.parameters);
    writer.Write("formats", route.formats);
    writer.Write("word", route.word);
    writer.EndObject();
  }
  writer.EndArray();
  writer.EndObject();
  return writer.TakeText();
}

}  // namespace kelvo
