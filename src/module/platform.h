#pragma once

#include "com/error_info.h"
#include "com/unknown.h"

// The service speaks the platform's language without a prefix.
namespace orvane {
using namespace kelvo;
}
