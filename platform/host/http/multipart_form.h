#pragma once

#include "host/http/exchange.h"

namespace kelvo {

// Takes a form apart while it arrives.
class MultipartForm {
 public:
  static bool IsType(std::string_view contentType);

  // Of the request's Content-Type; the sinks are those of HttpRequest::ReadBody and must outlive it.
  MultipartForm(std::string_view contentType, const HttpRequest::PartSink& nextPart,
                const HttpRequest::ByteSink& bytes);

  // False when it is malformed, or a sink has broken it off.
  bool Take(std::string_view piece);
  bool HasEnded() const { return m_place == Place::end; }

 private:
  enum class Place { preamble, delimiter, head, content, end };

  // These give false when more must arrive first.
  bool PassContent(std::string_view& rest);
  bool PassDelimiter(std::string_view& rest);
  bool PassHead(std::string_view& rest);
  void BeginPart(std::string_view head);
  // What was searched in vain is not searched again: a body may come byte by byte.
  size_t FindEnd(std::string_view rest, std::string_view wanted);

  const HttpRequest::PartSink& m_nextPart;
  const HttpRequest::ByteSink& m_bytes;
  const String m_delimiter;
  String m_unread;
  size_t m_framing = 0;  // What has come since the last content.
  size_t m_searched = 0;
  Place m_place = Place::preamble;
  bool m_isBroken = false;
};

}  // namespace kelvo
