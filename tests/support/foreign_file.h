#pragma once

#include "base/files.h"

// What somebody meets who comes with a file that is no GeoPackage.
namespace kelvo::test {

// What the program says when it is to serve this file.
String WhatIsSaidOf(const path& file);
// Runs the command that it prints then, and gives the GeoPackage which that has made.
path Convert(const path& file);
// As who has newer data: the same into the GeoPackage of that name, whose layer it replaces.
void Renew(const path& file);

}  // namespace kelvo::test
