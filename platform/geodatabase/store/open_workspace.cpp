#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "base/files.h"
#include "com/error_info.h"
#include "geodatabase/preparing.h"
#include "geodatabase/store/workspace_object.h"
#include "geodatabase/untrusted_file.h"

namespace kelvo {
namespace {

constexpr std::string_view kFolderExtension = ".gdb";
constexpr std::string_view kFileExtension = ".gpkg";
constexpr std::string_view kFileInFolder = "geodatabase.gpkg";

// Absolute and without a separator at its end, so that it means the same in another process.
HRESULT Locate(const Guid& factory, std::string_view given, StoreOptions* options) {
  if (factory != kGeoPackageFactory && factory != kFolderGeodatabaseFactory) {
    return Refuse(REGDB_E_CLASSNOTREG, Format("There is no kind of workspace %s.", factory));
  }
  if (given.empty() || given.find('\0') != given.npos) return Refuse(E_INVALIDARG, "A workspace needs a path.");
  path place = std::filesystem::absolute(given).lexically_normal();
  if (!place.has_filename()) place = place.parent_path();
  options->factory = factory;
  options->path = options->file = place;
  if (factory == kFolderGeodatabaseFactory && !EndsWithNoCase(options->path, kFolderExtension)) {
    return Refuse(E_INVALIDARG, Format("The name of a geodatabase folder ends in %s.", kFolderExtension));
  }
  return S_OK;
}

HRESULT FindFile(StoreOptions* options) {
  std::vector<path> files = {options->path};
  std::error_code error;
  if (options->factory == kFolderGeodatabaseFactory) {
    files.clear();
    if (std::filesystem::is_directory(options->path, error)) files = ListFolder(options->path);
    std::erase_if(files, [](const path& file) { return !EndsWithNoCase(file.native(), kFileExtension); });
  }
  if (files.size() != 1 || !std::filesystem::is_regular_file(files[0], error)) {
    return Refuse(E_DATABASE, Format("There is no geodatabase '%s'.", path(options->path).filename().native()));
  }
  options->file = std::filesystem::canonical(files[0]);
  return S_OK;
}

const Guid& FactoryOf(std::string_view place) {
  std::error_code error;
  return std::filesystem::is_directory(place, error) ? kFolderGeodatabaseFactory : kGeoPackageFactory;
}

HRESULT Open(const Guid& factory, std::string_view place, StoreOptions options, IWorkspace** workspace) {
  RETURN_IF_FAILED(Locate(factory, place, &options));
  RETURN_IF_FAILED(FindFile(&options));
  std::shared_ptr<Store> store;
  RETURN_IF_FAILED(Store::Open(options, &store));
  return store->At({}).CopyTo(workspace);
}

// Whoever makes the file or the folder first has it.
HRESULT ClaimPlace(StoreOptions* options) {
  const path place = options->path;
  CreateFolder(place.parent_path());
  const auto refuse = [&](int reason) {
    return Refuse(E_DATABASE, Format("'%s' cannot be created: %s.", place.filename().native(), std::strerror(reason)));
  };
  if (options->factory == kFolderGeodatabaseFactory) {
    if (mkdir(place.c_str(), 0777) != 0) return refuse(errno);
    options->file = place / kFileInFolder;
  }
  const int file = open(options->file.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0666);
  if (file < 0) return refuse(errno);
  close(file);
  options->file = std::filesystem::canonical(options->file);
  return S_OK;
}

HRESULT Create(const Guid& factory, std::string_view place, bool durable, IWorkspace** workspace) {
  return GuardedOut(workspace, [&] {
    StoreOptions options;
    options.create = true;
    options.durable = durable;
    RETURN_IF_FAILED(Locate(factory, place, &options));
    RETURN_IF_FAILED(ClaimPlace(&options));
    std::shared_ptr<Store> store;
    const HRESULT created = Guarded([&] { return Store::Open(options, &store); });
    if (Succeeded(created)) return store->At({}).CopyTo(workspace);
    std::error_code ignored;
    std::filesystem::remove_all(options.path, ignored);
    return created;
  });
}

}  // namespace

HRESULT OpenWorkspace(const Guid& factory, std::string_view path, IWorkspace** workspace) {
  return GuardedOut(workspace,
                    [&] { return Open(factory == kNullGuid ? FactoryOf(path) : factory, path, {}, workspace); });
}

HRESULT OpenUntrustedWorkspace(std::string_view path, IWorkspace** workspace) {
  return GuardedOut(workspace, [&] { return Open(FactoryOf(path), path, {.untrusted = true}, workspace); });
}

HRESULT OpenWorkspaceAlone(std::string_view path, IWorkspace** workspace) {
  const HRESULT opened = GuardedOut(workspace, [&] { return Open(FactoryOf(path), path, {.alone = true}, workspace); });
  if (opened != E_DATA_LOCKED) return opened;
  return Refuse(opened, "The file is in use. Stop the server or close the program that has it open.");
}

HRESULT CreateWorkspace(const Guid& factory, std::string_view path, IWorkspace** workspace) {
  return Create(factory, path, true, workspace);
}

HRESULT CreateScratchWorkspace(const Guid& factory, std::string_view path, IWorkspace** workspace) {
  return Create(factory, path, false, workspace);
}

}  // namespace kelvo
