#pragma once

#include <functional>
#include <string_view>
#include <utility>
#include <vector>

#include "com/stream.h"
#include "com/variant.h"

// One HTTP request and its answer.
namespace kelvo {

struct FormPart {
  std::string_view name;
  std::string_view fileName;  // Empty for a plain field.
  std::string_view contentType;
};

// One request whose head has arrived.
class HttpRequest {
 public:
  // They answer false to break off.
  using ByteSink = std::function<bool(std::string_view bytes)>;
  using PartSink = std::function<bool(const FormPart& part)>;

  virtual std::string_view Method() const = 0;
  // Path and query as they were sent.
  virtual std::string_view Target() const = 0;
  // That it came to.
  virtual int32_t Port() const = 0;
  // Empty when absent; several of one name are a list with commas.
  virtual std::string_view Header(std::string_view name) const = 0;
  // The network of the client, as far as one client may have all of it; not that of a proxy on this machine.
  virtual String ClientAddress() const = 0;
  // Whether nobody waits for the answer any more. From any thread, while no other uses the request.
  virtual bool HasClientLeft() = 0;
  // Once. A multipart form names each part before its bytes. False when the body is broken or was broken off.
  virtual bool ReadBody(const PartSink& nextPart, const ByteSink& bytes) = 0;
  // Before so many bytes of the body are kept in memory. False when there is no room, now or later: a body that is
  // slow to arrive makes room for others, and then looks broken.
  virtual bool KeepInMemory(size_t bytes) = 0;
  virtual bool IsTurnedAway() = 0;
  // Before work that needs so much more than the body, until the answer is there. Waits for room; what needs more than
  // there is waits until no such work runs. False when that took too long.
  virtual bool KeepWhileServed(size_t bytes) = 0;

 protected:
  ~HttpRequest() = default;
};

struct HttpAnswer {
  int32_t status = 200;
  std::vector<std::pair<String, String>> headers;
  String contentType;
  Variant bytes;
  ComPtr<IStream> file;  // In place of the bytes.
  uint64_t fileSize = 0;
  // Everybody who asks the same without a token gets it.
  bool isForAll = false;
};

// What the server asks, from any thread.
class HttpResponder {
 public:
  virtual HttpAnswer Answer(HttpRequest& request) const = 0;
  // For what never became a request.
  virtual HttpAnswer Refusal(int32_t status) const = 0;

 protected:
  ~HttpResponder() = default;
};

}  // namespace kelvo
