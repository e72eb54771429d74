/*
 * Serves a folder of CSV files as a workspace. FileNameOf makes a file name of a table name, and
 * FindFile looks it up among the folder's present entries; opening then surveys the file for its
 * columns and row count. Creating writes a file with just a header, and deleting removes files.
 * The workspace object remembers only the folder's path, so each call sees the folder as it is at
 * that time. CreateTextFolder makes the folder and then goes through OpenTextFolder for the
 * object.
 */
#include "geodatabase/text/text_workspace.h"

#include <algorithm>

#include "base/property_set.h"
#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/store/guarded_out.h"
#include "geodatabase/text/csv_columns.h"
#include "geodatabase/text/csv_writer.h"
#include "geodatabase/text_files.h"

namespace kelvo {
namespace {

constexpr std::string_view kExtension = ".csv";

// "roads" becomes "roads.csv", while "Roads.CSV" stays as it is.
String FileNameOf(std::string_view table) {
  return String(table).append(EndsWithNoCase(table, kExtension) ? "" : kExtension);
}

// Runs before anything is written, so a refused table leaves no file behind.
HRESULT CheckColumns(const Fields& fields) {
  if (fields.Count() == 0) return Refuse(E_INVALIDARG, "A text file needs a column.");
  for (const Field& field : fields) {
    if (CellKindOf(field.type) != Cell::Blob) continue;
    return Refuse(E_INVALIDARG, Format("A text file cannot hold the field '%s'.", field.name));
  }
  return S_OK;
}

class TextWorkspace final : public Object<IWorkspace> {
 public:
  explicit TextWorkspace(path folder) : m_folder(std::move(folder)) {}

  HRESULT GetPath(String* folder) noexcept override;
  const Guid& Factory() noexcept override { return kTextFolderFactory; }
  bool HasCatalogue() noexcept override { return false; }

  HRESULT GetDatasets(DatasetType type, std::vector<ComPtr<IDataset>>* datasets) noexcept override;
  HRESULT OpenTable(std::string_view name, ITable** table) noexcept override;
  HRESULT OpenDataset(DatasetType type, std::string_view name, IDataset** dataset) noexcept override;
  HRESULT CreateClass(const TableInfo& wanted, ISpatialReference*, ITable** table) noexcept override;
  HRESULT DeleteDatasets(std::span<const String> names, bool) noexcept override;

  // Nothing is remembered of the folder, and a flushed file is complete.
  HRESULT Refresh() noexcept override { return S_OK; }
  HRESULT Seal() noexcept override { return S_OK; }

  HRESULT OpenFeatureClass(std::string_view, IFeatureClass**) noexcept override { return E_DATASET_TYPE; }
  HRESULT OpenRelationshipClass(std::string_view, IRelationshipClass**) noexcept override { return E_DATASET_TYPE; }
  HRESULT FindDataset(const Guid&, IDataset**) noexcept override { return E_NOT_FOUND; }
  HRESULT FindDomain(std::string_view, DomainPtr*) noexcept override { return E_NOT_FOUND; }
  HRESULT At(const RowState&, IWorkspace**) noexcept override { return E_NOTIMPL; }
  HRESULT CreateDataset(DatasetType, std::string_view, int32_t, IJSONObject*, IDataset**) noexcept override {
    return E_NOTIMPL;
  }
  HRESULT ChangeClass(ITable*, const TableInfo&) noexcept override { return E_NOTIMPL; }
  HRESULT CreateRelationshipClass(std::string_view, const RelationshipInfo&, IRelationshipClass**) noexcept override {
    return E_NOTIMPL;
  }
  HRESULT GetMoment(Moment*) noexcept override { return E_NOTIMPL; }
  HRESULT Now(Date*, Date*) noexcept override { return E_NOTIMPL; }
  HRESULT QueryContingentValues(std::span<const LayerClass>, std::string_view, Variant*) noexcept override {
    return E_NOTIMPL;
  }

 private:
  HRESULT FindFile(std::string_view table, path* file) const;

