#pragma once

#include "module/class_identity.h"
#include "module/data_object.h"
#include "module/service_data.h"
#include "module/table_descriptions.h"
#include "module/table_edit.h"
#include "module/template_info.h"
#include "xml/value_object.h"

// Who the classes of the value structs are. `Face` is what a client asks for; kIids lead to the struct itself, and
// where a class has no id for that, its class id serves.
namespace orvane {

struct IDataObjectArray;
struct IDataObjectGroup;
struct IDataObjectGroupArray;
struct IDataObjectGroups;
struct IDataObjectTables;
struct IDataObjectType;
struct IDataObjectTypes;
struct IDataObjects;
struct IDomainInfo;
struct IEditResult;
struct IEditResults;
struct IGFLayerTableDataMapping;
struct IGFLayerTableDataMappings;
struct IGraphicFeature;
struct IGraphicFeatureLayers;
struct IGraphicFeatures;
struct IPropertyInfo;
struct IPropertyInfos;
struct IServiceData;
struct IServiceDataOptions;
struct ITableEdit;
struct ITableEditResult;
struct ITableEditResults;
struct ITableEdits;
struct ITableIdentities;
struct ITableIdentity;
struct ITemplateInfo;
struct ITemplateInfos;
struct IZRNReplicaDescription;
struct IZRNTableDescription;
struct IZRNTableDescriptions;

// The XML type of a list is "ArrayOf" and that of its elements, so its one row follows from its class. Where elements
// must answer more than their struct's first interface, kElementIid names it.
template <class Interface>
struct ListTraits {
  using Face = Interface;
  static const ValueType kType;
};

}  // namespace orvane

namespace kelvo {

template <>
struct ValueTraits<orvane::DataObject> {
  using Face = orvane::IGraphicFeature;
  static constexpr Guid kFeatureIid = "B846F66C-1C5B-41D4-9355-D6D59431A85B"_guid;
  static constexpr Guid kIids[] = {"96A71B0E-16FD-441A-B760-50B9EE4A8843"_guid};
  static const ValueType kType;

