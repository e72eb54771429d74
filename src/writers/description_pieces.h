#pragma once

#include "writers/member_table.h"

// The members of a layer's description that are lists or objects. Each function fills the empty one that it is given.
namespace orvane {

// False for a replica, outside of a request and while a service is being published.
bool IsForClients(const Described& described);

void WriteLayerFields(const Described& described, IJSONArray* fields);
void WriteGeometryField(const Described& described, IJSONObject* json);
void WriteAttachmentProperties(const Described& described, IJSONArray* properties);
void WriteAttachmentFields(const Described& described, IJSONArray* fields);

// Templates stand in their types where the layer has a type field, else by themselves; the other list stays empty.
void WriteTypes(const Described& described, IJSONArray* types);
void WriteTemplates(const Described& described, IJSONArray* templates);
void WriteSubtypes(const Described& described, IJSONArray* subtypes);

void WriteLayerRelationships(const Described& described, IJSONArray* relationships);

// An object with the names of the zone; null for none.
Variant TimeReferenceJSON(ITimeReference* reference);

}  // namespace orvane
