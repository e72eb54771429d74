#include "sync/packages/layer_file.h"

#include "base/compound_file.h"
#include "base/text.h"
#include "com/error_info.h"
#include "com/persist.h"
#include "module/com_object.h"
#include "module/object_map.h"

namespace orvane {
namespace {

constexpr char kLayerStream[] = "Layer";

class LayerIOImpl final : public ComObject<ILayerIOImpl> {
 public:
  const ClassIdentity& Identity() const noexcept override { return kLayerIOImplClass; }

  HRESULT LoadLayer(std::string_view file, IMapLayer** layer) noexcept override {
    if (!layer) return E_POINTER;
    *layer = nullptr;
    return file.empty() ? E_INVALIDARG : Guarded([&] { return LoadLayerFile(PathOf(file), layer); });
  }

  HRESULT SaveLayer(std::string_view file, int32_t documentVersion, IMapLayer* layer) noexcept override {
    if (file.empty() || !layer) return E_INVALIDARG;
    return Guarded([&] { return SaveLayerFile(PathOf(file), documentVersion, layer); });
  }
};

constexpr ObjectMapEntry kClasses[] = {EntryOf<LayerIOImpl>(kLayerIOImplClass)};
const ObjectMapRegistration kRegistration(kClasses);

}  // namespace

HRESULT SaveLayerFile(const path& file, int32_t documentVersion, IMapLayer* layer) {
  CompoundFile document;
  ComPtr<IStream> stream;
  document.Create(file);
  RETURN_IF_FAILED(document.CreateStream(kLayerStream, stream.Out()));
  RETURN_IF_FAILED(stream->PutDocumentVersion(documentVersion));
  RETURN_IF_FAILED(SaveObject(layer, stream, false));
  return document.Commit();
}

HRESULT LoadLayerFile(const path& file, IMapLayer** layer) {
  CompoundFile document;
  ComPtr<IStream> stream;
  RETURN_IF_FAILED(document.Open(file));
  RETURN_IF_FAILED(document.OpenStream(kLayerStream, stream.Out()));
  if (stream) RETURN_IF_FAILED(LoadObject(stream, layer));
  return stream && *layer ? S_OK : Refuse(E_FAIL, Format("%s holds no layer.", file.filename().native()));
}

}  // namespace orvane
