#pragma once

#include "base/sqlite.h"
#include "support/geodatabase.h"

namespace kelvo::test {

// A replica file as a field worker has it: plain SQLite, without a function of ours. What fails throws.
class FieldCopy {
 public:
  // Takes a copy of the file.
  explicit FieldCopy(const path& file);

  const path& Path() const { return m_file; }
  // Any number of statements.
  void Run(std::string_view sql) const;
  // One text for each row, with "|" between the columns and "null" for none.
  std::vector<String> Rows(std::string_view sql) const;
  String Value(std::string_view sql) const { return Rows(sql).at(0); }

  String Id() const { return Value("SELECT replica FROM kelvo_delta"); }
  Moment Generation() const { return std::stoll(Value("SELECT server_gen FROM kelvo_delta")); }
  String SyncLayers() const {
    return Value(R"(SELECT json_group_array(json_object('id', layer_id, 'serverGen', server_gen))
                    FROM kelvo_delta_table WHERE parent = '')");
  }

  // By the two scripts.
  path MakeUpload();
  void Apply(const path& download) const;

 private:
  void RunScript(const path& holder, const path& delta) const;

  TempFolder m_folder;
  path m_file = m_folder.Path() / "replica.gpkg";
  int m_uploads = 0;
};

// The same for any SQLite file.
std::vector<String> RowsOfFile(const path& file, std::string_view sql);
void RunInFile(const path& file, std::string_view sql);

// A global id that is easy to tell: Id(7) ends in 7. As an SQL literal with `Quoted`.
String Id(int number);
String Quoted(int number);

}  // namespace kelvo::test
