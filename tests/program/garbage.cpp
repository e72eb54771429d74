#include "program/garbage.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <set>

#include "base/sqlite.h"
#include "json/in_place.h"
#include "json/writer.h"
#include "routes/all_routes.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

// The empty one leaves the value out.
constexpr const char* kFalseValues[] = {"", "null", "-1", "1e308", R"("x' OR '1'='1")", "[]", "{}"};

// Writes a document in which the value of one number, counted in the order of writing, is replaced.
struct Spoiler {
  int left;
  std::string_view replacement;

  String Text(const Variant& value) {
    if (left-- == 0) return String(replacement);
    std::vector<String> items;
    if (const auto object = query<IJSONObject>(value.Object())) {
      for (auto& [key, node] : object->Members()) {
        if (const String text = Text(node.Value()); !text.empty()) items.push_back(Plain(key) + ":" + text);
      }
      return "{" + Join(items, ",") + "}";
    }
    const auto array = query<IJSONArray>(value.Object());
    if (!array) return Plain(value);
    for (int32_t i = 0; i < array->Count(); ++i) {
      if (const String text = Text(array->GetVariant(i)); !text.empty()) items.push_back(text);
    }
    return "[" + Join(items, ",") + "]";
  }

  static String Plain(const Variant& value) {
    JSONWriter writer;
    writer.Write({}, value);
    return writer.TakeText();
  }
};

const std::vector<RouteOfServer>& Routes() {
  static const std::vector<RouteOfServer> routes = AllRoutes();
  return routes;
}

String NameOf(const RouteOfServer& route) { return route.Address("*").substr(1); }

bool Matches(const RouteOfServer& route, const String& address) {
  return std::ranges::equal(Split(NameOf(route), "/"), Split(address, "/"),
                            [](const String& wanted, const String& step) { return wanted == "*" || wanted == step; });
}

std::vector<String> ValuesFor(const Request& request, const String& key, const std::vector<String>& more) {
  std::vector<String> values = HostileValues();
  values.insert(values.end(), more.begin(), more.end());
  for (const auto& [name, value] : request.form) {
    if (name == key) std::ranges::move(SpoiltDocuments(value), std::back_inserter(values));
  }
  return values;
}

// Tells cheaply that nobody has written, which is the rule.
class WriteWatch {
 public:
  explicit WriteWatch(const String& file) {
    m_connection.Open(file, SqliteOpen::readOnly);
    WasWritten();
  }

  bool WasWritten() {
    const int64_t before = m_version;
    m_version = QueryNumber(m_connection, "PRAGMA data_version");
    return m_version != before;
  }

 private:
  SqliteConnection m_connection;
  int64_t m_version = 0;
};

}  // namespace

Request Request::With(const String& key, const String& value) const {
  Request changed = *this;
  std::erase_if(changed.form, [&](const auto& parameter) { return parameter.first == key; });
  changed.form.emplace_back(key, value);
  return changed;
}

String Repeated(std::string_view text, int count) {
  String all;
  while (count-- > 0) all += text;
  return all;
}

const std::vector<String>& HostileValues() {
  static const std::vector<String> values = {
      "1; DROP TABLE gpkg_contents; --",
      "x' OR '1'='1",
      "9=0) OR (1=1",
      Repeated("(", 3000) + "1=1" + Repeated(")", 3000),
      Repeated("[", 3000) + Repeated("]", 3000),
      Repeated(R"({"a":)", 200) + "1" + Repeated("}", 200),
      Repeated("9", 400),
      "-1e999",
      "2147483647",
      "[[null]]",
      "../../../../etc/passwd",
      String("\xFF\0x", 3),
  };
  return values;
}

std::vector<String> SpoiltDocuments(const String& json) {
  const auto holder = MakeJSONObject();
  AddFormValue(holder, "document", json);
  const Variant document = holder->GetVariant("document");
  std::vector<String> spoilt;
  for (int position = 1;; ++position) {
    for (const char* replacement : kFalseValues) {
      Spoiler spoiler{position, replacement};
      String text = spoiler.Text(document);
      if (spoiler.left >= 0) return spoilt;
      spoilt.push_back(std::move(text));
    }
  }
}

GarbageFeeder::GarbageFeeder(const RunningProgram& program, std::string_view service, String type, String file)
    : m_program(program), m_client(program.Service(service, type)), m_type(std::move(type)), m_file(std::move(file)) {}

