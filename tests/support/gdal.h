#pragma once

#include <string_view>
#include <vector>

#include "base/files.h"

// GDAL as the judge of our files: it is what users open them with. Each call takes a few tenths of a second.
//
//   EXPECT_EQ(GdalComplaints(town.Path()), "");
//   Gdal({"ogr2ogr", "-append", "-nln", "wells", town.Path(), source});
namespace kelvo::test {

struct ToolResult {
  int exitCode = 0;
  String output, errors;
};

// As if a while had passed since somebody wrote the database: we follow other programs only once they have finished.
void LetRest(const path& database);

// Any program, found by PATH, to its end. The databases that it is given rest afterwards.
ToolResult RunTool(const std::vector<String>& command);

// What a program of GDAL prints. Throws when it fails or warns.
String Gdal(const std::vector<String>& command);
// What a Python script prints that has `gdal`, `ogr` and `osr`, and the file opened for update as `data`. Throws alike.
String GdalScript(const path& file, std::string_view script);
// Gives each table with shapes a spatial index, which GDAL's own files have.
void IndexShapes(const path& file);
// Empty for a file that is a valid GeoPackage and whose every row GDAL reads without a warning.
String GdalComplaints(const path& file);

}  // namespace kelvo::test
