/*
 * Makes the classes of this module's layers, rows and values known by listing them in one constant
 * table and handing it to a registration object at namespace scope.
 */
#include "faces/layer_object.h"
#include "faces/service_info.h"
#include "faces/value_faces.h"

namespace orvane {

namespace {

// One C++ type can stand behind two classes: LayerObject and StoredObject<DataObject> have two
// entries each, told apart by the class constant and the second template argument. EntryOfValue is
// given nothing but the type, so all else about the class has to follow from that type.
constexpr ObjectMapEntry kValueClasses[] = {
    EntryOf<LayerObject>(kGraphicFeatureLayerClass),
    EntryOf<LayerObject, OrvaneLayerType::Table>(kDataObjectTableClass),
    EntryOf<OrvaneInfo>(kOrvaneInfoClass),
    EntryOf<StoredObject<DataObject>, ObjectState::DataObject>(kDataObjectClass),
    EntryOf<StoredObject<DataObject>, ObjectState::Feature>(kGraphicFeatureClass),
    EntryOfValue<DataObjectArray>(),
    EntryOfValue<GraphicFeatures>(),
    EntryOfValue<DataObjects>(),
    EntryOfValue<DataObjectGroup>(),
    EntryOfValue<DataObjectGroupArray>(),
    EntryOfValue<DataObjectGroups>(),
    EntryOfValue<PropertyInfo>(),
    EntryOfValue<PropertyInfos>(),
    EntryOfValue<TemplateInfo>(),
    EntryOfValue<TemplateInfos>(),
    EntryOfValue<DomainInfo>(),
    EntryOfValue<DataObjectType>(),
    EntryOfValue<DataObjectTypes>(),
    EntryOfValue<EditResult>(),
    EntryOfValue<EditResults>(),
    EntryOfValue<TableEdit>(),
    EntryOfValue<TableEdits>(),
    EntryOfValue<TableEditResult>(),
    EntryOfValue<TableEditResults>(),
    EntryOfValue<SplitEdit>(),
    EntryOfValue<DivideEdit>(),
    EntryOfValue<CombineEdit>(),
    EntryOfValue<DeleteAssociationEdit>(),
    EntryOfValue<AttachmentEditsResults>(),
    EntryOfValue<AssetMapsEditsResults>(),
    EntryOfValue<ServiceDataOptions>(),
    EntryOfValue<ServiceData>(),
    EntryOfValue<TableIdentity>(),
    EntryOfValue<TableIdentities>(),
    EntryOfValue<ZRNTableDescription>(),
    EntryOfValue<ZRNTableDescriptions>(),
    EntryOfValue<ZRNReplicaDescription>(),
    EntryOfValue<GFLayerTableDataMapping>(),
    EntryOfValue<GFLayerTableDataMappings>(),
    EntryOfValue<DataObjectTables>(),
    EntryOfValue<GraphicFeatureLayers>(),
};
// Nothing refers to this object by name; constructing it is its whole use. The table is constexpr,
// so it is complete before any constructor at namespace scope runs.
const ObjectMapRegistration kValueRegistration(kValueClasses);

}  // namespace

}  // namespace orvane
