#pragma once

#include "faces/properties.h"

// The interfaces through which a client in the same process reads and fills the value objects. Inside the library these
// are plain structs, and each operation here is one member of its struct. So:
//
// - A struct or a list within another comes out and goes in as a copy: fill it first, then put it in. Geometries,
//   references and property sets are shared.
// - An object member that is not there gives S_FALSE and null. Putting null clears it.
// - An id that does not fit 32 bits gives E_ID_TOO_LARGE where there is an operation for 64.
namespace orvane {

// One row: its attributes by name.
struct IDataObjectEx : ValueFace<DataObject> {
  static constexpr Guid kIids[] = {"543EED5C-026B-4562-B942-042A2C05D03B"_guid};

  virtual HRESULT get_Properties(IPropertySet** value) noexcept { return Get(Held().properties, value); }
  virtual HRESULT putref_Properties(IPropertySet* value) noexcept { return Put(Value().properties, value); }
};

struct IDataObjectArray : IListOf<DataObjectArray, IDataObjectEx> {
  static constexpr Guid kIids[] = {"A7BB80A0-07B3-434C-A8E8-7B413008B13D"_guid};
};

// A row of a layer; that of a table does not answer it.
struct IGraphicFeature : Extends<IDataObjectEx> {
  static constexpr Guid kIids[] = {ValueTraits<DataObject>::kFeatureIid};

  virtual HRESULT get_Geometry(IGeometry** value) noexcept { return Get(Held().geometry, value); }
  virtual HRESULT putref_Geometry(IGeometry* value) noexcept { return Put(Value().geometry, value); }
};

struct IGraphicFeatures : IListOf<GraphicFeatures, IGraphicFeature> {
  static constexpr Guid kIids[] = {"FDFA6B60-BF2B-49EF-80CA-4C00EDDD1596"_guid};
};

// Rows with the references that hold for all of them.
struct IDataObjects : ValueFace<DataObjects> {
  static constexpr Guid kIids[] = {"705DE0F9-26CF-4A02-85A6-6C99BAFE1AA9"_guid};

  virtual HRESULT get_DataObjectArray(IDataObjectArray** value) noexcept { return Get(Held().objects, value); }
  virtual HRESULT putref_DataObjectArray(IDataObjectArray* value) noexcept { return Put(Value().objects, value); }
  virtual HRESULT get_SpatialReference(ISpatialReference** value) noexcept {
    return Get(Held().spatialReference, value);
  }
  virtual HRESULT putref_SpatialReference(ISpatialReference* value) noexcept {
    return Put(Value().spatialReference, value);
  }
  virtual HRESULT get_TimeReference(ITimeReference** value) noexcept { return Get(Held().timeReference, value); }
  virtual HRESULT putref_TimeReference(ITimeReference* value) noexcept { return Put(Value().timeReference, value); }
};

// The rows that are related to one object.
struct IDataObjectGroup : ValueFace<DataObjectGroup> {
  static constexpr Guid kIids[] = {"CAC8E0B4-9A73-4089-8B02-5848DDC2A80A"_guid,
                                   "A455826A-FE32-4D0B-A8F3-2D1A3D997E51"_guid};

  virtual HRESULT get_GroupID(int32_t* value) noexcept { return Get(Held().groupId, value); }
  virtual HRESULT get_DataObjectArray(IDataObjectArray** value) noexcept { return Get(Held().objects, value); }
  virtual HRESULT get_GroupID64(int64_t* value) noexcept { return Get(Held().groupId, value); }
};

struct IDataObjectGroupArray : IListOf<DataObjectGroupArray, IDataObjectGroup> {
  static constexpr Guid kIids[] = {"1DDC825C-DD29-48C0-AA1B-68AADBCEAF8A"_guid};
};

// The answer to a query for related records.
struct IDataObjectGroups : ValueFace<DataObjectGroups> {
  static constexpr Guid kIids[] = {"5A48028A-D702-47D7-B51B-8C48B9D8192D"_guid};

  virtual HRESULT get_DataObjectGroupArray(IDataObjectGroupArray** value) noexcept { return Get(Held().groups, value); }
  virtual HRESULT get_SpatialReference(ISpatialReference** value) noexcept {
    return Get(Held().spatialReference, value);
  }
  virtual HRESULT get_TimeReference(ITimeReference** value) noexcept { return Get(Held().timeReference, value); }
};

// A field as a layer publishes it.
struct IPropertyInfo : ValueFace<PropertyInfo> {
  static constexpr Guid kIids[] = {"C4E2FF58-4B56-4A6D-AF02-8B4F38E14B18"_guid,
                                   "DB720278-5B1A-4176-8FF9-96DCF5C31EB2"_guid,
                                   "C209D7D2-487A-4170-B953-8E41FDBF4F62"_guid};

