#pragma once

#include <cstdint>
#include <string_view>

#include "com/unknown.h"

// Bytes in memory and in files behind one interface.
namespace kelvo {

class Variant;

enum class SeekFrom { start, position, end };

inline constexpr int32_t kCurrentDocumentVersion = 370;

// Bytes with a position, and the document version that they are written for.
struct IStream : IUnknown {
  static constexpr Guid kIids[] = {"0000000C-0000-0000-C000-000000000046"_guid,
                                   "18A45BA7-1266-11D1-86AD-0000F8751720"_guid,
                                   "ECC43C55-0148-4EC1-BF87-B9A183C5DC98"_guid};

  // Fewer bytes only at the end; 0 and S_OK behind it.
  virtual HRESULT Read(void* buffer, uint32_t size, uint32_t* read) noexcept = 0;
  // All or a failure.
  virtual HRESULT Write(const void* data, uint32_t size, uint32_t* written = nullptr) noexcept = 0;
  virtual HRESULT Seek(int64_t offset, SeekFrom from, uint64_t* position = nullptr) noexcept = 0;
  virtual HRESULT GetSize(uint64_t* size) noexcept = 0;
  // Makes a written file complete and visible; nothing can be written to it afterwards.
  virtual HRESULT Commit() noexcept = 0;
  virtual HRESULT GetDocumentVersion(int32_t* version) noexcept = 0;
  virtual HRESULT PutDocumentVersion(int32_t version) noexcept = 0;
};

// Also the value of a blob column. Answers IClone and IPersistStream.
struct IMemoryStream : Extends<IStream> {
  static constexpr Guid kIids[] = {"BC92995F-E736-11D0-9A93-080009EC734B"_guid,
                                   "5CE09F2C-9C93-4A3B-83AD-E12FB6A67AD4"_guid,
                                   "68F0AB65-E2B7-40D8-AA3B-3B7764607DD3"_guid};

  // The content in place, whatever the position.
  virtual std::string_view Bytes() noexcept = 0;
  virtual HRESULT GetVariant(Variant* bytes) noexcept = 0;
  // Capacity, never content.
  virtual HRESULT Reserve(uint64_t size) noexcept = 0;
};

inline constexpr Guid kMemoryStreamClass = "BC929960-E736-11D0-9A93-080009EC734B"_guid;

// With this content, at position 0.
ComPtr<IMemoryStream> CreateMemoryStream(String bytes = {});

// For reading; others may read and write the file meanwhile.
ComPtr<IStream> OpenFile(std::string_view path);
// For writing, with missing folders made. The file appears under its name with Commit; released without, it vanishes
// and an older one stays as it was.
ComPtr<IStream> CreateFile(std::string_view path);

HRESULT WriteBytes(IStream* stream, std::string_view bytes) noexcept;
// From the position to the end.
String ReadRest(IStream* stream);

inline constexpr HRESULT E_FILE_NOT_FOUND = ResultOf(0x80070002);

// An errno as HRESULT (0x8007...). The error text names the file without its folder, since clients may read it.
HRESULT FileFailure(int errorNumber, std::string_view path) noexcept;

}  // namespace kelvo
