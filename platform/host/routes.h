#pragma once

#include <functional>
#include <initializer_list>
#include <map>
#include <span>
#include <string_view>
#include <vector>

#include "host/rest.h"
#include "json/parameters.h"

// A server is a table of routes and their handlers. Each row says who may call it; the dispatcher has the server's gate
// judge that before the handler runs.
//
//   constexpr Route<Mine> kRoutes[] = {
//       {"", "", DescribeRoot, kEverybody},
//       {"layers/*/features/*", "addAttachment", AddAttachment, Editors("addAttachment"), "attachment", "json"},
//   };
namespace kelvo {

enum class Callers {
  // Whoever may reach the service.
  Everybody,
  // Whoever may reach the service, where its capabilities allow the word.
  Readers,
  // The same, for calls that change no data but what the server keeps for its clients. As with edits, foreign pages
  // and HEAD are kept out.
  Holders,
  // Readers who also have the privilege to change data.
  Editors,
};

// Who may call a route. There is no default, so a row without a rule does not compile.
struct CallRule {
  constexpr CallRule(Callers callers, const char* word) : callers(callers), word(word) {}

  Callers callers;
  // What the gate judges by. It is not asked where this is empty.
  const char* word;
};

inline constexpr CallRule kEverybody(Callers::Everybody, "");
constexpr CallRule Describers(const char* word) { return {Callers::Everybody, word}; }
constexpr CallRule Readers(const char* word) { return {Callers::Readers, word}; }
constexpr CallRule Holders(const char* word) { return {Callers::Holders, word}; }
constexpr CallRule Editors(const char* word) { return {Callers::Editors, word}; }

// What an operation reads: its table of keys, or a text of them between commas.
class RouteParameters {
 public:
  constexpr RouteParameters(const char* names = "") : m_names(names) {}
  template <class Parameters>
  constexpr RouteParameters(const ParameterTable<Parameters>& table) : m_table(&table.names) {}

  // In the order of the table, between commas.
  String Names() const;
  // Those that are passed over when they cannot be read.
  String LenientNames() const;

 private:
  const char* m_names = "";
  const std::span<const ParameterName>* m_table = nullptr;
};

// A row of the table without its handler. In the path `*` is the id of an item of the collection before it; the
// operation "" is the resource itself. Parameters and formats only describe: they refuse nothing.
struct RestRoute {
  const char* path;
  const char* operation;
  CallRule rule;
  RouteParameters parameters;
  const char* formats;
};

// A request that has found its route: all that code for any server needs.
struct RestCall {
  const RestRequest& request;
  const RestRoute& route;
  std::map<String, String> ids;  // ids["layers"] is "3" for layers/3; keys are spelled as in the table.
  RestResponse& response;
};

// Refuses a request for any other format. The case does not matter.
void RequireFormat(RestCall& call, std::initializer_list<std::string_view> formats = {"json"});

template <class Server>
struct ServerCall : RestCall {
  Server& server;
};

// Throws a refusal. Also the type of a gate, which refuses a caller whom `call.route.rule` keeps out.
template <class Server>
using RouteHandler = void (*)(ServerCall<Server>& call);

template <class Server>
struct Route {
  const char* path;
  const char* operation;
  RouteHandler<Server> handler;
  CallRule rule;
  RouteParameters parameters = "";
  const char* formats = "";
};

// Names match without regard to case, and a name comes before an id. "jobs/" is an item with an empty id.
class RestDispatcher {
 public:
  // Server and routes must outlive it. The server may still be under construction.
  template <class Server>
  RestDispatcher(Server& server, std::type_identity_t<std::span<const Route<Server>>> routes,
                 std::type_identity_t<RouteHandler<Server>> gate) {
    for (const Route<Server>& row : routes) Add({row.path, row.operation, row.rule, row.parameters, row.formats});
    m_run = [&server, routes, gate](size_t row, RestCall&& found) {
      ServerCall<Server> call{std::move(found), server};
      if (*call.route.rule.word) gate(call);
      routes[row].handler(call);
    };
  }

  // The handler's refusal; without a route E_ANSWERED with status 404.
  HRESULT Dispatch(const RestRequest& request, RestResponse* response) const noexcept;
  // {"routes": [{"path", "operation", "callers", "word", "parameters", "lenient",
  // "formats"}]}
  String Schema() const;

 private:
  struct Entry {
    RestRoute route;
    size_t row;
    std::vector<std::string_view> elements;
  };

  void Add(const RestRoute& route);

  std::vector<Entry> m_entries;
  std::function<void(size_t row, RestCall&& call)> m_run;
};

// The id that the request's path has behind that collection: "17" of "features" for layers/3/features/17. Empty
// when the path has no such collection.
std::string_view ResourceId(const RestCall& call, const char* collection);

}  // namespace kelvo
