#include "faces/service_info.h"

#include "faces/stored/nested_members.h"
#include "json/vocabulary.h"

namespace orvane {
namespace {

constexpr int32_t kFirstDocumentWithArchivedFlag = 10;
constexpr int16_t kServiceSaveVersions[] = {-1, -1, -1, -1, -1, 3, 3, 4, 5};

using ServiceRows = RowsOf<ServiceFacts>;

// The version word of a stream does not tell whether it has this flag; that of its document does.
class ArchivedFlag final : public RowCodec {
 public:
  using RowCodec::RowCodec;

  HRESULT Save(const void* facts, IStream* stream, bool clearDirty) const override {
    int32_t document = 0;
    RETURN_IF_FAILED(stream->GetDocumentVersion(&document));
    return document >= kFirstDocumentWithArchivedFlag ? RowCodec::Save(facts, stream, clearDirty) : S_OK;
  }

  HRESULT Load(void* facts, IStream* stream) const override {
    int32_t document = 0;
    RETURN_IF_FAILED(stream->GetDocumentVersion(&document));
    if (document < kFirstDocumentWithArchivedFlag) return S_OK;
    // An old stream that nobody has told its version goes on with the initial extent.
    Guid next;
    RETURN_IF_FAILED(ReadValue(stream, &next));
    RETURN_IF_FAILED(stream->Seek(-int64_t{sizeof next}, SeekFrom::position));
    return next == kEnvelopeClassId ? S_OK : RowCodec::Load(facts, stream);
  }
};

// A name that is not known leaves the units unknown.
struct AsUnitsName {
  using Stored = String;
  static HRESULT Pack(int32_t code, String* name) {
    *name = TextOf(units, code);
    return S_OK;
  }
  static HRESULT Unpack(const String& name, int32_t* code) {
    *code = CodeOf(units, name).value_or(0);
    return S_OK;
  }
};

constexpr ArchivedFlag kArchivedFlag(ServiceRows::Plain<&ServiceFacts::hasArchivedData>("HasArchivedData"));
constexpr WrittenWhen<ServiceFacts> kZDefault([](const ServiceFacts& facts) { return facts.enableZDefaults; },
                                              ServiceRows::Plain<&ServiceFacts::zDefault>("ZDefault"));

constexpr ValueMember kServiceMembers[] = {
    ServiceRows::Plain<&ServiceFacts::copyrightText>("CopyrightText"),
    ServiceRows::Plain<&ServiceFacts::currentVersion>("CurrentVersion"),
    ServiceRows::Plain<&ServiceFacts::description>("Description"),
    ServiceRows::Plain<&ServiceFacts::documentInfo>("DocumentInfo").Of("PropertySet"),
    ServiceRows::Plain<&ServiceFacts::fullExtent>("FullExtent").Of("Envelope"),
    ServiceRows::Plain<&ServiceFacts::hasVersionedData>("HasVersionedData"),
    kArchivedFlag.Row(),
    ServiceRows::Plain<&ServiceFacts::initialExtent>("InitialExtent").Of("Envelope"),
    ServiceRows::Object<&ServiceFacts::layerIdentities>("LayerIdentities"),
    ServiceRows::Plain<&ServiceFacts::maxRecordCount>("MaxRecordCount"),
    ServiceRows::Plain<&ServiceFacts::spatialReference>("SpatialReference").Of("SpatialReference"),
    ServiceRows::Plain<&ServiceFacts::serviceDescription>("ServiceDescription"),
    ServiceRows::Plain<&ServiceFacts::supportsDisconnectedEditing>("SupportsDisconnectedEditing"),
    ServiceRows::Object<&ServiceFacts::tableIdentities>("TableIdentities"),
    ServiceRows::As<AsIs, AsUnitsName, &ServiceFacts::units>("Units"),
    ServiceRows::Plain<&ServiceFacts::enableZDefaults>("EnableZDefaults"),
    kZDefault.Row(),
    ServiceRows::Plain<&ServiceFacts::allowGeometryUpdates>("AllowGeometryUpdates"),
    ServiceRows::Plain<&ServiceFacts::allowTrueCurvesUpdates>("AllowTrueCurvesUpdates"),
    ServiceRows::Plain<&ServiceFacts::dateFieldsTimeReference>("DateFieldsTimeReference")
        .Of("TimeReference")
        .Since(4, 7),
    ServiceRows::Plain<&ServiceFacts::allowUpdateWithoutMValues>("AllowUpdateWithoutMValues").Since(5).StreamOnly(),
};
constexpr ValueType kType = {kOrvaneInfoClass.id, kOrvaneInfoClass.xmlType, kServiceMembers, kServiceSaveVersions};

ServiceFacts AsStored(ServiceFacts facts) {
  facts.supportsDisconnectedEditing |= facts.dataInGdb;
  return facts;
}

// What a reader starts from. It reads into this copy, so that a failure leaves the object as it was.
ServiceFacts BeforeReading(ServiceFacts facts) {
  facts.serviceDescription = facts.description = facts.copyrightText = {};
  facts.documentInfo = nullptr;
  facts.fullExtent = facts.initialExtent = nullptr;
  facts.spatialReference = nullptr;
  facts.tableIdentities.clear();
  facts.units = 0;
  facts.zDefault = 0;
  facts.allowGeometryUpdates = true;
  for (bool* flag : {&facts.allowTrueCurvesUpdates, &facts.hasVersionedData, &facts.hasArchivedData,
                     &facts.supportsDisconnectedEditing, &facts.enableZDefaults, &facts.allowUpdateWithoutMValues,
                     &facts.dataInGdb, &facts.mapDataSupportsSync, &facts.supportsPerLayerSync,
                     &facts.supportsPerReplicaSync, &facts.supportsBiDirectionalSyncForServer}) {
    *flag = false;
  }
  return facts;
}

}  // namespace

OrvaneInfo::OrvaneInfo(ServiceFacts facts) : ServiceFacts(std::move(facts)) {
  if (!initialExtent) initialExtent = MakeEnvelope({});
}

HRESULT OrvaneInfo::Save(IStream* stream, bool clearDirty) noexcept {
  return Guarded([&] {
    const ServiceFacts stored = AsStored(*this);
    ThrowIfFailed(SaveMembers(kType, &stored, stream, clearDirty));
  });
}

HRESULT OrvaneInfo::Load(IStream* stream) noexcept {
  return Guarded([&] {
    ServiceFacts read = BeforeReading(*this);
    ThrowIfFailed(LoadMembers(kType, &read, stream));
    Facts() = std::move(read);
  });
}

HRESULT OrvaneInfo::Serialize(IXMLSerializeData* data) noexcept {
  return Guarded([&] {
    const ServiceFacts stored = AsStored(*this);
    return WriteMembers(kType, &stored, data);
  });
}

HRESULT OrvaneInfo::Deserialize(IXMLSerializeData* data) noexcept {
  return Guarded([&] {
    ServiceFacts read = BeforeReading(*this);
    ThrowIfFailed(ReadMembers(kType, &read, data));
    if (!read.enableZDefaults) read.zDefault = 0;
    Facts() = std::move(read);
  });
}

}  // namespace orvane
