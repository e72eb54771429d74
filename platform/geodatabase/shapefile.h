#pragma once

// One table as a shapefile: ".dbf" and ".cpg", and for a table with shapes ".shp", ".shx" and ".prj". They are only
// ever written, so no workspace stands for them. Of other programs' files only the encoding is looked for.

#include <memory>

#include "base/files.h"
#include "sql/fields.h"

namespace kelvo {

class Projector;

class ShapefileWriter {
 public:
  static constexpr int32_t kWidestText = 254;

  // The extension of `file` is replaced. Blobs are left out, and names are fitted to 10 bytes. A text column has as
  // many bytes as its field's length says, at most and without one kWidestText. Dates lose the time of day; object ids,
  // GUIDs and the newer date types are text. More than 255 columns are a failure. `reference` is that of the file, into
  // which `projector` (may be null) brings the shapes.
  ShapefileWriter(const path& file, const Fields& fields, ISpatialReference* reference,
                  std::shared_ptr<const Projector> projector = {});
  ~ShapefileWriter();

  // One cell for each field. False when a text had to be cut. A shape of another kind than the field's, and a row that
  // takes a file beyond 2 GB, are failures.
  bool Write(const Cell* row);
  // Without it nobody knows whether the files are whole.
  void Close();

 private:
  class Files;
  std::unique_ptr<Files> m_files;
};

// Finds out how the texts of a ".dbf" are encoded, since what such a file says of that may be missing or false.
class EncodingSurvey {
 public:
  // The next bytes of the file.
  void Add(std::string_view piece);

  // The file up to its records.
  std::string_view Header() const { return m_header; }
  bool IsAscii() const { return m_characters == 0 && m_faults == 0; }
  // Here and there a program has cut a text within a character.
  bool IsUtf8() const { return m_characters > m_faults; }

 private:
  void AddTexts(std::string_view bytes);

  String m_header;
  bool m_hasHeader = false;
  // Those of several bytes, and the beginnings of none.
  int64_t m_characters = 0, m_faults = 0;
  int m_missingBytes = 0;
};

}  // namespace kelvo