  static const orvane::ClassIdentity& ClassOf(const orvane::DataObject& object) {
    return object.IsFeature() ? orvane::kGraphicFeatureClass : orvane::kDataObjectClass;
  }
  static bool Answers(const orvane::DataObject& object, const Guid& iid) {
    return object.IsFeature() || iid != kFeatureIid;
  }
};

template <>
struct ValueTraits<orvane::DataObjectArray> : orvane::ListTraits<orvane::IDataObjectArray> {
  static constexpr orvane::ClassIdentity kClass = {"24E001B9-BFB0-4D5E-B8C1-EC954D9FB85A"_guid, "DataObjectArray",
                                                   "ArrayOfDataObject"};
  static constexpr Guid kIids[] = {kClass.id};
};

template <>
struct ValueTraits<orvane::GraphicFeatures> : orvane::ListTraits<orvane::IGraphicFeatures> {
  static constexpr orvane::ClassIdentity kClass = {"DE67889D-D193-458C-80A1-79666C23C87B"_guid, "GraphicFeatures",
                                                   "ArrayOfGraphicFeature"};
  static constexpr Guid kIids[] = {kClass.id};
  static constexpr Guid kElementIid = ValueTraits<orvane::DataObject>::kFeatureIid;
};

template <>
struct ValueTraits<orvane::DataObjects> {
  using Face = orvane::IDataObjects;
  static constexpr Guid kIids[] = {"72FAACF4-789A-46FF-B2FE-B5DC77F4F2B5"_guid};
  static constexpr orvane::ClassIdentity kClass = {"873A22BF-D7F4-4348-991A-8D5CB0909164"_guid, "DataObjects",
                                                   "DataObjects", "kelvoCarto.DataObjects"};
  static const ValueType kType;
  static constexpr bool kAbsentMeansNull = true;
};

template <>
struct ValueTraits<orvane::DataObjectGroup> {
  using Face = orvane::IDataObjectGroup;
  static constexpr Guid kIids[] = {"8C665633-398E-4D4F-804E-E71B11115A86"_guid, IidOf<INoPersistInMireloDocument>()};
  static constexpr orvane::ClassIdentity kClass = {"63A0F726-0151-4507-A64A-2498DD8C7E60"_guid, "DataObjectGroup",
                                                   "DataObjectGroup", "kelvoCarto.DataObjectGroup"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::DataObjectGroupArray> : orvane::ListTraits<orvane::IDataObjectGroupArray> {
  static constexpr orvane::ClassIdentity kClass = {"3DDB0FC2-C96F-4518-8DCB-80B2213780B9"_guid, "DataObjectGroupArray",
                                                   "ArrayOfDataObjectGroup"};
  static constexpr Guid kIids[] = {kClass.id};
};

template <>
struct ValueTraits<orvane::DataObjectGroups> {
  using Face = orvane::IDataObjectGroups;
  static constexpr Guid kIids[] = {"44709521-5D77-41D2-A73B-AFB032843758"_guid};
  static constexpr orvane::ClassIdentity kClass = {"D3395657-A678-4037-98C7-0EFE9E8B517C"_guid, "DataObjectGroups",
                                                   "DataObjectGroups", "kelvoCarto.DataObjectGroups"};
  static const ValueType kType;
  static constexpr bool kAbsentMeansNull = true;
};

template <>
struct ValueTraits<orvane::PropertyInfo> {
  using Face = orvane::IPropertyInfo;
  static constexpr Guid kIids[] = {"C2ED8309-66A0-47D6-B2E4-FEC1EC990334"_guid};
  static constexpr orvane::ClassIdentity kClass = {"749E6643-A33C-4E14-AE37-3BB51282546A"_guid, "PropertyInfo",
                                                   "PropertyInfo", "kelvoCarto.PropertyInfo"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::PropertyInfos> : orvane::ListTraits<orvane::IPropertyInfos> {
  static constexpr orvane::ClassIdentity kClass = {"1D8936B7-C589-4140-8F7B-40DD8B17EDA5"_guid, "PropertyInfos",
                                                   "ArrayOfPropertyInfo"};
  static constexpr Guid kIids[] = {kClass.id};
};

template <>
struct ValueTraits<orvane::TemplateInfo> {
  using Face = orvane::ITemplateInfo;
  static constexpr Guid kIids[] = {"B57E90E0-022A-463B-9641-FC7D5E1680A5"_guid};
  static constexpr orvane::ClassIdentity kClass = {"20A9425A-D861-45C6-959B-32FDFD45651D"_guid, "TemplateInfo",
                                                   "TemplateInfo", "kelvoCarto.TemplateInfo"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::TemplateInfos> : orvane::ListTraits<orvane::ITemplateInfos> {
  static constexpr orvane::ClassIdentity kClass = {"17763802-34AD-4317-AE77-F3D8B174D74E"_guid, "TemplateInfos",
                                                   "ArrayOfTemplateInfo"};
  static constexpr Guid kIids[] = {kClass.id};
};

template <>
struct ValueTraits<orvane::DomainInfo> {
  using Face = orvane::IDomainInfo;
  static constexpr Guid kIids[] = {"8854E520-B6CF-46C1-9916-401C703010FC"_guid};
  static constexpr orvane::ClassIdentity kClass = {"59090F10-F719-4CD3-AFE8-EB9092CA978B"_guid, "DomainInfo",
                                                   "DomainInfo", "kelvoCarto.DomainInfo"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::DataObjectType> {
  using Face = orvane::IDataObjectType;
  static constexpr Guid kIids[] = {"E5B3C984-8CF6-4AF1-8681-88AB770EDD0E"_guid};
  static constexpr orvane::ClassIdentity kClass = {"13DAE93F-86F6-44B0-AA2B-F9653B4F3B3A"_guid, "DataObjectType",
                                                   "DataObjectType", "kelvoCarto.DataObjectType"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::DataObjectTypes> : orvane::ListTraits<orvane::IDataObjectTypes> {
  static constexpr orvane::ClassIdentity kClass = {"8D4C22E2-763D-4F62-9FEE-F98A76AA1A49"_guid, "DataObjectTypes",
                                                   "ArrayOfDataObjectType"};
  static constexpr Guid kIids[] = {kClass.id};
};

template <>
struct ValueTraits<orvane::EditResult> {
  using Face = orvane::IEditResult;
  static constexpr Guid kIids[] = {"CB87BD09-D6AF-4D34-B17D-9AD0B9D65974"_guid};
  static constexpr orvane::ClassIdentity kClass = {"F3FECF1B-7C05-4998-A116-0C2A32D159C4"_guid, "EditResult",
                                                   "EditResult", "kelvoCarto.EditResult"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::EditResults> : orvane::ListTraits<orvane::IEditResults> {
  static constexpr orvane::ClassIdentity kClass = {"36DFC05D-B217-45D5-BEE6-CC54DE782C68"_guid, "EditResults",
                                                   "ArrayOfEditResult"};
  static constexpr Guid kIids[] = {kClass.id};
};

template <>
struct ValueTraits<orvane::TableEdit> {
  using Face = orvane::ITableEdit;
  static constexpr Guid kIids[] = {"C0D9F7AE-872F-436F-B2C4-A47127B94858"_guid};
  static constexpr orvane::ClassIdentity kClass = {"B6E62061-7447-4CD3-9A8C-524609BD8F2F"_guid, "TableEdit",
                                                   "TableEdit", "kelvoCarto.TableEdit"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::TableEdits> : orvane::ListTraits<orvane::ITableEdits> {
  static constexpr orvane::ClassIdentity kClass = {"9803BC24-4040-4075-ADBD-9CEEC7DAD448"_guid, "TableEdits",
                                                   "ArrayOfTableEdit"};
  static constexpr Guid kIids[] = {kClass.id};
};

template <>
struct ValueTraits<orvane::TableEditResult> {
  using Face = orvane::ITableEditResult;
  static constexpr Guid kIids[] = {"716BFDD4-39B2-46E0-BF67-9F82D487D785"_guid};
  static constexpr orvane::ClassIdentity kClass = {"C45AEC7C-3331-41A8-BB55-3C7F738CEF27"_guid, "TableEditResult",
                                                   "TableEditResult", "kelvoCarto.TableEditResult"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::TableEditResults> : orvane::ListTraits<orvane::ITableEditResults> {
  static constexpr orvane::ClassIdentity kClass = {"739ABE52-66F8-483F-8034-CB44A3694DD7"_guid, "TableEditResults",
                                                   "ArrayOfTableEditResult"};
  static constexpr Guid kIids[] = {kClass.id};
};

template <>
struct ValueTraits<orvane::SplitEdit> {
  static constexpr Guid kIids[] = {"C5D2F4C2-5DBC-4C46-B7B6-959FC0B720E9"_guid};
  static constexpr orvane::ClassIdentity kClass = {"03C10A45-1616-4D09-9D7B-E2FD97506D92"_guid, "SplitEdit",
                                                   "SplitEdit"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::DivideEdit> {
  static constexpr Guid kIids[] = {"17727282-920A-42EA-838E-9A597F290F0B"_guid};
  static constexpr orvane::ClassIdentity kClass = {"16E9293C-FB98-4A5F-9236-307937BC2C79"_guid, "DivideEdit",
                                                   "DivideEdit"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::CombineEdit> {
  static constexpr Guid kIids[] = {"7182A1CD-D4CF-4572-A15D-D3D3B6EF87A3"_guid};
  static constexpr orvane::ClassIdentity kClass = {"82953E8C-753D-4070-8CEE-44A6D452B952"_guid, "CombineEdit",
                                                   "CombineEdit"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::DeleteAssociationEdit> {
  static constexpr Guid kIids[] = {"838DABEA-4022-4915-9976-D87999E1D1F6"_guid};
  static constexpr orvane::ClassIdentity kClass = {"93AD668A-2061-4897-8937-A38CF1A82BFF"_guid, "DeleteAssociationEdit",
                                                   "DeleteAssociationEdit"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::AttachmentEditsResults> {
  static constexpr Guid kIids[] = {"8CE4A455-0468-4450-B7A6-2CE3DC0B130C"_guid};
  static constexpr orvane::ClassIdentity kClass = {"B2E9CB06-8A79-47CA-B15A-3B78D8DB2C88"_guid,
                                                   "AttachmentEditsResults", nullptr,
                                                   "kelvoCarto.AttachmentEditsResults"};
};

template <>
struct ValueTraits<orvane::AssetMapsEditsResults> {
  static constexpr Guid kIids[] = {"A0619196-6419-4EC8-A3D7-735343DF0403"_guid};
  static constexpr orvane::ClassIdentity kClass = {"40D72E3A-9336-48F8-834F-C86A77E9B4AF"_guid, "AssetMapsEditsResults",
                                                   nullptr, "kelvoCarto.AssetMapsEditsResults"};
};

template <>
struct ValueTraits<orvane::ServiceDataOptions> {
  using Face = orvane::IServiceDataOptions;
  static constexpr orvane::ClassIdentity kClass = {"090E8381-11A6-4179-AA1E-488B27F53EE8"_guid, "ServiceDataOptions",
                                                   "ServiceDataOptions", "kelvoCarto.ServiceDataOptions"};
  static constexpr Guid kIids[] = {kClass.id, IidOf<INoPersistInMireloDocument>()};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::ServiceData> {
  using Face = orvane::IServiceData;
  static constexpr Guid kIids[] = {"37E25B07-CC8A-46BB-818D-2253541DBE6E"_guid};
  static constexpr orvane::ClassIdentity kClass = {"8AB29454-FF3E-47C3-AE77-6C0DD31FD853"_guid, "ServiceData",
                                                   "ServiceData", "kelvoCarto.ServiceData"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::TableIdentity> {
  using Face = orvane::ITableIdentity;
  static constexpr Guid kIids[] = {"8CD8E306-C806-4206-B18F-41E354ABE443"_guid};
  static constexpr orvane::ClassIdentity kClass = {"6B333F9A-7D86-4514-804C-0CB1CC648CD0"_guid, "TableIdentity",
                                                   "TableIdentity", nullptr, 5};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::TableIdentities> : orvane::ListTraits<orvane::ITableIdentities> {
  static constexpr orvane::ClassIdentity kClass = {"9909B72D-8258-420A-95AE-C0056B634B8B"_guid, "TableIdentities",
                                                   "ArrayOfTableIdentity", nullptr, 5};
  static constexpr Guid kIids[] = {kClass.id};
};

template <>
struct ValueTraits<orvane::ZRNTableDescription> {
  using Face = orvane::IZRNTableDescription;
  static constexpr orvane::ClassIdentity kClass = {"E9750269-AC00-482E-9AC2-8D34F853E906"_guid, "ZRNTableDescription",
                                                   "ZRNTableDescription"};
  static constexpr Guid kIids[] = {kClass.id};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::ZRNTableDescriptions> : orvane::ListTraits<orvane::IZRNTableDescriptions> {
  static constexpr orvane::ClassIdentity kClass = {"BC437A47-E43C-4FA2-86CB-7D90128E13D7"_guid, "ZRNTableDescriptions",
                                                   "ArrayOfZRNTableDescription"};
  static constexpr Guid kIids[] = {kClass.id};
};

template <>
struct ValueTraits<orvane::ZRNReplicaDescription> {
  using Face = orvane::IZRNReplicaDescription;
  static constexpr orvane::ClassIdentity kClass = {"28E79DCD-11EA-4EAA-ADE7-D7106DF9B1CF"_guid, "ZRNReplicaDescription",
                                                   "ZRNReplicaDescription"};
  static constexpr Guid kIids[] = {kClass.id};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::GFLayerTableDataMapping> {
  using Face = orvane::IGFLayerTableDataMapping;
  static constexpr Guid kIids[] = {"FB1BBC18-5597-4B13-8C15-479EABEAF798"_guid};
  static constexpr orvane::ClassIdentity kClass = {"D122D66F-F509-4B66-830F-49E26BBDC56A"_guid,
                                                   "GFLayerTableDataMapping", "GFLayerTableDataMapping",
                                                   "kelvoCarto.GFLayerTableDataMapping"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::GFLayerTableDataMappings> : orvane::ListTraits<orvane::IGFLayerTableDataMappings> {
  static constexpr orvane::ClassIdentity kClass = {"7D96E1B7-F86C-4D30-BB27-AD2F01E9FBC3"_guid,
                                                   "GFLayerTableDataMappings", "ArrayOfGFLayerTableDataMapping"};
  static constexpr Guid kIids[] = {kClass.id};
};

template <>
struct ValueTraits<orvane::DataObjectTables> : orvane::ListTraits<orvane::IDataObjectTables> {
  static constexpr orvane::ClassIdentity kClass = {"5B33000E-64D3-43B6-89CB-A6E435B9B58D"_guid, "DataObjectTables",
                                                   "ArrayOfDataObjectTable"};
  static constexpr Guid kIids[] = {kClass.id};
  static constexpr Guid kElementIid = "72EE5F8A-F039-48DA-B057-E61C7B6382DA"_guid;
};

template <>
struct ValueTraits<orvane::GraphicFeatureLayers> : orvane::ListTraits<orvane::IGraphicFeatureLayers> {
  static constexpr orvane::ClassIdentity kClass = {"92C36F80-E7CD-4A51-95B9-640BE8D4F5F2"_guid, "GraphicFeatureLayers",
                                                   "ArrayOfGraphicFeatureLayer"};
  static constexpr Guid kIids[] = {kClass.id};
  static constexpr Guid kElementIid = "D932A966-DAD8-4D0E-8807-DEAD0DAE0AAC"_guid;
};

}  // namespace kelvo
