#include "module/com_object.h"

#include "base/text.h"
#include "com/class_table.h"
#include "xml/namespaces.h"

namespace orvane {

HRESULT GetProgIdOf(const Guid& classId, String* progId) noexcept {
  if (!progId) return E_POINTER;
  return Guarded([&] {
    const ClassInfo* info = FindClass(classId);
    if (!info || !info->progId) return REGDB_E_CLASSNOTREG;
    *progId = info->progId;
    return S_OK;
  });
}

HRESULT SetComErrorInfo(const ClassIdentity& source, HRESULT failure, std::string_view text, const Guid& iid) noexcept {
  if (text.empty()) return failure;
  Ignore(Guarded([&] {
    ErrorInfo info{.description = String(text), .iid = iid};
    if (source.errorSource) {
      // Callers know both texts with the quotes in them.
      info.source = Format("\"%s\"", source.errorSource);
      info.helpFile = "\"Carto.hlp\"";
    }
    SetErrorInfo(std::move(info));
    return S_OK;
  }));
  return failure;
}

HRESULT DocumentVersionSupport::SupportsVersion(int32_t version, bool* supported) noexcept {
  if (!supported) return E_POINTER;
  *supported = version >= Identity().minimumVersion;
  return S_OK;
}

HRESULT DocumentVersionSupport::ConvertForVersion(int32_t, IUnknown** substitute) noexcept {
  if (!substitute) return E_POINTER;
  *substitute = nullptr;
  return S_OK;
}

HRESULT DocumentVersionSupport::GetMinimumNamespace(String* xmlNamespace) noexcept {
  if (!xmlNamespace) return E_POINTER;
  return Guarded([&] {
    *xmlNamespace = NamespaceOf(Identity().minimumVersion);
    return S_OK;
  });
}

}  // namespace orvane
