/*
 * Sorts the rows of a server's route table once and works from that order afterwards. Add files
 * each row as an entry, and Dispatch hands the first entry that fits to m_run, or answers 404.
 * Schema lists the entries in the same order, so a reader that takes the first fit picks the same
 * route.
 */
#include "host/routes.h"

#include <algorithm>

#include "base/enum_values.h"
#include "host/route_path.h"
#include "json/writer.h"

namespace kelvo {
namespace {

// In the order of Callers.
constexpr const char* kCallerNames[] = {"everybody", "readers", "holders", "editors"};
// Schema indexes the names by the value of Callers, so a new value without a name must not
// compile.
static_assert(std::size(kCallerNames) == ValueCount<Callers>());

std::map<String, String> IdsOf(std::span<const std::string_view> pattern, std::span<const std::string_view> elements) {
  std::map<String, String> ids;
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

void BodyToBytes(RestResponse& response) {
  if (const auto object = query<IJSONObject>(response.body.Object()))
    response.body = Variant::FromBytes(object->ToText());
}

}  // namespace

void RequireFormat(RestCall& call, std::initializer_list<std::string_view> formats) {
  for (const std::string_view format : formats) {
    if (EqualNoCase(call.request.format, format)) return;
  }
  const String offered = Join(std::vector<String>(formats.begin(), formats.end()), ", ");
  Fail(AnswerError(call.response, RestErrorKind::InvalidArgs, {},
                   {.details = {Format("The parameter f must be one of: %s.", offered)}}));
}

String RouteParameters::Names() const {
  if (!m_table) return m_names;
  std::vector<String> names;
  for (const ParameterName& row : *m_table) {
    if (row.name != kAnyName) names.emplace_back(row.name);
  }
  return Join(names, ",");
}

String RouteParameters::LenientNames() const {
  std::vector<String> names;
  for (const ParameterName& row : m_table ? *m_table : std::span<const ParameterName>()) {
    if (row.need == Need::Lenient) names.emplace_back(row.name);
  }
  return Join(names, ",");
}

void RestDispatcher::Add(const RestRoute& route) {
  Entry entry{route, m_entries.size(), SplitRoutePath(route.path)};
  // The first entry that fits counts, and a name comes before an id.
  const auto idsOf = [](const Entry& other) { return std::ranges::count(other.elements, kAnyId); };
  // Behind all rows with as many ids, so equals keep the order of the table.
  const auto place = std::ranges::upper_bound(m_entries, idsOf(entry), {}, idsOf);
  m_entries.insert(place, std::move(entry));
}

HRESULT RestDispatcher::Dispatch(const RestRequest& request, RestResponse* response) const noexcept {
  if (!response) return E_POINTER;
  return Guarded([&] {
    const auto elements = SplitRoutePath(request.resource);
    for (const Entry& entry : m_entries) {
      if (!FitsRoute(entry.elements, elements) || !EqualNoCase(entry.route.operation, request.operation)) continue;
      const HRESULT result =
          Guarded([&] { m_run(entry.row, {request, entry.route, IdsOf(entry.elements, elements), *response}); });
      // The inner guard has turned a refusal into a result, so the body of a refusal is converted
      // too.
      BodyToBytes(*response);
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
    const RestRoute& route = entry.route;
    writer.StartObject();
    writer.Write("path", route.path);
    writer.Write("operation", route.operation);
    writer.Write("callers", kCallerNames[static_cast<size_t>(route.rule.callers)]);
    writer.Write("word", route.rule.word);
    writer.Write("parameters", route.parameters.Names());
    writer.Write("lenient", route.parameters.LenientNames());
    writer.Write("formats", route.formats);
    writer.EndObject();
  }
  writer.EndArray();
  writer.EndObject();
  return writer.TakeText();
}

// The view points into call.ids and lives no longer than the call.
std::string_view ResourceId(const RestCall& call, const char* collection) {
  const auto found = call.ids.find(collection);
  return found == call.ids.end() ? std::string_view() : found->second;
}

}  // namespace kelvo