void GarbageFeeder::Feed(const Request& sound) {
  Feed([&] { return sound; });
}

void GarbageFeeder::Feed(const std::function<Request()>& sound) {
  Spoil(sound, {}, [&](const Request& request, const String& key) { return ValuesFor(request, key, moreValues); });
}

void GarbageFeeder::FeedOnly(const String& key, const std::vector<String>& values, const Request& sound) {
  Spoil([&] { return sound; }, {key}, [&](const Request&, const String&) { return values; });
}

// Without `keys`, all of the request and its route.
void GarbageFeeder::Spoil(const std::function<Request()>& sound, const std::vector<String>& keys,
                          const ValuesOf& valuesOf) {
  Request request = sound();
  ASSERT_TRUE(Send(request)) << request.address << ": " << m_client.Post(request.address, request.form).body;
  request = sound();
  WriteWatch watch(m_file);
  Contents before = ReadContents();
  for (const String& key : keys.empty() ? KeysOf(request) : keys) {
    std::vector<String> values = valuesOf(request, key);
    for (size_t i = 0; i < values.size() && !::testing::Test::HasFailure(); ++i) {
      SCOPED_TRACE(Format("%s with %s=%s", request.address, key, values[i].substr(0, 400)));
      const bool succeeded = Send(request.With(key, values[i]));
      if (!watch.WasWritten()) continue;
      if (!succeeded) {
        EXPECT_THAT(ReadContents(), ::testing::ContainerEq(before)) << "A refusal has changed the file.";
        continue;
      }
      request = sound();
      values = valuesOf(request, key);
      watch.WasWritten();
      before = ReadContents();
    }
  }
}

std::vector<String> GarbageFeeder::OperationsNotFed() const {
  std::vector<String> names;
  for (const RouteOfServer& route : Routes()) {
    if (route.type == m_type && !route.operation.empty() && std::ranges::count(m_fed, NameOf(route)) == 0)
      names.push_back(NameOf(route));
  }
  return names;
}

GarbageFeeder::Contents GarbageFeeder::ReadContents() const {
  SqliteConnection connection;
  connection.Open(m_file, SqliteOpen::readOnly);
  SqliteStatement tables(connection, "SELECT name FROM sqlite_master WHERE type = 'table' AND rootpage > 0");
  Contents contents;
  while (tables.Next()) {
    const String name(tables.Text(0));
    if (std::ranges::count(unwatched, name) > 0) continue;
    SqliteStatement rows(connection, "SELECT * FROM " + QuoteName(name));
    String all;
    while (rows.Next()) {
      for (int i = 0; i < rows.ColumnCount(); ++i) all.append(rows.Blob(i)).push_back('|');
    }
    contents[name] = std::hash<String>()(all);
  }
  return contents;
}

std::vector<String> GarbageFeeder::KeysOf(const Request& request) {
  std::set<String> keys(moreKeys.begin(), moreKeys.end());
  for (const auto& [key, value] : request.form) keys.insert(key);
  for (const RouteOfServer& route : Routes()) {
    if (route.type != m_type || !Matches(route, request.address)) continue;
    m_fed.push_back(NameOf(route));
    for (const String& key : Split(route.parameters, ",")) keys.insert(String(Trim(key)));
  }
  for (const String& key : sparedKeys) keys.erase(key);
  return {keys.begin(), keys.end()};
}

bool GarbageFeeder::Send(const Request& request) {
  HttpResult answer;
  try {
    answer = m_client.Post(request.address, request.form);
    if (answer.body.starts_with(R"({"statusUrl")")) answer = AwaitJob(answer.At("statusUrl"));
  } catch (const std::exception& error) {
    const String log = m_program.Log();
    ADD_FAILURE() << error.what() << "\n" << log.substr(log.size() - std::min<size_t>(log.size(), 4000));
    return false;
  }
  SCOPED_TRACE(answer.body.substr(0, 300));
  EXPECT_THAT(answer.body, ::testing::Not(::testing::HasSubstr("root:")));
  if (judge) judge(answer);
  if (answer.status != 200) {
    EXPECT_EQ(answer.At("error/code"), std::to_string(answer.status));
    EXPECT_THAT(answer.At("error/message"), ::testing::Not(::testing::AnyOf("", "absent")));
  }
  return answer.status == 200 && (!answer.body.starts_with("{") || answer.At("error") == "absent");
}

}  // namespace kelvo::test
