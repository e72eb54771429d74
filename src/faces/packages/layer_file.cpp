/*
 * Keeps one map layer as a single named stream of a compound file, and offers saving and loading
 * both as free functions and as a COM object. The object's methods only check their arguments and
 * build the path; the free functions do the work and throw, and Guarded turns what they throw into
 * the HRESULT that a noexcept method must return.
 */
#include "faces/packages/layer_file.h"

#include "base/compound_file.h"
#include "base/text.h"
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
    return file.empty() ? E_INVALIDARG : Guarded([&] { return LoadLayerFile(PathOf(file)).CopyTo(layer); });
  }

  HRESULT SaveLayer(std::string_view file, int32_t documentVersion, IMapLayer* layer) noexcept override {
    if (file.empty() || !layer) return E_INVALIDARG;
    return Guarded([&] { SaveLayerFile(PathOf(file), documentVersion, layer); });
  }
};

constexpr ObjectMapEntry kLayerFileClasses[] = {EntryOf<LayerIOImpl>(kLayerIOImplClass)};
const ObjectMapRegistration kLayerFileRegistration(kLayerFileClasses);

}  // namespace

void SaveLayerFile(const path& file, int32_t documentVersion, IMapLayer* layer) {
  CompoundFile document;
  document.Create(file);
  const ComPtr<IStream> stream = document.CreateStream(kLayerStream);
  // The version is put on the stream before the object is saved, so that the save already runs
  // under it.
  ThrowIfFailed(stream->PutDocumentVersion(documentVersion));
  ThrowIfFailed(SaveObject(AsUnknown(layer), stream, false));
  document.Commit();
}

ComPtr<IMapLayer> LoadLayerFile(const path& file) {
  CompoundFile document;
  document.Open(file);
  ComPtr<IMapLayer> layer;
  if (const ComPtr<IStream> stream = document.OpenStream(kLayerStream)) ThrowIfFailed(LoadObject(stream, layer.Out()));
  // Reached when the stream is absent as well as when it loads but yields no layer.
  if (!layer) Fail(E_FAIL, Format("%s holds no layer.", file.filename().native()));
  return layer;
}

}  // namespace orvane
