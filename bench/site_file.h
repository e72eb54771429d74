#pragma once

#include "bare/answers.h"
#include "bare/inserts.h"
#include "support/geodatabase.h"

namespace kelvo::bench {

struct SiteOptions {
  bare::Shapes shapes = bare::Shapes::points;
  bool hasHistory = false;
  // Gives it a history once the rows are there, as any file gets that was prepared.
  bool isPrepared = false;
  // Without it the file is made in a fraction of the time.
  bool fillsSpatialIndex = true;
};

// A GeoPackage with the class "sites" in a temporary folder, and a map that shows it as layer 0 without a limit on
// the size of answers. The service is named "sites".
class SiteFile {
 public:
  explicit SiteFile(int rows, const SiteOptions& options = {});

  const String& Path() const { return m_data.Path(); }
  String Map() const { return m_data.Folder() / "sites.map.json"; }

  String Bytes() const;
  // A digest of the rows, the ids in the spatial index and the history, without global ids and moments.
  String Content() const;

 private:
  test::TestGeodatabase m_data;
  bool m_hasHistory;
};

// Made once and only read.
const SiteFile& MillionSites();

// Ten cells by ten. Successive numbers lie far apart, and 10,000 of them cover the map.
bare::Window WindowAt(int number);
// The input of a query for it. `more` are further members, each with a comma before it.
String WindowQuery(int number, std::string_view more = "");
// What stands before the features is the same in every answer; the bare loop takes it as given.
String JsonHead(std::string_view answer);

// As the array of features that a client sends.
String AddsOf(std::span<const bare::Site> sites, bool withGlobalIds = false);

// A copy of the sample; gives the path of its map.
String CopySample(const TempFolder& folder);

}  // namespace kelvo::bench
