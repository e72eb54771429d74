#include "faces/value_faces.h"

#include "faces/value_classes.h"
#include "module/id_lists.h"

namespace orvane {
namespace {

template <class T>
concept Face = requires {
  typename T::Struct;
};

// Get and Put are the ways of a member out and in, one for each kind of member.

template <class T>
HRESULT Get(const T& member, T* value) noexcept {
  if (!value) return E_POINTER;
  return Guarded([&] {
    *value = member;
    return S_OK;
  });
}

HRESULT Get(int64_t id, int32_t* value) noexcept { return Narrow(id, value); }

// `make` is asked only for a member that is there.
template <class Interface, class Make>
HRESULT HandOut(bool isThere, Interface** value, Make make) noexcept {
  if (!value) return E_POINTER;
  *value = nullptr;
  return isThere ? Guarded([&] { return query<Interface>(make()).CopyTo(value); }) : S_FALSE;
}

template <class Interface>
HRESULT Get(const ComPtr<Interface>& member, Interface** value) noexcept {
  return HandOut(member != nullptr, value, [&] { return member; });
}

template <Face Interface>
HRESULT Get(const typename Interface::Struct& member, Interface** value) noexcept {
  return HandOut(true, value, [&] { return ToObject(member); });
}

template <Face Interface>
HRESULT Get(const std::optional<typename Interface::Struct>& member, Interface** value) noexcept {
  return HandOut(member.has_value(), value, [&] { return ToObject(*member); });
}

HRESULT Get(const DomainPtr& member, IDomain** value) noexcept {
  return HandOut(member != nullptr, value, [&] { return MakeObject(*member); });
}

HRESULT Get(const std::vector<FieldDomain>& domains, IPropertySet** value) noexcept {
  return HandOut(!domains.empty(), value, [&] {
    ComPtr<IPropertySet> set;
    ThrowIfFailed(CreatePropertySet(set.Out()));
    for (const auto& [field, info] : domains) ThrowIfFailed(set->SetProperty(field, ToObject(info)));
    return set;
  });
}

using Ids = std::optional<std::vector<int64_t>>;

template <class Array>
HRESULT Get(const Ids& ids, Array** value) noexcept {
  if (!value) return E_POINTER;
  *value = nullptr;
  return ids ? MakeIdList(*ids, value) : S_FALSE;
}

HRESULT NullIsFine(HRESULT result) { return Failed(result) ? result : S_OK; }

template <class Member, class Given>
HRESULT Put(Member& member, Given value) noexcept {
  return Guarded([&] {
    member = value;
    return S_OK;
  });
}

template <class Member, Face Interface>
HRESULT Put(Member& member, Interface* value) noexcept {
  const auto* given = ValueIn<typename Interface::Struct>(value);
  if (value && !given) return E_NOINTERFACE;
  return Guarded([&] {
    member = given ? Member(*given) : Member();
    return S_OK;
  });
}

template <class Array>
HRESULT Put(Ids& ids, Array* value) noexcept {
  return Guarded([&] {
    ids = value ? Ids(std::in_place, value->Items().begin(), value->Items().end()) : Ids();
    return S_OK;
  });
}

}  // namespace

ComPtr<IUnknown> ResultObject(const decltype(ServiceData::objects)& result) {
  if (const auto* rows = std::get_if<DataObjects>(&result)) return ToObject(*rows);
  if (const auto* groups = std::get_if<DataObjectGroups>(&result)) return ToObject(*groups);
  return nullptr;
}

HRESULT IDataObjectEx::get_Properties(IPropertySet** value) noexcept { return Get(Held().properties, value); }
HRESULT IDataObjectEx::putref_Properties(IPropertySet* value) noexcept { return Put(Value().properties, value); }

HRESULT IGraphicFeature::get_Geometry(IGeometry** value) noexcept { return Get(Held().geometry, value); }
HRESULT IGraphicFeature::putref_Geometry(IGeometry* value) noexcept { return Put(Value().geometry, value); }

HRESULT IDataObjects::get_DataObjectArray(IDataObjectArray** value) noexcept { return Get(Held().objects, value); }
HRESULT IDataObjects::putref_DataObjectArray(IDataObjectArray* value) noexcept { return Put(Value().objects, value); }
HRESULT IDataObjects::get_SpatialReference(ISpatialReference** value) noexcept {
  return Get(Held().spatialReference, value);
}
HRESULT IDataObjects::putref_SpatialReference(ISpatialReference* value) noexcept {
  return Put(Value().spatialReference, value);
}
HRESULT IDataObjects::get_TimeReference(ITimeReference** value) noexcept { return Get(Held().timeReference, value); }
HRESULT IDataObjects::putref_TimeReference(ITimeReference* value) noexcept { return Put(Value().timeReference, value); }

HRESULT IDataObjectGroup::get_GroupID(int32_t* value) noexcept { return Get(Held().groupId, value); }
HRESULT IDataObjectGroup::get_DataObjectArray(IDataObjectArray** value) noexcept { return Get(Held().objects, value); }
HRESULT IDataObjectGroup::get_GroupID64(int64_t* value) noexcept { return Get(Held().groupId, value); }

HRESULT IDataObjectGroups::get_DataObjectGroupArray(IDataObjectGroupArray** value) noexcept {
  return Get(Held().groups, value);
}
HRESULT IDataObjectGroups::get_SpatialReference(ISpatialReference** value) noexcept {
  return Get(Held().spatialReference, value);
}
HRESULT IDataObjectGroups::get_TimeReference(ITimeReference** value) noexcept {
  return Get(Held().timeReference, value);
}

HRESULT IPropertyInfo::get_AliasName(String* value) noexcept { return Get(Held().alias, value); }
HRESULT IPropertyInfo::get_Domain(IDomain** value) noexcept { return Get(Held().domain, value); }
HRESULT IPropertyInfo::get_Editable(bool* value) noexcept { return Get(Held().editable, value); }
HRESULT IPropertyInfo::get_IsNullable(bool* value) noexcept { return Get(Held().nullable, value); }
HRESULT IPropertyInfo::get_Length(int32_t* value) noexcept { return Get(Held().length, value); }
HRESULT IPropertyInfo::get_Name(String* value) noexcept { return Get(Held().name, value); }
HRESULT IPropertyInfo::get_Type(FieldType* value) noexcept { return Get(Held().type, value); }
HRESULT IPropertyInfo::get_ModelName(String* value) noexcept { return Get(Held().modelName, value); }
HRESULT IPropertyInfo::get_Required(bool* value) noexcept { return Get(Held().required, value); }

HRESULT ITemplateInfo::get_DefaultTool(DrawingTool* value) noexcept { return Get(Held().defaultTool, value); }
HRESULT ITemplateInfo::get_Description(String* value) noexcept { return Get(Held().description, value); }
HRESULT ITemplateInfo::get_Name(String* value) noexcept { return Get(Held().name, value); }
HRESULT ITemplateInfo::get_Prototype(IDataObjectEx** value) noexcept { return Get(Held().prototype, value); }

HRESULT IDomainInfo::get_Domain(IDomain** value) noexcept { return Get(Held().domain, value); }
HRESULT IDomainInfo::get_Inherited(bool* value) noexcept { return Get(Held().inherited, value); }

HRESULT IDataObjectType::get_Name(String* value) noexcept { return Get(Held().name, value); }
HRESULT IDataObjectType::get_PropDomains(IPropertySet** value) noexcept { return Get(Held().domains, value); }
HRESULT IDataObjectType::get_Templates(ITemplateInfos** value) noexcept { return Get(Held().templates, value); }
HRESULT IDataObjectType::get_TypeID(Variant* value) noexcept { return Get(Held().typeId, value); }

HRESULT IEditResult::get_Code(int32_t* value) noexcept { return Get(Held().code, value); }
HRESULT IEditResult::get_Description(String* value) noexcept { return Get(Held().description, value); }
HRESULT IEditResult::get_GlobalID(String* value) noexcept { return Get(Held().globalId, value); }
HRESULT IEditResult::get_ObjectID(int32_t* value) noexcept { return Get(Held().objectId, value); }
HRESULT IEditResult::get_Succeeded(bool* value) noexcept { return Get(Held().succeeded, value); }
HRESULT IEditResult::get_ObjectID64(int64_t* value) noexcept { return Get(Held().objectId, value); }

HRESULT ITableEdit::get_Adds(IDataObjects** value) noexcept { return Get(Held().adds, value); }
HRESULT ITableEdit::putref_Adds(IDataObjects* value) noexcept { return Put(Value().adds, value); }
HRESULT ITableEdit::get_Deletes(ILongArray** value) noexcept { return Get(Held().deletes, value); }
HRESULT ITableEdit::putref_Deletes(ILongArray* value) noexcept { return Put(Value().deletes, value); }
HRESULT ITableEdit::get_LayerOrTableID(int32_t* value) noexcept { return Get(Held().layerOrTableId, value); }
HRESULT ITableEdit::put_LayerOrTableID(int32_t value) noexcept { return Put(Value().layerOrTableId, value); }
HRESULT ITableEdit::get_Updates(IDataObjects** value) noexcept { return Get(Held().updates, value); }
HRESULT ITableEdit::putref_Updates(IDataObjects* value) noexcept { return Put(Value().updates, value); }
HRESULT ITableEdit::get_Deletes64(ILongLongArray** value) noexcept { return Get(Held().deletes, value); }
HRESULT ITableEdit::putref_Deletes64(ILongLongArray* value) noexcept { return Put(Value().deletes, value); }

HRESULT ITableEditResult::get_AddResults(IEditResults** value) noexcept { return Get(Held().addResults, value); }
HRESULT ITableEditResult::get_DeleteResults(IEditResults** value) noexcept { return Get(Held().deleteResults, value); }
HRESULT ITableEditResult::get_LayerOrTableID(int32_t* value) noexcept { return Get(Held().layerOrTableId, value); }
HRESULT ITableEditResult::get_UpdateResults(IEditResults** value) noexcept { return Get(Held().updateResults, value); }

HRESULT IServiceDataOptions::get_ETag(String* value) noexcept { return Get(Held().eTag, value); }
HRESULT IServiceDataOptions::put_ETag(std::string_view value) noexcept { return Put(Value().eTag, value); }
HRESULT IServiceDataOptions::get_Format(String* value) noexcept { return Get(Held().format, value); }
HRESULT IServiceDataOptions::put_Format(std::string_view value) noexcept { return Put(Value().format, value); }
HRESULT IServiceDataOptions::get_Properties(IPropertySet** value) noexcept { return Get(Held().properties, value); }
HRESULT IServiceDataOptions::putref_Properties(IPropertySet* value) noexcept {
  return value ? Put(Value().properties, value) : E_INVALIDARG;
}
HRESULT IServiceDataOptions::get_TransportType(TransportType* value) noexcept {
  return Get(Held().transportType, value);
}
HRESULT IServiceDataOptions::put_TransportType(TransportType value) noexcept {
  return Put(Value().transportType, value);
}

HRESULT IServiceData::get_EmbeddedData(String* value) noexcept { return Get(Held().embeddedData, value); }
HRESULT IServiceData::get_NotModified(bool* value) noexcept { return Get(Held().notModified, value); }
HRESULT IServiceData::get_Object(IUnknown** value) noexcept {
  return NullIsFine(HandOut(Held().objects.index() > 0, value, [&] { return ResultObject(Held().objects); }));
}
HRESULT IServiceData::get_ResponseETag(String* value) noexcept { return Get(Held().responseETag, value); }
HRESULT IServiceData::get_ServiceDataOptions(IServiceDataOptions** value) noexcept {
  return Get(Held().options, value);
}
HRESULT IServiceData::get_URI(String* value) noexcept { return Get(Held().uri, value); }

HRESULT ITableIdentity::get_ID(int32_t* value) noexcept { return Get(Held().id, value); }
HRESULT ITableIdentity::get_Name(String* value) noexcept { return Get(Held().name, value); }

HRESULT IZRNTableDescription::get_ID(int32_t* value) noexcept { return Get(Held().id, value); }
HRESULT IZRNTableDescription::put_ID(int32_t value) noexcept { return Put(Value().id, value); }
HRESULT IZRNTableDescription::get_DefinitionExpression(String* value) noexcept {
  return Get(Held().definitionExpression, value);
}
HRESULT IZRNTableDescription::put_DefinitionExpression(std::string_view value) noexcept {
  return Put(Value().definitionExpression, value);
}

HRESULT IZRNReplicaDescription::putref_TableDescriptions(IZRNTableDescriptions* value) noexcept {
  return Put(Value().tableDescriptions, value);
}
HRESULT IZRNReplicaDescription::get_TableDescriptions(IZRNTableDescriptions** value) noexcept {
  return NullIsFine(Get(Held().tableDescriptions, value));
}
HRESULT IZRNReplicaDescription::put_SingleGeneration(bool value) noexcept {
  return Put(Value().singleGeneration, value);
}
HRESULT IZRNReplicaDescription::get_SingleGeneration(bool* value) noexcept {
  return Get(Held().singleGeneration, value);
}
HRESULT IZRNReplicaDescription::putref_QueryGeometry(IGeometry* value) noexcept {
  return Put(Value().queryGeometry, value);
}
HRESULT IZRNReplicaDescription::get_QueryGeometry(IGeometry** value) noexcept {
  return Held().queryGeometry.CopyTo(value);
}
HRESULT IZRNReplicaDescription::put_ModelType(ModelType value) noexcept { return Put(Value().modelType, value); }
HRESULT IZRNReplicaDescription::get_ModelType(ModelType* value) noexcept { return Get(Held().modelType, value); }

HRESULT IGFLayerTableDataMapping::get_DatasetName(String* value) noexcept { return Get(Held().datasetName, value); }
HRESULT IGFLayerTableDataMapping::get_LayerOrTableName(String* value) noexcept {
  return Get(Held().layerOrTableName, value);
}

}  // namespace orvane
