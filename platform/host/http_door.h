#pragma once

#include <memory>

#include "host/configuration.h"

namespace kelvo {

class Container;

// HTTP in, container calls out:
//   /rest/services                       the services that the caller may see
//   /rest/services/<name>/<type>/<path>  Container::Handle, and below uploads/ the uploaded items
//   /services/<name>/<type>              SOAP
//   /output/<name>/<file>                result files
class HttpDoor {
 public:
  // Listens. The container must outlive the door.
  HttpDoor(Container& container, const HostConfiguration& configuration);
  ~HttpDoor();

  // Requests that are running get their answers; idle connections are closed.
  void Stop();

  int32_t Port() const;
  // `publicUrl`, else the address on which it listens.
  String Url() const;

 private:
  struct Parts;

  std::unique_ptr<Parts> m_parts;
};

}  // namespace kelvo
