#pragma once

#include <memory>

#include "host/configuration.h"
#include "host/http/exchange.h"

namespace kelvo {

// HTTP/1.1 on the configured address. cpp-httplib reads and writes the messages, but the sockets are ours: its own
// loop polls each idle connection a hundred times a second, has a backlog of five and no limit for a head.
class HttpServer {
 public:
  // The responder must outlive the server.
  static std::unique_ptr<HttpServer> Start(const HostConfiguration& configuration, const HttpResponder& responder);
  virtual ~HttpServer() = default;

  virtual void Stop() = 0;
  virtual int32_t Port() const = 0;
};

}  // namespace kelvo
