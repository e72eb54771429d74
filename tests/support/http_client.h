#pragma once

#include <map>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "base/text.h"
#include "json/document.h"

// HTTP for tests. What does not come to an answer throws, and so fails the test.
//
//   HttpClient client(program.Url() + "/rest/services/town/Orvane");
//   HttpResult found = client.Get("/layers/0/query", {{"where", "depth > 3"}, {"f", "json"}});
namespace kelvo::test {

struct HttpResult {
  int status = 0;
  std::map<String, String, NoCaseLess> headers;
  String body;  // Unpacked.

  // Empty when absent.
  String Header(const String& name) const;
  // Throws when the body is no JSON object.
  ComPtr<IJSONObject> Json() const;
  // The value at a path such as "error/code" or "features/0/attributes": a text as it is, all else as JSON, "absent"
  // when there is none.
  String At(std::string_view path) const;
};

using Parameters = std::vector<std::pair<String, String>>;

struct FilePart {
  String field;
  String fileName;
  String contentType;
  String bytes;
};

// Keeps its connection between requests; for one thread. Paths are sent as they are, ".." included.
class HttpClient {
 public:
  explicit HttpClient(String baseUrl = {});

  HttpResult Get(std::string_view path, const Parameters& parameters = {});
  HttpResult Post(std::string_view path, const Parameters& form);
  HttpResult PostBody(std::string_view path, std::string_view body, std::string_view contentType = "application/json");
  HttpResult PostFile(std::string_view path, const FilePart& file, const Parameters& form = {});

  // "Name: value", sent with every request.
  std::vector<String> headers;

 private:
  HttpResult Perform(std::string_view path, std::vector<String> moreHeaders);

  String m_baseUrl;
  std::unique_ptr<void, void (*)(void*)> m_curl;
};

// A bare connection to 127.0.0.1, for what no client would send.
class RawConnection {
 public:
  explicit RawConnection(int port);
  RawConnection(RawConnection&& other) noexcept : m_socket(std::exchange(other.m_socket, -1)) {}
  ~RawConnection();

  void Send(std::string_view bytes);
  // What comes next; nothing once the server has closed.
  String Receive();
  // Ends the sending, and gives all that comes until the server closes.
  String Finish();

 private:
  int m_socket;
};

}  // namespace kelvo::test
