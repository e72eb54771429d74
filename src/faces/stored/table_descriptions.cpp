// Names and descriptions of layers and tables in streams and XML.

#include "faces/value_faces.h"
#include "json/vocabulary.h"

namespace orvane {

namespace {

// Whatever is not the full model is the simple one.
struct AsModelName : AsCodeText<modelTypes, E_FAIL> {
  static HRESULT Unpack(const String& text, ModelType* type) {
    const std::optional<int32_t> code = CodeOfNoCase(modelTypes, text);
    *type = code ? static_cast<ModelType>(*code) : ModelType::Simple;
    return S_OK;
  }
};

constexpr ValueMember kTableIdentityMembers[] = {
    MemberOf<&TableIdentity::id>("ID"),
    MemberOf<&TableIdentity::name>("Name"),
};

constexpr ValueMember kTableDescriptionMembers[] = {
    MemberOf<&ZRNTableDescription::definitionExpression>("DefinitionExpression").UnlessEmpty(),
    MemberOf<&ZRNTableDescription::id>("ID"),
};

constexpr ValueMember kReplicaDescriptionMembers[] = {
    ObjectMember<&ZRNReplicaDescription::tableDescriptions>("TableDescriptions"),
    MemberOf<&ZRNReplicaDescription::queryGeometry>("QueryGeometry").Of("Geometry"),
    MemberOf<&ZRNReplicaDescription::singleGeneration, AsVariantBool, AsIs>("SingleGeneration"),
    MemberOf<&ZRNReplicaDescription::modelType, AsIs, AsModelName>("ModelType"),
};

constexpr ValueMember kMappingMembers[] = {
    MemberOf<&GFLayerTableDataMapping::datasetName>("DatasetName"),
    MemberOf<&GFLayerTableDataMapping::layerOrTableName>("LayerOrTableName"),
    MemberOf<&GFLayerTableDataMapping::layerOrTableId>("LayerOrTableID").Since(2, 5),
};
constexpr int16_t kMappingVersions[] = {-1, -1, -1, -1, 1, 2};

}  // namespace

}  // namespace orvane

using namespace orvane;

constinit const ValueType ValueTraits<TableIdentity>::kType = ValueTypeOf<TableIdentity>(kTableIdentityMembers);
constinit const ValueType ValueTraits<ZRNTableDescription>::kType =
    ValueTypeOf<ZRNTableDescription>(kTableDescriptionMembers);
constinit const ValueType ValueTraits<ZRNReplicaDescription>::kType =
    ValueTypeOf<ZRNReplicaDescription>(kReplicaDescriptionMembers);
constinit const ValueType ValueTraits<GFLayerTableDataMapping>::kType =
    ValueTypeOf<GFLayerTableDataMapping>(kMappingMembers, kMappingVersions);
