/*
 * Joins the HTTP server to the container. The server calls Parts as its responder; Parts lets a
 * Visit answer GET, HEAD and POST, answers OPTIONS itself and refuses other methods. Each answer
 * passes through Seal last, with the configuration that Parts keeps for itself and the server.
 */
#include "host/http_door.h"

#include "host/door/answers.h"
#include "host/door/visit.h"
#include "host/http/server.h"

namespace kelvo {
namespace {

constexpr char kMethods[] = "GET, HEAD, POST, OPTIONS";

HttpAnswer ErrorAnswer(int32_t status, std::string_view message) {
  RestResponse response;
  Ignore(AnswerError(response, status, message));
  return ToHttp(response, {});
}

HttpAnswer Preflight(const HttpRequest& request) {
  // A browser asks this before certain calls to another origin. The headers it names are allowed
  // by sending them back, and it may keep the answer for 86400 seconds, a day.
  return {.status = 204,
          .headers = {{"Access-Control-Allow-Methods", kMethods},
                      {"Access-Control-Allow-Headers", String(request.Header("Access-Control-Request-Headers"))},
                      {"Access-Control-Max-Age", "86400"}}};
}

}  // namespace

struct HttpDoor::Parts final : HttpResponder {
  Parts(Container& container, HostConfiguration configuration)
      : container(container), configuration(std::move(configuration)) {}

  HttpAnswer Answer(HttpRequest& request) const override {
    const std::string_view method = request.Method();
    HttpAnswer answer;
    if (method == "GET" || method == "POST" || method == "HEAD") {
      answer = Visit(container, request).Answer();
    } else if (method == "OPTIONS") {
      answer = Preflight(request);
    } else {
      answer = ErrorAnswer(405, "Requests come by GET or POST.");
    }
    // Stands after the branches, so that a 405 from the visit names the methods too.
    if (answer.status == 405) answer.headers.emplace_back("Allow", kMethods);
    Seal(answer, configuration, request.Header("Origin"), request.Header("Accept-Encoding"));
    return answer;
  }

  HttpAnswer Refusal(int32_t status) const override {
    HttpAnswer answer = ErrorAnswer(status, status == 414  ? "The address is too long; send the parameters by POST."
                                            : status < 500 ? "The request is not valid HTTP."
                                                           : "The request could not be answered.");
    Seal(answer, configuration, {}, {});
    return answer;
  }

  Container& container;
  const HostConfiguration configuration;
  // Declared last and so destroyed first, while the configuration still exists.
  std::unique_ptr<HttpServer> server;
};

HttpDoor::HttpDoor(Container& container, const HostConfiguration& configuration)
    : m_parts(std::make_unique<Parts>(container, configuration)) {
  // The server gets the copy in Parts, not the caller's configuration, which may be gone while
  // requests are still served.
  m_parts->server = HttpServer::Start(m_parts->configuration, *m_parts);
}

HttpDoor::~HttpDoor() { Stop(); }

void HttpDoor::Stop() { m_parts->server->Stop(); }

int32_t HttpDoor::Port() const { return m_parts->server->Port(); }

String HttpDoor::Url() const { return m_parts->configuration.Url(Port()); }

}  // namespace kelvo
