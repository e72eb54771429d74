/*
 * Keeps the classes known to the process in a table, and the libraries that provide others in a
 * file. CreateObject looks in the table and, for an unknown id, loads the library that the file
 * names; its static registrations fill the table through AddClasses, and the lookup is repeated. A
 * shared mutex guards the table, while RegisterLibrary rewrites the file under a lock on its
 * folder.
 */
#include "com/class_table.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/file.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>
#include <vector>

#include "com/file_handle.h"
#include "com/stream.h"

namespace kelvo {

namespace {

struct ClassTable {
  std::shared_mutex mutex;
  std::unordered_map<Guid, const ClassInfo*> byId;
  // Leads to an id rather than to a row, so a later row with the same id is found by the XML type
  // too. The keys view the rows' own texts.
  std::unordered_map<std::string_view, Guid> byXmlType;
};

// Never destroyed: libraries add to it while they load, and workers may still create objects at exit.
ClassTable& Table() {
  static ClassTable* table = new ClassTable;
  return *table;
}

// A line of the file of registered classes: class id, ProgID and library, with tabs between them.
struct RegisteredClass {
  Guid id;
  String progId;
  String library;
};

std::filesystem::path RegisterFile() { return DataFolder() / "classes"; }

std::vector<RegisteredClass> ReadRegister() {
  std::vector<RegisteredClass> classes;
  std::error_code error;
  if (!std::filesystem::exists(RegisterFile(), error)) return classes;
  const String content = ReadRest(OpenFile(RegisterFile().native()));
  for (std::string_view rest = content; !rest.empty();) {
    const std::string_view line = rest.substr(0, rest.find('\n'));
    rest.remove_prefix(std::min(rest.size(), line.size() + 1));
    // Without any tab, first + 1 wraps to 0 and the second search fails as well, so the line is
    // skipped below. Tabs after the second belong to the library's path.
    const size_t first = line.find('\t'), second = line.find('\t', first + 1);
    const std::optional<Guid> id = GuidOf(line.substr(0, first));
    if (!id || second == line.npos) continue;
    classes.push_back({*id, String(line.substr(first + 1, second - first - 1)), String(line.substr(second + 1))});
  }
  return classes;
}

void WriteRegister(std::span<const RegisteredClass> classes) {
  String content;
  for (const RegisteredClass& row : classes)
    content += GuidText(row.id) + '\t' + row.progId + '\t' + row.library + '\n';
  const ComPtr<IStream> file = CreateFile(RegisterFile().native());
  ThrowIfFailed(WriteBytes(file, content));
  // Only here does the new file take the old one's place, so ReadRegister, which
  // LoadRegisteredLibrary calls without a lock, finds either the old lines or the new ones.
  ThrowIfFailed(file->Commit());
}

void ReplaceLibrary(std::string_view library, std::span<const ClassInfo> classes) {
  std::error_code error;
  if (!classes.empty()) std::filesystem::create_directories(DataFolder(), error);
  // The folder is locked, not the file, which is replaced by another.
  const FileHandle folder(open(DataFolder().c_str(), O_RDONLY | O_CLOEXEC));
  // Held until the handle closes at the end of the function. Otherwise two processes could both
  // read the old rows, and the later writer would drop the other's.
  if (folder) flock(folder.Get(), LOCK_EX);

  std::vector<RegisteredClass> rows = ReadRegister();
  const size_t removed = std::erase_if(rows, [&](const RegisteredClass& row) { return row.library == library; });
  // With nothing to take out or add, the file is neither rewritten nor created.
  if (removed == 0 && classes.empty()) return;
  for (const ClassInfo& info : classes) rows.push_back({info.id, info.progId ? info.progId : "", String(library)});
  WriteRegister(rows);
}

// A library adds its classes while it loads, and stays for good since the table points into it. False when none has the
// class.
bool LoadRegisteredLibrary(const Guid& classId) {
  const std::vector<RegisteredClass> rows = ReadRegister();
  // Searched from the end because ReplaceLibrary appends: of several libraries with one class, the
  // last registered counts.
  const auto row = std::find_if(rows.rbegin(), rows.rend(), [&](const auto& known) { return known.id == classId; });
  if (row == rows.rend()) return false;
  if (!dlopen(row->library.c_str(), RTLD_NOW | RTLD_NODELETE)) Fail(REGDB_E_CLASSNOTREG, dlerror());
  return true;
}

}  // namespace

void AddClasses(std::span<const ClassInfo> classes) {
  ClassTable& table = Table();
  const std::unique_lock lock(table.mutex);
  for (const ClassInfo& info : classes) {
    table.byId[info.id] = &info;
    if (info.xmlType && *info.xmlType) table.byXmlType[info.xmlType] = info.id;
  }
}

const ClassInfo* FindClass(const Guid& id) {
  ClassTable& table = Table();
  const std::shared_lock lock(table.mutex);
  const auto found = table.byId.find(id);
  return found == table.byId.end() ? nullptr : found->second;
}

const ClassInfo* FindClassByXmlType(std::string_view xmlType) {
  ClassTable& table = Table();
  const std::shared_lock lock(table.mutex);
  const auto found = table.byXmlType.find(xmlType);
  return found == table.byXmlType.end() ? nullptr : table.byId.at(found->second);
}

HRESULT CreateObject(const Guid& classId, const Guid& iid, void** object) noexcept {
  if (!object) return E_POINTER;
  *object = nullptr;
  return Guarded([&] {
    const ClassInfo* info = FindClass(classId);
    // The table must not be locked here, since the loading library locks it exclusively in
    // AddClasses.
    if (!info && LoadRegisteredLibrary(classId)) info = FindClass(classId);
    return info && info->create ? info->create(iid, object) : REGDB_E_CLASSNOTREG;
  });
}

HRESULT RegisterLibrary(std::string_view path, std::span<const ClassInfo> classes) {
  if (path.empty() || path.find('\n') != path.npos) return E_INVALIDARG;
  return Failed(Guarded([&] { ReplaceLibrary(path, classes); })) ? SELFREG_E_CLASS : S_OK;
}

std::filesystem::path DataFolder() {
  constexpr std::pair<const char*, const char*> kPlaces[] = {
      {"KELVO_DATA", ""}, {"XDG_DATA_HOME", "/kelvo"}, {"HOME", "/.local/share/kelvo"}};
  for (const auto& [variable, below] : kPlaces) {
    // A variable that is set but empty counts as unset.
    if (const char* value = std::getenv(variable); value && *value) return String(value) + below;
  }
  return "/var/lib/kelvo";
}

}  // namespace kelvo
