#include "model.h"

#include <assimp/GltfMaterial.h>
#include <assimp/SceneCombiner.h>
#include <assimp/config.h>
#include <assimp/postprocess.h>
#include <assimp/scene.h>

#include <algorithm>
#include <assimp/Exporter.hpp>
#include <cmath>
#include <filesystem>
#include <memory>
#include <stdexcept>

#include "given_files.h"

namespace kelvo::models {
namespace {

constexpr unsigned kSteps =
    aiProcess_ValidateDataStructure | aiProcess_Triangulate | aiProcess_GlobalScale | aiProcess_EmbedTextures;

using Box = std::array<double, 6>;

void Include(const aiVector3t<double>& vertex, Box* box) {
  for (unsigned axis = 0; axis < 3; ++axis) {
    if (!std::isfinite(vertex[axis])) throw std::runtime_error("The model has a vertex that is no number.");
    (*box)[axis] = std::min((*box)[axis], vertex[axis]);
    (*box)[axis + 3] = std::max((*box)[axis + 3], vertex[axis]);
  }
}

void Include(const aiScene& scene, const aiNode& node, const aiMatrix4x4t<double>& ofParent, Box* box) {
  const aiMatrix4x4t<double> place = ofParent * static_cast<aiMatrix4x4t<double>>(node.mTransformation);
  for (const unsigned index : std::span(node.mMeshes, node.mNumMeshes)) {
    const aiMesh& mesh = *scene.mMeshes[index];
    for (const aiVector3D& vertex : std::span(mesh.mVertices, mesh.mNumVertices)) {
      Include(place * aiVector3t<double>(vertex.x, vertex.y, vertex.z), box);
    }
  }
  for (const aiNode* child : std::span(node.mChildren, node.mNumChildren)) Include(scene, *child, place, box);
}

// Those that were found are part of the scene by now. Any other leaves its surface blank without a word. Materials that
// no surface has may come from a library for many models.
void RequirePictures(const aiScene& scene) {
  for (const aiMesh* mesh : std::span(scene.mMeshes, scene.mNumMeshes)) {
    if (mesh->mMaterialIndex >= scene.mNumMaterials) continue;
    const aiMaterial* material = scene.mMaterials[mesh->mMaterialIndex];
    for (unsigned kind = aiTextureType_DIFFUSE; kind < AI_TEXTURE_TYPE_MAX; ++kind) {
      const auto type = static_cast<aiTextureType>(kind);
      for (unsigned i = 0; i < material->GetTextureCount(type); ++i) {
        aiString name;
        if (material->GetTexture(type, i, &name) != AI_SUCCESS || name.length == 0) continue;
        if (scene.GetEmbeddedTexture(name.C_Str())) continue;
        throw std::runtime_error(std::string("The picture '") + name.C_Str() + "' of the model is missing.");
      }
    }
  }
}

// OBJ cannot hold pictures, so they become files beside it.
void UnpackTextures(aiScene& scene, const std::string& stem, std::vector<MadeFile>* made) {
  std::vector<std::string> names;
  for (const aiTexture* texture : std::span(scene.mTextures, scene.mNumTextures)) {
    if (texture->mHeight != 0) throw std::runtime_error("A texture of the model is no picture file.");
    names.push_back(stem + "_" + std::to_string(names.size()) + "." + texture->achFormatHint);
    made->push_back({names.back(), std::string(reinterpret_cast<const char*>(texture->pcData), texture->mWidth)});
  }
  for (aiMaterial* material : std::span(scene.mMaterials, scene.mNumMaterials)) {
    for (unsigned kind = aiTextureType_DIFFUSE; kind <= AI_TEXTURE_TYPE_MAX; ++kind) {
      aiString name;
      if (material->GetTexture(static_cast<aiTextureType>(kind), 0, &name) != AI_SUCCESS) continue;
      const int index = scene.GetEmbeddedTextureAndIndex(name.C_Str()).second;
      if (index < 0) continue;
      name.Set(names[index]);
      material->AddProperty(&name, AI_MATKEY_TEXTURE(kind, 0));
    }
  }
}

// Some readers give the transparency in the colour, some as the opacity, some twice. Of the opacity the versions of the
// writer of glTF make different things.
void TellTransparencyOnce(aiScene& scene) {
  for (aiMaterial* material : std::span(scene.mMaterials, scene.mNumMaterials)) {
    float opacity = 1;
    if (material->Get(AI_MATKEY_OPACITY, opacity) != AI_SUCCESS || opacity == 1) continue;
    const auto settle = [&](const char* key, unsigned type, unsigned index) {
      aiColor4D color;
      if (material->Get(key, type, index, color) != AI_SUCCESS) return;
      color.a = opacity;
      material->AddProperty(&color, 1, key, type, index);
    };
    settle(AI_MATKEY_BASE_COLOR);
    settle(AI_MATKEY_COLOR_DIFFUSE);
    material->RemoveProperty(AI_MATKEY_OPACITY);
    // A model that was glTF says itself whether its colours count as transparent.
    aiString mode("BLEND");
    if (material->Get(AI_MATKEY_GLTF_ALPHAMODE, mode) != AI_SUCCESS) {
      material->AddProperty(&mode, AI_MATKEY_GLTF_ALPHAMODE);
    }
  }
}

// FBX counts in centimetres unless it says otherwise.
void DeclareMetres(aiScene& scene) {
  if (!scene.mMetaData) scene.mMetaData = new aiMetadata;
  scene.mMetaData->Add("UnitScaleFactor", 100.0);
}

// assimp pads a texture that needs no padding with four signs, and crashes when it reads that.
void MendBase64(std::string* fbx) {
  constexpr std::string_view kPadded = "====\"";
  for (size_t at = 0; (at = fbx->find(kPadded, at)) != fbx->npos;) fbx->replace(at, kPadded.size(), "\"");
}

}  // namespace

Model::Model(std::span<const BundleEntry> files) {
  m_importer.SetIOHandler(new GivenFiles(files));
  // Else a model without a surface gets one made up from its nodes.
  m_importer.SetPropertyBool(AI_CONFIG_IMPORT_NO_SKELETON_MESHES, true);
  m_scene = m_importer.ReadFile(std::string(files.front().name), kSteps);
  if (!m_scene) throw std::runtime_error(std::string("The model cannot be read: ") + m_importer.GetErrorString());
  RequirePictures(*m_scene);
}

Box Model::Bounds() const {
  Box box = {HUGE_VAL, HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL, -HUGE_VAL};
  if (m_scene->mRootNode) Include(*m_scene, *m_scene->mRootNode, {}, &box);
  if (box[0] > box[3]) throw std::runtime_error("The model has no vertex.");
  return box;
}

void Model::Export(const std::string& exporter, const std::string& name, std::vector<MadeFile>* made) const {
  aiScene* copy = nullptr;
  Assimp::SceneCombiner::CopyScene(&copy, m_scene);
  const std::unique_ptr<aiScene> scene(copy);
  std::vector<MadeFile> textures;
  if (exporter == "obj") UnpackTextures(*scene, std::filesystem::path(name).stem(), &textures);
  if (exporter == "fbxa") DeclareMetres(*scene);
  if (exporter.starts_with("gl")) TellTransparencyOnce(*scene);

  Assimp::Exporter writer;
  Assimp::ExportProperties properties;
  properties.SetPropertyString(AI_CONFIG_EXPORT_BLOB_NAME, name);
  const aiExportDataBlob* file = writer.ExportToBlob(scene.get(), exporter, 0, &properties);
  if (!file) throw std::runtime_error(name + " cannot be written: " + writer.GetErrorString());
  for (; file; file = file->next) {
    // The textures of COLLADA come with a folder that the model does not name.
    made->push_back({std::filesystem::path(file->name.C_Str()).filename(),
                     std::string(static_cast<const char*>(file->data), file->size)});
    if (exporter == "fbxa") MendBase64(&made->back().bytes);
  }
  std::ranges::move(textures, std::back_inserter(*made));
}

}  // namespace kelvo::models
