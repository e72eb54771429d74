#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string_view>

#include "com/date.h"
#include "com/unknown.h"

// Where a service keeps result files and cached answers.
namespace kelvo {

class IJSONObject;
struct IStream;

// Files under keys such as "name" or "folder/name". "..", empty parts and control characters: E_INVALIDARG.
struct IStore : IUnknown {
  static constexpr Guid kIids[] = {"8E27D3B4-61C9-4A08-B5F3-D90A47E1C62B"_guid};

  // Visible only when complete; the source stays.
  virtual HRESULT PutFile(std::string_view path, std::string_view key) noexcept = 0;
  // A failure when absent; what is written appears with the stream's Commit.
  virtual HRESULT Open(std::string_view key, bool write, IStream** stream) noexcept = 0;
  virtual HRESULT Exists(std::string_view key, bool* exists) noexcept = 0;
  // The file of that key, or all files below it; a slash at the end is allowed.
  virtual HRESULT Remove(std::string_view prefix) noexcept = 0;
  // The public URL of the root, ending in "/"; empty for a store that clients cannot reach.
  virtual String Address() = 0;
};

struct IServiceStores : IUnknown {
  static constexpr Guid kIids[] = {"52EF9536-4334-453E-8241-75CBD0F8E316"_guid};

  // Its files go after a day, except those under kDurableFolder.
  virtual HRESULT GetOutputStore(IStore** store) noexcept = 0;
};

inline constexpr char kDurableFolder[] = "DurableUrl";
// In the output folder; results lie there until they are whole.
inline constexpr char kWorkFolder[] = "_opx_work";

// `urlPath` follows the base address of the running request; empty for a private store.
ComPtr<IStore> MakeFolderStore(std::filesystem::path folder, String urlPath);

struct CacheKey {
  String service;
  String extension;
  int32_t layer = -1;
  String request;  // With all that may change the answer beside an edit.
};

struct CachedAnswer {
  String bytes;
  String contentType;
  String tag;
};

// Answers of queries, shared by all processes of the running request's host; E_UNEXPECTED outside of one.
namespace ResponseCache {

// The same for any order of members; credentials are left out.
String MakeRequestKey(IJSONObject* input, std::string_view format);
// False as soon as the answer may depend on the user, a named version or a moment.
bool IsCacheable(IJSONObject* input, std::string_view definition, bool tracksEditors, bool ownershipControl);

// Layers that are not named are switched off.
void SetLayerPolicies(std::string_view service, const std::map<int32_t, int>& secondsByLayer);
// Answers and policies.
void Forget(std::string_view service);

// `edited` is the last edit that the answer's own read has seen. Nothing when it is missing, expired or of another one.
std::optional<CachedAnswer> Get(const CacheKey& key, Moment edited);
// False for a layer that is switched off.
bool Put(const CacheKey& key, Moment edited, const CachedAnswer& answer);

// Whether nothing was edited after the HTTP date `since`; then the response properties say so. With a tag in the
// request always false: the comparison of tags decides.
bool IsNotModified(std::string_view tag, std::string_view since, Moment edited, IJSONObject* properties);
// The first whole second after the edit, and only once all edits before it are saved.
void AddLastModified(Moment edited, IJSONObject* properties);

}  // namespace ResponseCache

}  // namespace kelvo