  path m_folder;
};

// Among the folder's own entries, so no name leads out of it. S_FALSE when there is none.
HRESULT TextWorkspace::FindFile(std::string_view table, path* file) const {
  std::vector<path> files;
  RETURN_IF_FAILED(ListTextFiles(m_folder, &files));
  const String name = FileNameOf(table);
  // An exact match goes first: where "Roads.csv" and "roads.csv" lie side by side, "roads" opens
  // the second, and "ROADS" whichever the listing has first.
  auto found = std::find(files.begin(), files.end(), m_folder / name);
  const auto isNamed = [&](const path& entry) { return EqualNoCase(entry.filename().native(), name); };
  if (found == files.end()) found = std::find_if(files.begin(), files.end(), isNamed);
  if (found == files.end()) return S_FALSE;
  *file = *found;
  return S_OK;
}

HRESULT TextWorkspace::GetPath(String* folder) noexcept {
  if (!folder) return E_POINTER;
  return Guarded([&] {
    *folder = m_folder;
    return S_OK;
  });
}

// Each table is opened, and so read in full. One file that cannot be opened fails the call, with
// the tables before it already in the list. Another dataset type is no error and gives an empty
// list.
HRESULT TextWorkspace::GetDatasets(DatasetType type, std::vector<ComPtr<IDataset>>* datasets) noexcept {
  if (!datasets) return E_POINTER;
  datasets->clear();
  if (type != DatasetType::Table && type != DatasetType::AnyDataset) return S_OK;
  return Guarded([&] {
    std::vector<path> files;
    RETURN_IF_FAILED(ListTextFiles(m_folder, &files));
    for (const path& file : files) {
      ComPtr<IDataset> table;
      RETURN_IF_FAILED(OpenDataset(type, file.filename().native(), table.Out()));
      datasets->push_back(std::move(table));
    }
    return S_OK;
  });
}

HRESULT TextWorkspace::OpenTable(std::string_view name, ITable** table) noexcept {
  return GuardedOut(table, [&] {
    path file;
    const HRESULT found = FindFile(name, &file);
    RETURN_IF_FAILED(found);
    // S_FALSE counts as success and passes the macro above, so a missing file needs its own test.
    if (found == S_FALSE) return Refuse(E_NOT_FOUND, Format("There is no table '%s'.", name));
    Fields fields;
    int64_t rowCount = 0;
    RETURN_IF_FAILED(SurveyColumns(file, &fields, &rowCount));
    return Make<TextTable>(this, std::move(file), std::move(fields), rowCount).CopyTo(table);
  });
}

HRESULT TextWorkspace::OpenDataset(DatasetType type, std::string_view name, IDataset** dataset) noexcept {
  return GuardedOut(dataset, [&] {
    if (type != DatasetType::Table && type != DatasetType::AnyDataset) return E_DATASET_TYPE;
    ComPtr<ITable> table;
    RETURN_IF_FAILED(OpenTable(name, table.Out()));
    return table.CopyTo(dataset);
  });
}

HRESULT TextWorkspace::CreateClass(const TableInfo& wanted, ISpatialReference*, ITable** table) noexcept {
  return GuardedOut(table, [&] {
    const String name = FileNameOf(wanted.name);
    // The length is given because the literal holds a zero byte, at which it would otherwise end.
    // Emptiness is tested on the wanted name, as FileNameOf has already made ".csv" of it.
    if (wanted.name.empty() || name.find_first_of(std::string_view("/\\\0", 3)) != name.npos) {
      return Refuse(E_INVALIDARG, Format("'%s' cannot be the name of a text file.", wanted.name));
    }
    RETURN_IF_FAILED(CheckColumns(wanted.fields));
    path file = m_folder / name;
    // On S_FALSE the path stays as set above. The search ignores case, so "ROADS" is refused
    // beside "roads.csv" even where the file system would tell them apart.
    const HRESULT found = FindFile(name, &file);
    RETURN_IF_FAILED(found);
    if (found == S_OK) return Refuse(E_INVALIDARG, Format("The name '%s' is in use.", name));
    RETURN_IF_FAILED(WriteWholeFile(file, CsvHeader(wanted.fields)));
    // This object has the wanted types; a later OpenTable finds the types anew from the text of
    // the file.
    return Make<TextTable>(this, std::move(file), wanted.fields, 0).CopyTo(table);
  });
}

HRESULT TextWorkspace::DeleteDatasets(std::span<const String> names, bool) noexcept {
  return Guarded([&] {
    for (const String& name : names) {
      path file;
      const HRESULT found = FindFile(name, &file);
      // A name without a file gives S_FALSE and is passed over. A real failure ends the loop, and
      // the files removed before it stay removed.
      RETURN_IF_FAILED(found == S_OK ? RemoveTree(file) : found);
    }
    return S_OK;
  });
}

}  // namespace

HRESULT OpenTextFolder(std::string_view folder, IWorkspace** workspace) {
  std::error_code error;
  // Makes one absolute path of links and relative spellings, so tables opened through either
  // compare equal in IsSame, and a later change of the working directory has no effect. It fails
  // for a folder that does not exist.
  const path place = std::filesystem::canonical(folder, error);
  if (error || !std::filesystem::is_directory(place, error)) {
    return Refuse(E_DATABASE, Format("There is no folder '%s'.", path(folder).filename().native()));
  }
  return Make<TextWorkspace>(place).CopyTo(workspace);
}

HRESULT CreateTextFolder(std::string_view folder, IWorkspace** workspace) {
  if (folder.empty()) return Refuse(E_INVALIDARG, "A workspace needs a path.");
  RETURN_IF_FAILED(CreateFolder(folder));
  return OpenTextFolder(folder, workspace);
}

HRESULT ListTextFiles(const path& folder, std::vector<path>* files) {
  RETURN_IF_FAILED(ListFolder(folder, files));
  // A folder named "old.csv" is dropped too, and so is an entry whose kind cannot be read: the
  // error code makes that a plain false instead of an exception. The order of the listing is kept.
  std::erase_if(*files, [](const path& file) {
    std::error_code error;
    return !EndsWithNoCase(file.native(), kExtension) || !std::filesystem::is_regular_file(file, error);
  });
  return S_OK;
}

}  // namespace kelvo
