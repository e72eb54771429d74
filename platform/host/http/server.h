#pragma once

#include <memory>

#include "host/configuration.h"
#include "host/http/exchange.h"

namespace kelvo {

// HTTP/1.1 on the configured address, plain or through TLS.
class HttpServer {
 public:
  // The responder must outlive the server.
  static std::unique_ptr<HttpServer> Start(const HostConfiguration& configuration, const HttpResponder& responder);
  virtual ~HttpServer() = default;

  virtual void Stop() = 0;
  virtual int32_t Port() const = 0;
};

}  // namespace kelvo
