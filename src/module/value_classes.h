/*
 * Ties value structs to their COM identities, so that generic code can wrap a struct as an object
 * for a caller and get the struct back. That code picks a specialisation by the C++ type at
 * compile time, and takes from it the interface ids, the class identity and the layout for streams
 * and XML. The layouts are only declared here and are defined in source files. Ids and names are
 * the contract with callers and must stay as they are, while the C++ structs may be renamed.
 */
#pragma once

#include "module/data_object.h"
#include "module/service_data.h"
#include "module/table_descriptions.h"
#include "module/table_edit.h"
#include "module/template_info.h"
#include "module/value_object.h"

// The classes and interfaces of the value structs. Include it where they cross to COM and SOAP callers:
// `ToObject(std::move(results))` and `ValueIn<TableEdits>(object)`.
namespace kelvo {

// One struct stands for two classes, a plain data object and a feature, so the class depends on
// the value. In place of the kClass of the other traits it has ClassOf, which picks the class, and
// Answers, which limits the interfaces.
template <>
struct ValueTraits<orvane::DataObject> {
  // Named apart because Answers and the traits of GraphicFeatures use it too. It stands before
  // kIids, since an initialiser in a class sees only the members declared above it.
  static constexpr Guid kFeatureIid = "B846F66C-1C5B-41D4-9355-D6D59431A85B"_guid;
  static constexpr Guid kIids[] = {"543EED5C-026B-4562-B942-042A2C05D03B"_guid,
                                   "96A71B0E-16FD-441A-B760-50B9EE4A8843"_guid, kFeatureIid};
  // Defined once in a source file, so that a change to the member table does not touch this header
  // or the files that include it.
  static const ValueType kType;

