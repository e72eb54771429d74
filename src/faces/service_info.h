#pragma once

#include "layer/orvane_info.h"
#include "module/com_object.h"

// The facts of the service as COM and SOAP callers get them.
namespace orvane {

struct IOrvaneInfo : IUnknown {
  static constexpr Guid kIids[] = {"F39468B2-CDEA-444B-9F3C-234CC561EA32"_guid,
                                   "45EE35A1-7FB4-4A1B-A9E4-67C82520848C"_guid,
                                   "E4EEFA90-AE25-4ED3-8226-23FCE72A07CB"_guid};

  virtual ServiceFacts& Facts() noexcept = 0;
};

inline constexpr ClassIdentity kOrvaneInfoClass = {"9A1BB0F2-140A-44DE-81D5-5CB502FB67FA"_guid, "OrvaneInfo",
                                                   "OrvaneInfo", nullptr, 5};

// The facts as an object. Streams and XML carry only what SOAP clients know of them.
class OrvaneInfo final : public ComObject<IOrvaneInfo, IPersistStream, IXMLSerialize, DocumentVersionSupport>,
                         public ServiceFacts {
 public:
  explicit OrvaneInfo(ServiceFacts facts = {});

  const ClassIdentity& Identity() const noexcept override { return kOrvaneInfoClass; }
  ServiceFacts& Facts() noexcept override { return *this; }

  HRESULT GetClassID(Guid* classId) noexcept override { return GetCLSID(classId); }
  HRESULT IsDirty() noexcept override { return S_OK; }
  HRESULT Load(IStream* stream) noexcept override;
  HRESULT Save(IStream* stream, bool clearDirty) noexcept override;
  HRESULT Serialize(IXMLSerializeData* data) noexcept override;
  HRESULT Deserialize(IXMLSerializeData* data) noexcept override;
};

}  // namespace orvane
