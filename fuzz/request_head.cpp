/*
 * Reads an HTTP request head at once and again in pieces of 1 and 7 bytes, and demands the same
 * verdict and, for an accepted head, the same fields. An accepted head must also end with an empty
 * line and not state both a chunked body and a Content-Length.
 */
#include "host/http/request_head.h"

#include <algorithm>

#include "fuzz.h"

namespace kelvo {
namespace {

struct Reading {
  size_t taken = 0;
  RequestHead head;
};

Reading Read(std::string_view bytes, size_t pieceSize) {
  Reading reading;
  // Each round starts where Take stopped, so `taken` ends as the head's length. Take must use at
  // least one byte while the head is arriving, or this would not end.
  while (reading.head.IsArriving() && reading.taken < bytes.size()) {
    reading.taken += reading.head.Take(bytes.substr(reading.taken, pieceSize));
  }
  return reading;
}

}  // namespace

void Feed(std::string_view bytes) {
  const auto [size, head] = Read(bytes, bytes.size());
  for (const size_t pieceSize : {1, 7}) {
    const auto [cutSize, cut] = Read(bytes, pieceSize);
    Require(cut.IsArriving() == head.IsArriving() && cut.Refusal() == head.Refusal(), "pieces make no difference");
    if (head.IsArriving() || head.Refusal() != 0) continue;
    Require(cutSize == size && cut.Target() == head.Target() && cut.BodyLength() == head.BodyLength() &&
                cut.IsBodyInChunks() == head.IsBodyInChunks(),
            "pieces read the same");
  }
  if (head.IsArriving() || head.Refusal() != 0) return;
  Require(bytes.substr(0, size).ends_with("\r\n\r\n"), "a head ends with an empty line");
  // The check above ensures that `size` is at least 4. Starting at 2 lets line breaks pass that
  // open the bytes.
  Require(bytes.substr(0, size - 4).find("\r\n\r\n", 2) == bytes.npos, "and holds no other");
  Require(!head.IsBodyInChunks() || head.Header("Content-Length").empty(), "a body has one length");
}

}  // namespace kelvo
