#include "module/platform.h"