  static const orvane::ClassIdentity& ClassOf(const orvane::DataObject& object) {
    return object.IsFeature() ? orvane::kGraphicFeatureClass : orvane::kDataObjectClass;
  }
  // Can only take an interface away: a feature passes for every id, a plain object for every id
  // but kFeatureIid. Ids outside kIids pass as well, so this does not replace a search in that
  // list.
  static bool Answers(const orvane::DataObject& object, const Guid& iid) {
    return object.IsFeature() || iid != kFeatureIid;
  }
};

template <>
struct ValueTraits<orvane::DataObjectArray> {
  static constexpr Guid kIids[] = {"A7BB80A0-07B3-434C-A8E8-7B413008B13D"_guid};
  // Differs from DataObjects in class id and in XML type, which is ArrayOfDataObject here. The C++
  // type of a list alone decides which of the two classes a caller gets.
  static constexpr orvane::ClassIdentity kClass = {"24E001B9-BFB0-4D5E-B8C1-EC954D9FB85A"_guid, "DataObjectArray",
                                                   "ArrayOfDataObject"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::GraphicFeatures> {
  static constexpr Guid kIids[] = {"FDFA6B60-BF2B-49EF-80CA-4C00EDDD1596"_guid};
  static constexpr orvane::ClassIdentity kClass = {"DE67889D-D193-458C-80A1-79666C23C87B"_guid, "GraphicFeatures",
                                                   "ArrayOfGraphicFeature"};
  static const ValueType kType;
  // The feature interface, which a plain data object refuses in Answers. It is taken from the
  // traits of DataObject, so those must stand above these.
  static constexpr Guid kElementIid = ValueTraits<orvane::DataObject>::kFeatureIid;
};

template <>
struct ValueTraits<orvane::DataObjects> {
  static constexpr Guid kIids[] = {"705DE0F9-26CF-4A02-85A6-6C99BAFE1AA9"_guid,
                                   "72FAACF4-789A-46FF-B2FE-B5DC77F4F2B5"_guid};
  static constexpr orvane::ClassIdentity kClass = {"873A22BF-D7F4-4348-991A-8D5CB0909164"_guid, "DataObjects",
                                                   "DataObjects", "kelvoCarto.DataObjects"};
  static const ValueType kType;
  // Only this list and DataObjectGroups declare the member. Generic code has to test that it
  // exists before reading it.
  static constexpr bool kAbsentMeansNull = true;
};

template <>
struct ValueTraits<orvane::DataObjectGroup> {
  // The last id comes from its interface instead of a literal, so the two cannot drift apart.
  // ServiceDataOptions lists the same interface.
  static constexpr Guid kIids[] = {"CAC8E0B4-9A73-4089-8B02-5848DDC2A80A"_guid,
                                   "A455826A-FE32-4D0B-A8F3-2D1A3D997E51"_guid,
                                   "8C665633-398E-4D4F-804E-E71B11115A86"_guid, IidOf<INoPersistInMireloDocument>()};
  static constexpr orvane::ClassIdentity kClass = {"63A0F726-0151-4507-A64A-2498DD8C7E60"_guid, "DataObjectGroup",
                                                   "DataObjectGroup", "kelvoCarto.DataObjectGroup"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::DataObjectGroupArray> {
  static constexpr Guid kIids[] = {"1DDC825C-DD29-48C0-AA1B-68AADBCEAF8A"_guid};
  static constexpr orvane::ClassIdentity kClass = {"3DDB0FC2-C96F-4518-8DCB-80B2213780B9"_guid, "DataObjectGroupArray",
                                                   "ArrayOfDataObjectGroup"};
  static const ValueType kType;
};

// ServiceData keeps either this list or a DataObjects in one variant, and their separate class ids
// let a caller tell them apart.
template <>
struct ValueTraits<orvane::DataObjectGroups> {
  static constexpr Guid kIids[] = {"5A48028A-D702-47D7-B51B-8C48B9D8192D"_guid,
                                   "44709521-5D77-41D2-A73B-AFB032843758"_guid};
  static constexpr orvane::ClassIdentity kClass = {"D3395657-A678-4037-98C7-0EFE9E8B517C"_guid, "DataObjectGroups",
                                                   "DataObjectGroups", "kelvoCarto.DataObjectGroups"};
  static const ValueType kType;
  static constexpr bool kAbsentMeansNull = true;
};

template <>
struct ValueTraits<orvane::PropertyInfo> {
  // These ids belong to PropertyInfo and not to its base: a specialisation is not inherited, so a
  // Field has to be put into a PropertyInfo to get this class.
  static constexpr Guid kIids[] = {
      "C4E2FF58-4B56-4A6D-AF02-8B4F38E14B18"_guid, "DB720278-5B1A-4176-8FF9-96DCF5C31EB2"_guid,
      "C209D7D2-487A-4170-B953-8E41FDBF4F62"_guid, "C2ED8309-66A0-47D6-B2E4-FEC1EC990334"_guid};
  // The fourth text is the ProgID. Wherever these traits give one, it is "kelvoCarto." and the
  // class name, the form that ClassFactory builds too.
  static constexpr orvane::ClassIdentity kClass = {"749E6643-A33C-4E14-AE37-3BB51282546A"_guid, "PropertyInfo",
                                                   "PropertyInfo", "kelvoCarto.PropertyInfo"};
  static const ValueType kType;
};

// PropertyInfos is just another name for std::vector<PropertyInfo>, so the traits hold for every
// such vector. A second alias of it could not have traits of its own, as that would define this
// specialisation twice.
template <>
struct ValueTraits<orvane::PropertyInfos> {
  static constexpr Guid kIids[] = {"B0537517-E960-4566-BDEE-C6D1C472C325"_guid};
  static constexpr orvane::ClassIdentity kClass = {"1D8936B7-C589-4140-8F7B-40DD8B17EDA5"_guid, "PropertyInfos",
                                                   "ArrayOfPropertyInfo"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::TemplateInfo> {
  static constexpr Guid kIids[] = {"5A029BB8-DAB1-4BA4-9AB6-E60C4FA11691"_guid,
                                   "B57E90E0-022A-463B-9641-FC7D5E1680A5"_guid};
  static constexpr orvane::ClassIdentity kClass = {"20A9425A-D861-45C6-959B-32FDFD45651D"_guid, "TemplateInfo",
                                                   "TemplateInfo", "kelvoCarto.TemplateInfo"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::TemplateInfos> {
  static constexpr Guid kIids[] = {"5470F9B9-DA16-4265-809C-ABC18AB04499"_guid};
  // The usual form of a list: no ProgID, and an XML type made of "ArrayOf" and the element's name.
  // Only DataObjects and DataObjectGroups differ.
  static constexpr orvane::ClassIdentity kClass = {"17763802-34AD-4317-AE77-F3D8B174D74E"_guid, "TemplateInfos",
                                                   "ArrayOfTemplateInfo"};
  static const ValueType kType;
};

// The wrapper has an identity apart from the domain in it, because it also says whether that
// domain is the field's own or the table's.
template <>
struct ValueTraits<orvane::DomainInfo> {
  static constexpr Guid kIids[] = {"35214DC9-58B6-4E08-924D-CCDE21D0C68D"_guid,
                                   "8854E520-B6CF-46C1-9916-401C703010FC"_guid};
  static constexpr orvane::ClassIdentity kClass = {"59090F10-F719-4CD3-AFE8-EB9092CA978B"_guid, "DomainInfo",
                                                   "DomainInfo", "kelvoCarto.DomainInfo"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::DataObjectType> {
  static constexpr Guid kIids[] = {"8438A9FD-3DE3-4EFD-A58E-7152147EB298"_guid,
                                   "E5B3C984-8CF6-4AF1-8681-88AB770EDD0E"_guid};
  static constexpr orvane::ClassIdentity kClass = {"13DAE93F-86F6-44B0-AA2B-F9653B4F3B3A"_guid, "DataObjectType",
                                                   "DataObjectType", "kelvoCarto.DataObjectType"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::DataObjectTypes> {
  static constexpr Guid kIids[] = {"8461B9AE-CE53-4513-A5AB-6F22035B9057"_guid};
  static constexpr orvane::ClassIdentity kClass = {"8D4C22E2-763D-4F62-9FEE-F98A76AA1A49"_guid, "DataObjectTypes",
                                                   "ArrayOfDataObjectType"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::EditResult> {
  // All three ids lead to the same class. An id has to stay listed as long as callers built
  // against it exist.
  static constexpr Guid kIids[] = {"8954AAB5-0ACB-4410-B3C3-0E7E35257A17"_guid,
                                   "1E10B4B9-FFD2-4E98-9328-2128B01FCA2F"_guid,
                                   "CB87BD09-D6AF-4D34-B17D-9AD0B9D65974"_guid};
  static constexpr orvane::ClassIdentity kClass = {"F3FECF1B-7C05-4998-A116-0C2A32D159C4"_guid, "EditResult",
                                                   "EditResult", "kelvoCarto.EditResult"};
  static const ValueType kType;
};

// Stands for a list that is there, even if empty. That a list was not given is a state of the
// std::optional around it, which this class cannot express.
template <>
struct ValueTraits<orvane::EditResults> {
  static constexpr Guid kIids[] = {"40B954C7-4D46-4E59-AEEB-A86EB3B9A150"_guid};
  static constexpr orvane::ClassIdentity kClass = {"36DFC05D-B217-45D5-BEE6-CC54DE782C68"_guid, "EditResults",
                                                   "ArrayOfEditResult"};
  static const ValueType kType;
};

// A request and its answer have separate classes, this one and TableEditResult, while the split,
// divide and combine edits inside them share one class for both directions.
template <>
struct ValueTraits<orvane::TableEdit> {
  static constexpr Guid kIids[] = {"DA0E099C-0595-438D-BC13-AC90CC5D12FC"_guid,
                                   "28D0BF58-121D-4501-A94E-03DE05DC1930"_guid,
                                   "C0D9F7AE-872F-436F-B2C4-A47127B94858"_guid};
  static constexpr orvane::ClassIdentity kClass = {"B6E62061-7447-4CD3-9A8C-524609BD8F2F"_guid, "TableEdit",
                                                   "TableEdit", "kelvoCarto.TableEdit"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::TableEdits> {
  static constexpr Guid kIids[] = {"8A60574A-B56B-460D-9EF1-95359293BFAC"_guid};
  static constexpr orvane::ClassIdentity kClass = {"9803BC24-4040-4075-ADBD-9CEEC7DAD448"_guid, "TableEdits",
                                                   "ArrayOfTableEdit"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::TableEditResult> {
  static constexpr Guid kIids[] = {"473354F5-19F9-4581-99F5-7194FAB610A5"_guid,
                                   "716BFDD4-39B2-46E0-BF67-9F82D487D785"_guid};
  static constexpr orvane::ClassIdentity kClass = {"C45AEC7C-3331-41A8-BB55-3C7F738CEF27"_guid, "TableEditResult",
                                                   "TableEditResult", "kelvoCarto.TableEditResult"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::TableEditResults> {
  static constexpr Guid kIids[] = {"F561FF0E-4D09-4E51-A2D9-E201EB02543E"_guid};
  static constexpr orvane::ClassIdentity kClass = {"739ABE52-66F8-483F-8034-CB44A3694DD7"_guid, "TableEditResults",
                                                   "ArrayOfTableEditResult"};
  static const ValueType kType;
};

// TableEdit holds these as `splits` and TableEditResult as `splitResults`, so a caller meets the
// same class in both. `results` tells whether the pieces are known.
template <>
struct ValueTraits<orvane::SplitEdit> {
  static constexpr Guid kIids[] = {"C5D2F4C2-5DBC-4C46-B7B6-959FC0B720E9"_guid};
  static constexpr orvane::ClassIdentity kClass = {"03C10A45-1616-4D09-9D7B-E2FD97506D92"_guid, "SplitEdit",
                                                   "SplitEdit"};
  static const ValueType kType;
};

// The ids in its results are texts, while globalId is a Guid. CombineEdit has Guids throughout, so
// code for the one does not fit the other.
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

// Alone among the four edits it has no member for results, and TableEditResult has no list of it.
template <>
struct ValueTraits<orvane::DeleteAssociationEdit> {
  static constexpr Guid kIids[] = {"838DABEA-4022-4915-9976-D87999E1D1F6"_guid};
  static constexpr orvane::ClassIdentity kClass = {"93AD668A-2061-4897-8937-A38CF1A82BFF"_guid, "DeleteAssociationEdit",
                                                   "DeleteAssociationEdit"};
  static const ValueType kType;
};

// Has no kType and a null XML type: there is a class for COM callers, but no layout for streams or
// XML. Generic code that needs kType does not compile for this struct.
template <>
struct ValueTraits<orvane::AttachmentEditsResults> {
  static constexpr Guid kIids[] = {"8CE4A455-0468-4450-B7A6-2CE3DC0B130C"_guid};
  static constexpr orvane::ClassIdentity kClass = {"B2E9CB06-8A79-47CA-B15A-3B78D8DB2C88"_guid,
                                                   "AttachmentEditsResults", nullptr,
                                                   "kelvoCarto.AttachmentEditsResults"};
};

// Without a layout as well, like AttachmentEditsResults.
template <>
struct ValueTraits<orvane::AssetMapsEditsResults> {
  static constexpr Guid kIids[] = {"A0619196-6419-4EC8-A3D7-735343DF0403"_guid};
  static constexpr orvane::ClassIdentity kClass = {"40D72E3A-9336-48F8-834F-C86A77E9B4AF"_guid, "AssetMapsEditsResults",
                                                   nullptr, "kelvoCarto.AssetMapsEditsResults"};
};

template <>
struct ValueTraits<orvane::ServiceDataOptions> {
  static constexpr Guid kIids[] = {"2F7852C1-7BDA-42B9-8A94-91186592A69A"_guid, IidOf<INoPersistInMireloDocument>()};
  static constexpr orvane::ClassIdentity kClass = {"090E8381-11A6-4179-AA1E-488B27F53EE8"_guid, "ServiceDataOptions",
                                                   "ServiceDataOptions", "kelvoCarto.ServiceDataOptions"};
  static const ValueType kType;
};

// Holds its options by value, so an answer keeps the format and transport it was made for when the
// caller's options change later. The property set in them is a shared pointer.
template <>
struct ValueTraits<orvane::ServiceData> {
  static constexpr Guid kIids[] = {"193975EA-18D5-4D47-B474-483218226989"_guid,
                                   "37E25B07-CC8A-46BB-818D-2253541DBE6E"_guid};
  static constexpr orvane::ClassIdentity kClass = {"8AB29454-FF3E-47C3-AE77-6C0DD31FD853"_guid, "ServiceData",
                                                   "ServiceData", "kelvoCarto.ServiceData"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::TableIdentity> {
  static constexpr Guid kIids[] = {"BC701C47-4BA9-443E-BB5A-8E1EFD89BA2A"_guid,
                                   "8CD8E306-C806-4206-B18F-41E354ABE443"_guid};
  // The values go by position, so a null fills the place of the ProgID to reach the fifth one.
  // TableIdentities does the same.
  static constexpr orvane::ClassIdentity kClass = {"6B333F9A-7D86-4514-804C-0CB1CC648CD0"_guid, "TableIdentity",
                                                   "TableIdentity", nullptr, 5};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::TableIdentities> {
  static constexpr Guid kIids[] = {"D6F55BC3-8BEB-4F37-BC4B-9ACDE860C8AF"_guid};
  static constexpr orvane::ClassIdentity kClass = {"9909B72D-8258-420A-95AE-C0056B634B8B"_guid, "TableIdentities",
                                                   "ArrayOfTableIdentity", nullptr, 5};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::ZRNTableDescription> {
  static constexpr Guid kIids[] = {"94793181-AE26-4A98-93FF-6F3E3EFBD3B8"_guid};
  static constexpr orvane::ClassIdentity kClass = {"E9750269-AC00-482E-9AC2-8D34F853E906"_guid, "ZRNTableDescription",
                                                   "ZRNTableDescription"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::ZRNTableDescriptions> {
  static constexpr Guid kIids[] = {"16A9A81B-B235-4C73-B6AE-A918BF06854D"_guid};
  static constexpr orvane::ClassIdentity kClass = {"BC437A47-E43C-4FA2-86CB-7D90128E13D7"_guid, "ZRNTableDescriptions",
                                                   "ArrayOfZRNTableDescription"};
  static const ValueType kType;
};

// Two members can be absent, tableDescriptions as an empty optional and queryGeometry as a null
// pointer. A default description has neither, and its model type is Simple.
template <>
struct ValueTraits<orvane::ZRNReplicaDescription> {
  static constexpr Guid kIids[] = {"626846A5-E9ED-4FBF-BE66-54923601CF5C"_guid};
  static constexpr orvane::ClassIdentity kClass = {"28E79DCD-11EA-4EAA-ADE7-D7106DF9B1CF"_guid, "ZRNReplicaDescription",
                                                   "ZRNReplicaDescription"};
  static const ValueType kType;
};

// layerOrTableId starts at -1, so a mapping that was never filled differs from one for layer 0.
template <>
struct ValueTraits<orvane::GFLayerTableDataMapping> {
  static constexpr Guid kIids[] = {"EA0E07E3-EF85-4138-8102-73E7FBB70CE3"_guid,
                                   "FB1BBC18-5597-4B13-8C15-479EABEAF798"_guid};
  static constexpr orvane::ClassIdentity kClass = {"D122D66F-F509-4B66-830F-49E26BBDC56A"_guid,
                                                   "GFLayerTableDataMapping", "GFLayerTableDataMapping",
                                                   "kelvoCarto.GFLayerTableDataMapping"};
  static const ValueType kType;
};

template <>
struct ValueTraits<orvane::GFLayerTableDataMappings> {
  static constexpr Guid kIids[] = {"D862676C-14DC-4FE8-A1FC-FC9F02C00E2A"_guid};
  static constexpr orvane::ClassIdentity kClass = {"7D96E1B7-F86C-4D30-BB27-AD2F01E9FBC3"_guid,
                                                   "GFLayerTableDataMappings", "ArrayOfGFLayerTableDataMapping"};
  static const ValueType kType;
};

// DataObjectTables derives from its vector instead of being an alias. GraphicFeatureLayers has the
// same base, and as aliases both would be one type with room for one specialisation.
template <>
struct ValueTraits<orvane::DataObjectTables> {
  static constexpr Guid kIids[] = {"F40ACAF4-7AE6-4AE5-A3D3-2FE1B16823FC"_guid};
  static constexpr orvane::ClassIdentity kClass = {"5B33000E-64D3-43B6-89CB-A6E435B9B58D"_guid, "DataObjectTables",
                                                   "ArrayOfDataObjectTable"};
  static const ValueType kType;
  // The elements are plain IUnknown pointers, so their C++ type does not tell which interface is
  // meant; this id does.
  static constexpr Guid kElementIid = "72EE5F8A-F039-48DA-B057-E61C7B6382DA"_guid;
};

// Traits are chosen by the exact type: a bare std::vector<ComPtr<IUnknown>> finds neither these
// nor those of DataObjectTables, so a list has to be built as one of the two structs.
template <>
struct ValueTraits<orvane::GraphicFeatureLayers> {
  static constexpr Guid kIids[] = {"BE67627F-4B0B-414F-BF8D-0CC0A2D6B648"_guid};
  static constexpr orvane::ClassIdentity kClass = {"92C36F80-E7CD-4A51-95B9-640BE8D4F5F2"_guid, "GraphicFeatureLayers",
                                                   "ArrayOfGraphicFeatureLayer"};
  static const ValueType kType;
  static constexpr Guid kElementIid = "D932A966-DAD8-4D0E-8807-DEAD0DAE0AAC"_guid;
};

}  // namespace kelvo
