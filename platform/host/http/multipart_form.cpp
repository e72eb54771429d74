/*
 * Takes a multipart form apart, however its pieces are cut. Take appends a piece to m_unread and
 * lets the Pass methods eat from its front, going from the preamble to a delimiter, a head,
 * content and the next delimiter, until one needs more bytes. Each part is named to one sink
 * before its content goes to the other. A sink that answers false makes the form broken for good,
 * and what follows the closing delimiter is dropped.
 */
#include "host/http/multipart_form.h"

#include <algorithm>

#include "base/text.h"
#include "base/url_text.h"

namespace kelvo {
namespace {

constexpr std::string_view kLineEnd = "\r\n";
// The head of a part is kept until it is whole.
constexpr size_t kLargestFormFraming = 128 * 1024;

// Not all clients escape a quote within the text.
bool EndsText(std::string_view header, size_t quote) {
  // In "a"b"; the quote before b is text, and the one before the semicolon ends it.
  const size_t next = header.find_first_not_of(" \t", quote + 1);
  return next == header.npos || header[next] == ';';
}

// With or without quotes: not all clients write them.
String ParameterOf(std::string_view header, std::string_view wanted) {
  for (size_t end = header.find(';'); end < header.size(); end = header.find(';')) {
    const auto [key, rest] = SplitOnce(header.substr(end + 1), '=');
    header = Trim(rest);
    String value;
    if (header.starts_with('"')) {
      size_t i = 1;
      for (; i < header.size() && !(header[i] == '"' && EndsText(header, i)); ++i) {
        // Anything else behind a backslash belongs to the path of a file.
        if (header[i] == '\\' && i + 1 < header.size() && (header[i + 1] == '"' || header[i + 1] == '\\')) ++i;
        value += header[i];
      }
      // Quoted text is skipped whole, so a semicolon within it does not begin another parameter.
      header.remove_prefix(std::min(i, header.size()));
    } else {
      value = Trim(header.substr(0, header.find(';')));
    }
    if (EqualNoCase(Trim(key), wanted)) return value;
  }
  return {};
}

// filename*=UTF-8''na%C3%AFve.csv wins over its plain form, which may be a makeshift.
String FileNameOf(std::string_view disposition) {
  const String extended = ParameterOf(disposition, "filename*");
  // Cuts off the charset and the language, each ended by a single quote. The named charset is not
  // looked at; the decoded bytes themselves must be UTF-8.
  const String decoded = PercentDecode(SplitOnce(SplitOnce(extended, '\'').second, '\'').second, false);
  return decoded.empty() || !IsUtf8(decoded) ? ParameterOf(disposition, "filename") : decoded;
}

}  // namespace

bool MultipartForm::IsType(std::string_view contentType) {
  return StartsWithNoCase(contentType, "multipart/form-data");
}

MultipartForm::MultipartForm(std::string_view contentType, const HttpRequest::PartSink& nextPart,
                             const HttpRequest::ByteSink& bytes)
    : m_nextPart(nextPart),
      m_bytes(bytes),
      m_delimiter("\r\n--" + ParameterOf(contentType, "boundary")),
      m_unread(kLineEnd),  // The first delimiter may come without it.
      m_isBroken(ParameterOf(contentType, "boundary").empty()) {}

bool MultipartForm::Take(std::string_view piece) {
  m_unread += piece;
  m_framing += piece.size();
  std::string_view rest = m_unread;
  for (bool goesOn = true; goesOn && !m_isBroken;) {
    goesOn = m_place == Place::end         ? false
             : m_place == Place::delimiter ? PassDelimiter(rest)
             : m_place == Place::head      ? PassHead(rest)
                                           : PassContent(rest);
  }
  m_unread.erase(0, HasEnded() ? m_unread.size() : m_unread.size() - rest.size());
  // Content sets m_framing back, so a file may be of any length, while a preamble, a head or a run
  // of empty parts may not grow without end.
  return !m_isBroken && m_framing <= kLargestFormFraming;
}

bool MultipartForm::PassContent(std::string_view& rest) {
  // The preamble comes through here too, but its bytes go to no sink. With a delimiter of 7
  // characters that is not found in 100 bytes, 94 are done with and 6 wait for the next piece.
  const size_t found = rest.find(m_delimiter);
  // The beginning of one may have arrived.
  const size_t size = found != rest.npos ? found : rest.size() - std::min(rest.size(), m_delimiter.size() - 1);
  if (m_place == Place::content && size > 0) {
    m_isBroken = !m_bytes(rest.substr(0, size));
    m_framing = rest.size() - size;
  }
  rest.remove_prefix(size);
  if (found == rest.npos) return false;
  rest.remove_prefix(m_delimiter.size());
  m_place = Place::delimiter;
  return true;
}

size_t MultipartForm::FindEnd(std::string_view rest, std::string_view wanted) {
  const size_t found = rest.find(wanted, m_searched);
  // The position counts from the start of rest, which holds because the callers remove nothing
  // after a vain search. For 4 wanted characters and 50 bytes, the next search begins at 47.
  m_searched = found == rest.npos ? rest.size() - std::min(rest.size(), wanted.size() - 1) : 0;
  return found;
}

bool MultipartForm::PassDelimiter(std::string_view& rest) {
  // Two bytes are needed to tell the closing "--" from a line end.
  if (rest.size() < 2) return false;
  if (rest.starts_with("--")) {
    m_place = Place::end;
    return false;
  }
  const size_t end = FindEnd(rest, kLineEnd);
  if (end == rest.npos) return false;
  m_isBroken = !Trim(rest.substr(0, end)).empty();
  // The line end stays in front of the head, so a part without any header lines still shows the
  // "\r\n\r\n" that PassHead looks for. BeginPart sees it as an empty first line.
  rest.remove_prefix(end);
  m_place = Place::head;
  return true;
}

bool MultipartForm::PassHead(std::string_view& rest) {
  const size_t end = FindEnd(rest, "\r\n\r\n");
  if (end == rest.npos) return false;
  BeginPart(rest.substr(0, end));
  rest.remove_prefix(end + 4);
  m_place = Place::content;
  return true;
}

void MultipartForm::BeginPart(std::string_view head) {
  String name, fileName;
  std::string_view type;
  while (!head.empty()) {
    const auto [line, others] = SplitOnce(head, kLineEnd);
    const auto [key, value] = SplitOnce(line, ':');
    if (EqualNoCase(Trim(key), "Content-Disposition")) {
      name = ParameterOf(value, "name");
      fileName = FileNameOf(value);
    } else if (EqualNoCase(Trim(key), "Content-Type")) {
      type = Trim(value);
    }
    head = others;
  }
  // The part only views the two local strings and m_unread, so a sink must copy what it wants to
  // keep.
  m_isBroken = !m_nextPart({name, fileName, type});
}

}  // namespace kelvo
