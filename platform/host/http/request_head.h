#pragma once

#include <cstdint>
#include <map>
#include <string_view>

#include "base/text.h"

namespace kelvo {

// The line and the headers of a request, taken apart while they arrive. Strict: where a proxy in front reads another
// head than we do, a client can hide a second request behind the first.
class RequestHead {
 public:
  // Gives how much of it belonged to the head.
  size_t Take(std::string_view piece);
  bool IsArriving() const { return m_place != Place::end; }
  // The status with which it must be refused, else 0. Then nothing else holds, and what follows cannot be read.
  int32_t Refusal() const { return m_refusal; }

  const String& Method() const { return m_method; }
  // Path and query as they were sent.
  const String& Target() const { return m_target; }
  // Empty when absent; several of one name are a list with commas.
  std::string_view Header(std::string_view name) const;
  bool IsOfOldClient() const { return m_isOld; }
  // Whether the client takes another answer on this connection.
  bool StaysConnected() const;

  bool HasBody() const { return m_isInChunks || m_length > 0; }
  // Else it has this length.
  bool IsBodyInChunks() const { return m_isInChunks; }
  uint64_t BodyLength() const { return m_length; }

 private:
  enum class Place { start, line, headers, end };

  void EndLine(std::string_view line);
  bool ReadRequestLine(std::string_view line);
  bool ReadHeader(std::string_view line);
  bool ReadFraming();
  void TakeHostFromTarget();
  void Refuse(int32_t status);

  Place m_place = Place::start;
  int32_t m_refusal = 0;
  size_t m_size = 0;
  String m_line;  // As far as it has come.
  String m_method, m_target;
  bool m_isOld = false;
  std::map<String, String, NoCaseLess> m_headers;
  bool m_isInChunks = false;
  uint64_t m_length = 0;
};

}  // namespace kelvo
