/*
 * Keeps files under one folder, addressed by keys such as "a/b.png". The file operations pass
 * their work to WithFile, which checks the key, resolves it inside the folder and turns exceptions
 * into an HRESULT, as these noexcept methods need. Only Address does without the folder.
 */
#include "base/files.h"
#include "base/text.h"
#include "base/url_text.h"
#include "com/stream.h"
#include "host/environment.h"
#include "host/stores.h"

namespace kelvo {
namespace {

class FolderStore : public Object<IStore> {
 public:
  FolderStore(path folder, String urlPath) : m_folder(std::move(folder)), m_urlPath(std::move(urlPath)) {}

  HRESULT PutFile(std::string_view source, std::string_view key) noexcept override {
    return WithFile(key, [&](const path& file) {
      CopyFileTo(source, file);
      return S_OK;
    });
  }

  HRESULT Open(std::string_view key, bool write, IStream** stream) noexcept override {
    if (!stream) return E_POINTER;
    *stream = nullptr;
    return WithFile(key,
                    [&](const path& file) { return (write ? CreateFile : OpenFile)(file.string()).CopyTo(stream); });
  }

  HRESULT Exists(std::string_view key, bool* exists) noexcept override {
    if (!exists) return E_POINTER;
    // A folder of that name counts as absent. A refused key leaves *exists as it was.
    return WithFile(key, [&](const path& file) {
      *exists = std::filesystem::is_regular_file(file);
      return S_OK;
    });
  }

  HRESULT Remove(std::string_view prefix) noexcept override {
    // The last slash would leave an empty part, which WithFile refuses: "a/b/" becomes "a/b". A
    // lone "/" becomes empty and is refused, so the store's own folder cannot be removed this way.
    if (prefix.ends_with('/')) prefix.remove_suffix(1);
    // S_FALSE is still a success code, so callers that care whether anything was removed must
    // compare with S_OK.
    return WithFile(prefix, [](const path& file) { return RemoveTree(file) ? S_OK : S_FALSE; });
  }

  String Address() override { return m_urlPath.empty() ? "" : RequestContextUrl() + m_urlPath; }

 private:
  template <class Work>
  HRESULT WithFile(std::string_view key, Work work) const noexcept {
    return Guarded([&] {
      bool isValid = !key.empty() && !HasControlCharacter(key);
      // Both slashes separate parts on every platform, so "a\..\b" fails at its middle part just
      // as "a/../b" does.
      for (const String& part : Split(key, "/\\", false, false))
        isValid &= !part.empty() && part != "." && part != "..";
      if (!isValid) Fail(E_INVALIDARG, Format("'%s' is no valid key.", key));
      return work(ResolveInside(m_folder, key));
    });
  }

  path m_folder;
  String m_urlPath;
};

}  // namespace

ComPtr<IStore> MakeFolderStore(path folder, String urlPath) {
  return Make<FolderStore>(std::move(folder), std::move(urlPath));
}

}  // namespace kelvo
