/*
 * Runs the same multipart body through the form parser whole and then in pieces of 1 and 7 bytes,
 * and aborts when the outcomes differ. Read flattens what the parser reports into one string, so
 * that two runs can be compared with ==.
 */
#include <algorithm>

#include "fuzz.h"
#include "host/http/multipart_form.h"

namespace kelvo {
namespace {

// What the parts hold, and whether the form has come to its end.
std::pair<String, bool> Read(std::string_view body, size_t pieceSize) {
  String parts;
  const HttpRequest::PartSink nextPart = [&](const FormPart& part) {
    parts += "\n" + String(part.name) + "\n" + String(part.fileName) + "\n" + String(part.contentType) + "\n";
    return true;
  };
  const HttpRequest::ByteSink bytes = [&](std::string_view piece) {
    parts += piece;
    return true;
  };
  MultipartForm form("multipart/form-data; boundary=b", nextPart, bytes);
  bool goesOn = true;
  for (; goesOn && !body.empty(); body.remove_prefix(std::min(pieceSize, body.size()))) {
    goesOn = form.Take(body.substr(0, pieceSize));
  }
  return {parts, goesOn && form.HasEnded()};
}

}  // namespace

void Feed(std::string_view bytes) {
  const auto whole = Read(bytes, std::max<size_t>(bytes.size(), 1));
  for (const size_t pieceSize : {1, 7}) {
    const auto cut = Read(bytes, pieceSize);
    // The verdict must match in any case, the collected text only when the whole body was
    // accepted: a run that fails may have passed on more or less before it stopped.
    Require(cut.second == whole.second && (cut == whole || !whole.second), "pieces make no difference");
  }
}

}  // namespace kelvo