  virtual HRESULT get_AliasName(String* value) noexcept { return Get(Held().alias, value); }
  virtual HRESULT get_Domain(IDomain** value) noexcept { return Get(Held().domain, value); }
  virtual HRESULT get_Editable(bool* value) noexcept { return Get(Held().editable, value); }
  virtual HRESULT get_IsNullable(bool* value) noexcept { return Get(Held().nullable, value); }
  virtual HRESULT get_Length(int32_t* value) noexcept { return Get(Held().length, value); }
  virtual HRESULT get_Name(String* value) noexcept { return Get(Held().name, value); }
  virtual HRESULT get_Type(FieldType* value) noexcept { return Get(Held().type, value); }
  virtual HRESULT get_ModelName(String* value) noexcept { return Get(Held().modelName, value); }
  virtual HRESULT get_Required(bool* value) noexcept { return Get(Held().required, value); }
};

struct IPropertyInfos : IListOf<PropertyInfos, IPropertyInfo> {
  static constexpr Guid kIids[] = {"B0537517-E960-4566-BDEE-C6D1C472C325"_guid};
};

// What a new feature starts from.
struct ITemplateInfo : ValueFace<TemplateInfo> {
  static constexpr Guid kIids[] = {"5A029BB8-DAB1-4BA4-9AB6-E60C4FA11691"_guid};

  virtual HRESULT get_DefaultTool(DrawingTool* value) noexcept { return Get(Held().defaultTool, value); }
  virtual HRESULT get_Description(String* value) noexcept { return Get(Held().description, value); }
  virtual HRESULT get_Name(String* value) noexcept { return Get(Held().name, value); }
  virtual HRESULT get_Prototype(IDataObjectEx** value) noexcept { return Get(Held().prototype, value); }
};

struct ITemplateInfos : IListOf<TemplateInfos, ITemplateInfo> {
  static constexpr Guid kIids[] = {"5470F9B9-DA16-4265-809C-ABC18AB04499"_guid};
};

// A field's domain within a type.
struct IDomainInfo : ValueFace<DomainInfo> {
  static constexpr Guid kIids[] = {"35214DC9-58B6-4E08-924D-CCDE21D0C68D"_guid};

  virtual HRESULT get_Domain(IDomain** value) noexcept { return Get(Held().domain, value); }
  virtual HRESULT get_Inherited(bool* value) noexcept { return Get(Held().inherited, value); }
};

// A type of feature. Its domains are an IDomainInfo under the name of each field.
struct IDataObjectType : ValueFace<DataObjectType> {
  static constexpr Guid kIids[] = {"8438A9FD-3DE3-4EFD-A58E-7152147EB298"_guid};

  virtual HRESULT get_Name(String* value) noexcept { return Get(Held().name, value); }
  virtual HRESULT get_PropDomains(IPropertySet** value) noexcept { return Get(Held().domains, value); }
  virtual HRESULT get_Templates(ITemplateInfos** value) noexcept { return Get(Held().templates, value); }
  virtual HRESULT get_TypeID(Variant* value) noexcept { return Get(Held().typeId, value); }
};

struct IDataObjectTypes : IListOf<DataObjectTypes, IDataObjectType> {
  static constexpr Guid kIids[] = {"8461B9AE-CE53-4513-A5AB-6F22035B9057"_guid};
};

// What became of one add, update or delete.
struct IEditResult : ValueFace<EditResult> {
  static constexpr Guid kIids[] = {"8954AAB5-0ACB-4410-B3C3-0E7E35257A17"_guid,
                                   "1E10B4B9-FFD2-4E98-9328-2128B01FCA2F"_guid};

  virtual HRESULT get_Code(int32_t* value) noexcept { return Get(Held().code, value); }
  virtual HRESULT get_Description(String* value) noexcept { return Get(Held().description, value); }
  virtual HRESULT get_GlobalID(String* value) noexcept { return Get(Held().globalId, value); }
  virtual HRESULT get_ObjectID(int32_t* value) noexcept { return Get(Held().objectId, value); }
  virtual HRESULT get_Succeeded(bool* value) noexcept { return Get(Held().succeeded, value); }
  virtual HRESULT get_ObjectID64(int64_t* value) noexcept { return Get(Held().objectId, value); }
};

struct IEditResults : IListOf<EditResults, IEditResult> {
  static constexpr Guid kIids[] = {"40B954C7-4D46-4E59-AEEB-A86EB3B9A150"_guid};
};

// All that a request asks of one layer or table.
struct ITableEdit : ValueFace<TableEdit> {
  static constexpr Guid kIids[] = {"28D0BF58-121D-4501-A94E-03DE05DC1930"_guid,
                                   "DA0E099C-0595-438D-BC13-AC90CC5D12FC"_guid};

