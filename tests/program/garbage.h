#pragma once

#include <functional>
#include <map>

#include "support/running_program.h"

// Feeding the program garbage: a sound request is sent again and again, each time with one parameter spoilt.
namespace kelvo::test {

struct Request {
  Request With(const String& key, const String& value) const;

  // Below the server.
  String address;
  Parameters form;
};

String Repeated(std::string_view text, int count);

// What no parameter expects: SQL, paths, deep nesting, huge numbers, broken UTF-8.
const std::vector<String>& HostileValues();

// The JSON text with one value at a time, at any depth, left out or replaced by one of another kind. Empty for a text
// that is no object or array.
std::vector<String> SpoiltDocuments(const String& json);

// One server of a running service. Every answer must be a result or an error document, a refusal must leave every table
// of the file as it was, and the program must live. A job is awaited and judged like an answer.
//
//   GarbageFeeder feeder(program, "town", "ValidationServer", data.Path());
//   feeder.Feed({"/evaluate", {{"evaluationType", R"(["topology"])"}}});
//   EXPECT_THAT(feeder.OperationsNotFed(), IsEmpty());
class GarbageFeeder {
 public:
  GarbageFeeder(const RunningProgram& program, std::string_view service, String type, String file);

  // The request must succeed. Then each of its parameters, and each that its route lists, takes all hostile values, and
  // each JSON parameter is spoilt value by value.
  void Feed(const Request& sound);
  // For an operation that uses up what it works on: `sound` makes that anew, and is called again whenever a request
  // has succeeded and changed the file.
  void Feed(const std::function<Request()>& sound);
  // The request must succeed. Then this one parameter takes these values.
  void FeedOnly(const String& key, const std::vector<String>& values, const Request& sound);

  // Those of the server's routes, as "path/operation".
  std::vector<String> OperationsNotFed() const;

  // Tables that a refusal may change. Joining a session renews its lock.
  std::vector<String> unwatched = {"kelvo_session"};
  // Further parameters to spoil, and further values to spoil them with.
  std::vector<String> moreKeys = {"f"}, moreValues;
  // Parameters to leave alone: what all operations read alike need not be spoilt for each.
  std::vector<String> sparedKeys;
  // For what else must hold of every answer.
  std::function<void(const HttpResult& answer)> judge;

 private:
  // By table, a digest of its rows.
  using Contents = std::map<String, size_t>;

  using ValuesOf = std::function<std::vector<String>(const Request&, const String& key)>;

  void Spoil(const std::function<Request()>& sound, const std::vector<String>& keys, const ValuesOf& valuesOf);
  Contents ReadContents() const;
  std::vector<String> KeysOf(const Request& request);
  // Whether it succeeded.
  bool Send(const Request& request);

  const RunningProgram& m_program;
  HttpClient m_client;
  String m_type, m_file;
  std::vector<String> m_fed;
};

}  // namespace kelvo::test
