#pragma once

#include "writers/member_table.h"

// The members of a layer's description that are lists or objects. Each function fills the empty one that it is given.
namespace orvane {

// False for a replica, outside of a request and while a service is being published.
bool IsForClients(const Described& described);

HRESULT WriteLayerFields(const Described& described, IJSONArray* fields);
HRESULT WriteGeometryField(const Described& described, IJSONObject* json);
HRESULT WriteAttachmentProperties(const Described& described, IJSONArray* properties);
HRESULT WriteAttachmentFields(const Described& described, IJSONArray* fields);

// Templates stand in their types where the layer has a type field, else by themselves; the other list stays empty.
HRESULT WriteTypes(const Described& described, IJSONArray* types);
HRESULT WriteTemplates(const Described& described, IJSONArray* templates);
HRESULT WriteSubtypes(const Described& described, IJSONArray* subtypes);

HRESULT WriteLayerRelationships(const Described& described, IJSONArray* relationships);

// An object with the names of the zone; null for none.
Variant TimeReferenceJSON(ITimeReference* reference);

}  // namespace orvane
