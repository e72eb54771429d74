#pragma once

#include <span>

#include "bare/database.h"
#include "bare/site.h"

namespace bare {

// A polygon has 20 vertices round the place of its site.
enum class Shapes { points, polygons };

// Into the table "sites", in one transaction, with one prepared statement. Each row gets a new global id.
void InsertSites(Database& database, std::span<const Site> sites, Shapes shapes = Shapes::points);

}  // namespace bare
