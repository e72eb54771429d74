#pragma once

#include "com/hresult.h"

namespace kelvo {

// The text as one word of a command to paste: in quotes where the shell needs them.
String ShellWord(const String& text);

}  // namespace kelvo
