/*
 * Writes Guids as upper-case text and makes new ones from the system's random bytes, with the
 * version and variant bits set over them.
 */
#include "com/guid.h"

#include <unistd.h>

namespace kelvo {

String GuidText(const Guid& id, bool braces) {
  char buffer[38] = {'{'};
  char* end = buffer + 1;
  const auto put = [&](uint32_t value, int digits) {
    while (digits-- > 0) *end++ = "0123456789ABCDEF"[value >> 4 * digits & 15];
  };
  put(id.data1, 8);
  // The first two bytes of data4 make the fourth group, high byte first: 0xC0 and 0x00 give C000.
  for (const int group : {int{id.data2}, int{id.data3}, id.data4[0] << 8 | id.data4[1]}) {
    *end++ = '-';
    put(group, 4);
  }
  *end++ = '-';
  for (int i = 2; i < 8; ++i) put(id.data4[i], 2);
  *end = '}';
  return braces ? String(buffer, 38) : String(buffer + 1, 36);
}

Guid NewGuid() {
  Guid id;
  if (getentropy(&id, sizeof id) != 0) Fail(E_UNEXPECTED, "The system gives no random numbers.");
  // Version 4, variant 1.
  id.data3 = (id.data3 & 0x0FFF) | 0x4000;
  id.data4[0] = (id.data4[0] & 0x3F) | 0x80;
  return id;
}

}  // namespace kelvo