  virtual HRESULT get_Adds(IDataObjects** value) noexcept { return Get(Held().adds, value); }
  virtual HRESULT putref_Adds(IDataObjects* value) noexcept { return Put(Value().adds, value); }
  virtual HRESULT get_Deletes(ILongArray** value) noexcept { return Get(Held().deletes, value); }
  virtual HRESULT putref_Deletes(ILongArray* value) noexcept { return Put(Value().deletes, value); }
  virtual HRESULT get_LayerOrTableID(int32_t* value) noexcept { return Get(Held().layerOrTableId, value); }
  virtual HRESULT put_LayerOrTableID(int32_t value) noexcept { return Put(Value().layerOrTableId, value); }
  virtual HRESULT get_Updates(IDataObjects** value) noexcept { return Get(Held().updates, value); }
  virtual HRESULT putref_Updates(IDataObjects* value) noexcept { return Put(Value().updates, value); }
  virtual HRESULT get_Deletes64(ILongLongArray** value) noexcept { return Get(Held().deletes, value); }
  virtual HRESULT putref_Deletes64(ILongLongArray* value) noexcept { return Put(Value().deletes, value); }
};

struct ITableEdits : IListOf<TableEdits, ITableEdit> {
  static constexpr Guid kIids[] = {"8A60574A-B56B-460D-9EF1-95359293BFAC"_guid};
};

// What became of them.
struct ITableEditResult : ValueFace<TableEditResult> {
  static constexpr Guid kIids[] = {"473354F5-19F9-4581-99F5-7194FAB610A5"_guid};

  virtual HRESULT get_AddResults(IEditResults** value) noexcept { return Get(Held().addResults, value); }
  virtual HRESULT get_DeleteResults(IEditResults** value) noexcept { return Get(Held().deleteResults, value); }
  virtual HRESULT get_LayerOrTableID(int32_t* value) noexcept { return Get(Held().layerOrTableId, value); }
  virtual HRESULT get_UpdateResults(IEditResults** value) noexcept { return Get(Held().updateResults, value); }
};

struct ITableEditResults : IListOf<TableEditResults, ITableEditResult> {
  static constexpr Guid kIids[] = {"F561FF0E-4D09-4E51-A2D9-E201EB02543E"_guid};
};

// How the result of a query is wanted.
struct IServiceDataOptions : ValueFace<ServiceDataOptions> {
  static constexpr Guid kIids[] = {"2F7852C1-7BDA-42B9-8A94-91186592A69A"_guid};

  virtual HRESULT get_ETag(String* value) noexcept { return Get(Held().eTag, value); }
  virtual HRESULT put_ETag(std::string_view value) noexcept { return Put(Value().eTag, value); }
  virtual HRESULT get_Format(String* value) noexcept { return Get(Held().format, value); }
  virtual HRESULT put_Format(std::string_view value) noexcept { return Put(Value().format, value); }
  virtual HRESULT get_Properties(IPropertySet** value) noexcept { return Get(Held().properties, value); }
  virtual HRESULT putref_Properties(IPropertySet* value) noexcept {
    return value ? Put(Value().properties, value) : E_INVALIDARG;
  }
  virtual HRESULT get_TransportType(TransportType* value) noexcept { return Get(Held().transportType, value); }
  virtual HRESULT put_TransportType(TransportType value) noexcept { return Put(Value().transportType, value); }
};

// The result of a query: objects, bytes or an address.
struct IServiceData : ValueFace<ServiceData> {
  static constexpr Guid kIids[] = {"193975EA-18D5-4D47-B474-483218226989"_guid};

