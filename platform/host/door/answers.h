#pragma once

#include "base/files.h"
#include "host/configuration.h"
#include "host/http/exchange.h"
#include "host/rest.h"

// From a REST response to what goes out over HTTP.
namespace kelvo {

// Makes the response a file, which must lie in the output folder that ToHttp is given.
void AnswerWithFile(RestResponse& response, const path& file);

// A finished response as HTTP. What cannot be sent, a file outside `outputFolder` or a header with a line break,
// becomes an error document.
HttpAnswer ToHttp(RestResponse& response, const path& outputFolder);

// Adds what every answer has, and compresses it when the client takes that.
void Seal(HttpAnswer& answer, const HostConfiguration& host, std::string_view origin,
          std::string_view acceptedEncodings);

}  // namespace kelvo
