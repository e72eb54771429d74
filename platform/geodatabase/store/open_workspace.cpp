/*
 * Opens and creates workspaces, each a GeoPackage file or a folder that holds one. Locate checks
 * the path and makes it absolute; then FindFile looks for the existing file, or ClaimPlace makes a
 * new one, and the store is opened on it and handed out in its default state. The public functions
 * differ only in the options they set and in how they word failures.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "base/files.h"
#include "geodatabase/preparing.h"
#include "geodatabase/store/store.h"
#include "geodatabase/untrusted_file.h"

namespace kelvo {
namespace {

constexpr std::string_view kFolderExtension = ".gdb";
constexpr std::string_view kFileExtension = ".gpkg";
constexpr std::string_view kFileInFolder = "geodatabase.gpkg";

// Absolute and without a separator at its end, so that it means the same in another process.
void Locate(const Guid& factory, std::string_view given, StoreOptions* options) {
  if (factory != kGeoPackageFactory && factory != kFolderGeodatabaseFactory) {
    Fail(REGDB_E_CLASSNOTREG, Format("There is no kind of workspace %s.", factory));
  }
  // A path with a null character inside would be cut short there by the system calls.
  if (given.empty() || given.find('\0') != given.npos) Fail(E_INVALIDARG, "A workspace needs a path.");
  path place = std::filesystem::absolute(given).lexically_normal();
  // "/data/a.gdb/" has an empty file name after its last separator, so its parent, "/data/a.gdb",
  // is taken.
  if (!place.has_filename()) place = place.parent_path();
  options->factory = factory;
  options->path = options->file = place;
  if (factory == kFolderGeodatabaseFactory && !EndsWithNoCase(options->path, kFolderExtension)) {
    Fail(E_INVALIDARG, Format("The name of a geodatabase folder ends in %s.", kFolderExtension));
  }
}

// A folder must hold exactly one GeoPackage, under whatever name. None in an existing folder has
// its own message; two of them fail like a missing file, since there is no telling which is meant.
void FindFile(StoreOptions* options) {
  std::vector<path> files = {options->path};
  std::error_code error;
  if (options->factory == kFolderGeodatabaseFactory) {
    files.clear();
    if (std::filesystem::is_directory(options->path, error)) files = ListFolder(options->path);
    std::erase_if(files, [](const path& file) { return !EndsWithNoCase(file.native(), kFileExtension); });
    if (files.empty() && std::filesystem::exists(options->path, error)) Fail(E_DATABASE, "It holds no GeoPackage.");
  }
  if (files.size() != 1 || !std::filesystem::is_regular_file(files[0], error)) {
    Fail(E_DATABASE, Format("There is no geodatabase '%s'.", path(options->path).filename().native()));
  }
  // Links are resolved, so that everyone who comes by a different link arrives at the same file;
  // the path that was asked for is kept beside it.
  options->file = std::filesystem::canonical(files[0]);
  if (files[0] != options->file) options->link = files[0];
}

const Guid& FactoryOf(std::string_view place) {
  std::error_code error;
  // A path that does not exist counts as a file here, and FindFile then reports it as missing.
  return std::filesystem::is_directory(place, error) ? kFolderGeodatabaseFactory : kGeoPackageFactory;
}

ComPtr<IWorkspace> Open(const Guid& factory, std::string_view place, StoreOptions options) {
  Locate(factory, place, &options);
  FindFile(&options);
  return Store::Open(options)->At({});
}

// Whoever makes the file or the folder first has it.
void ClaimPlace(StoreOptions* options) {
  const path place = options->path;
  CreateFolder(place.parent_path());
  const auto fail = [&](int reason) {
    Fail(E_DATABASE, Format("'%s' cannot be created: %s.", place.filename().native(), std::strerror(reason)));
  };
  if (options->factory == kFolderGeodatabaseFactory) {
    // This fails if the folder exists already, as O_EXCL does below for a file. Create relies on
    // it: what it removes after a failure is then what this call has made.
    if (mkdir(place.c_str(), 0777) != 0) fail(errno);
    options->file = place / kFileInFolder;
  }
  const int file = open(options->file.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0666);
  if (file < 0) fail(errno);
  // The file stays empty, which SQLite takes for a new database.
  close(file);
  // Only now can the links be resolved, because the file has to exist for that.
  options->file = std::filesystem::canonical(options->file);
}

ComPtr<IWorkspace> Create(const Guid& factory, std::string_view place, bool durable) {
  StoreOptions options;
  options.create = true;
  options.durable = durable;
  Locate(factory, place, &options);
  // Stands outside the try block: if the place belongs to somebody else, the claim throws and
  // nothing of theirs is removed.
  ClaimPlace(&options);
  try {
    return Store::Open(options)->At({});
  } catch (...) {
    std::error_code ignored;
    // An error of the removal is dropped, so that the caller learns why the opening failed.
    std::filesystem::remove_all(options.path, ignored);
    throw;
  }
}

}  // namespace

ComPtr<IWorkspace> OpenWorkspace(const Guid& factory, std::string_view path) {
  return Open(factory == kNullGuid ? FactoryOf(path) : factory, path, {});
}

ComPtr<IWorkspace> OpenUntrustedWorkspace(std::string_view path) {
  return Open(FactoryOf(path), path, {.untrusted = true});
}

ComPtr<IWorkspace> OpenWorkspaceAlone(std::string_view path) {
  try {
    ComPtr<IWorkspace> workspace = Open(FactoryOf(path), path, {.alone = true});
    // A store can open and still be read only, so this is asked separately.
    if (workspace->GetStore().IsReadOnly()) {
      Fail(E_NO_PERMISSION,
           "The file or its folder may not be written: it is write protected or belongs to another user.");
    }
    return workspace;
  } catch (const HResultError& failure) {
    // Only a locked file gets the new words; other failures, the missing permission from above
    // among them, go on unchanged.
    if (failure.code != E_DATA_LOCKED) throw;
    Fail(failure.code, "The file is in use. Stop the server or close the program that has it open.");
  }
}

ComPtr<IWorkspace> CreateWorkspace(const Guid& factory, std::string_view path) { return Create(factory, path, true); }

ComPtr<IWorkspace> CreateScratchWorkspace(const Guid& factory, std::string_view path) {
  return Create(factory, path, false);
}

}  // namespace kelvo
