#pragma once

// How the parameters of a request are read: json/parameters.h begins with an example.
#include "geometry/parameters.h"
#include "request/request_values.h"
