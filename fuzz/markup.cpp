/*
 * Checks that encoding makes a text safe and alters only texts that were not, and that a script
 * appended to arbitrary text is still noticed.
 */
#include "base/markup.h"

#include "base/text.h"
#include "fuzz.h"

namespace kelvo {

void Feed(std::string_view text) {
  const String encoded = EncodeMarkup(text);
  Require(IsSafeText(encoded), "what was encoded is safe");
  Require(IsSafeText(text) == (encoded == text), "safe text alone stays as it is");
  Require(!IsSafeText(String(text) + "\"'>--><script>alert(1)</script>"), "nothing before a script hides it");
}

}  // namespace kelvo