  virtual HRESULT get_EmbeddedData(String* value) noexcept { return Get(Held().embeddedData, value); }
  virtual HRESULT get_NotModified(bool* value) noexcept { return Get(Held().notModified, value); }
  virtual HRESULT get_Object(IUnknown** value) noexcept {
    return NullIsFine(HandOut(Held().objects.index() > 0, value, [&] { return ResultObject(Held().objects); }));
  }
  virtual HRESULT get_ResponseETag(String* value) noexcept { return Get(Held().responseETag, value); }
  virtual HRESULT get_ServiceDataOptions(IServiceDataOptions** value) noexcept { return Get(Held().options, value); }
  virtual HRESULT get_URI(String* value) noexcept { return Get(Held().uri, value); }
};

// An entry of the service's description.
struct ITableIdentity : ValueFace<TableIdentity> {
  static constexpr Guid kIids[] = {"BC701C47-4BA9-443E-BB5A-8E1EFD89BA2A"_guid};

  virtual HRESULT get_ID(int32_t* value) noexcept { return Get(Held().id, value); }
  virtual HRESULT get_Name(String* value) noexcept { return Get(Held().name, value); }
};

struct ITableIdentities : IListOf<TableIdentities, ITableIdentity> {
  static constexpr Guid kIids[] = {"D6F55BC3-8BEB-4F37-BC4B-9ACDE860C8AF"_guid};
};

// A layer that a request means, and which of its rows.
struct IZRNTableDescription : ValueFace<ZRNTableDescription> {
  static constexpr Guid kIids[] = {"94793181-AE26-4A98-93FF-6F3E3EFBD3B8"_guid};

  virtual HRESULT get_ID(int32_t* value) noexcept { return Get(Held().id, value); }
  virtual HRESULT put_ID(int32_t value) noexcept { return Put(Value().id, value); }
  virtual HRESULT get_DefinitionExpression(String* value) noexcept { return Get(Held().definitionExpression, value); }
  virtual HRESULT put_DefinitionExpression(std::string_view value) noexcept {
    return Put(Value().definitionExpression, value);
  }
};

struct IZRNTableDescriptions : IListOf<ZRNTableDescriptions, IZRNTableDescription> {
  static constexpr Guid kIids[] = {"16A9A81B-B235-4C73-B6AE-A918BF06854D"_guid};
};

// What a replica is to hold.
struct IZRNReplicaDescription : ValueFace<ZRNReplicaDescription> {
  static constexpr Guid kIids[] = {"626846A5-E9ED-4FBF-BE66-54923601CF5C"_guid};

  virtual HRESULT putref_TableDescriptions(IZRNTableDescriptions* value) noexcept {
    return Put(Value().tableDescriptions, value);
  }
  virtual HRESULT get_TableDescriptions(IZRNTableDescriptions** value) noexcept {
    return NullIsFine(Get(Held().tableDescriptions, value));
  }
  virtual HRESULT put_SingleGeneration(bool value) noexcept { return Put(Value().singleGeneration, value); }
  virtual HRESULT get_SingleGeneration(bool* value) noexcept { return Get(Held().singleGeneration, value); }
  virtual HRESULT putref_QueryGeometry(IGeometry* value) noexcept { return Put(Value().queryGeometry, value); }
  virtual HRESULT get_QueryGeometry(IGeometry** value) noexcept { return Held().queryGeometry.CopyTo(value); }
  virtual HRESULT put_ModelType(ModelType value) noexcept { return Put(Value().modelType, value); }
  virtual HRESULT get_ModelType(ModelType* value) noexcept { return Get(Held().modelType, value); }
};

// The dataset behind a layer.
struct IGFLayerTableDataMapping : ValueFace<GFLayerTableDataMapping> {
  static constexpr Guid kIids[] = {"EA0E07E3-EF85-4138-8102-73E7FBB70CE3"_guid};

  virtual HRESULT get_DatasetName(String* value) noexcept { return Get(Held().datasetName, value); }
  virtual HRESULT get_LayerOrTableName(String* value) noexcept { return Get(Held().layerOrTableName, value); }
};

struct IGFLayerTableDataMappings : IListOf<GFLayerTableDataMappings, IGFLayerTableDataMapping> {
  static constexpr Guid kIids[] = {"D862676C-14DC-4FE8-A1FC-FC9F02C00E2A"_guid};
};

// The layers and tables themselves, not copies.
struct IDataObjectTables : IListOf<DataObjectTables, IUnknown> {
  static constexpr Guid kIids[] = {"F40ACAF4-7AE6-4AE5-A3D3-2FE1B16823FC"_guid};
};

struct IGraphicFeatureLayers : IListOf<GraphicFeatureLayers, IUnknown> {
  static constexpr Guid kIids[] = {"BE67627F-4B0B-414F-BF8D-0CC0A2D6B648"_guid};
};

}  // namespace orvane
