#pragma once

#include <variant>

#include "base/property_set.h"
#include "base/text.h"
#include "module/data_object.h"

// The answer of a COM or SOAP query, and the options that choose its form.
namespace orvane {

enum class TransportType : int32_t { Embedded = 1, Url = 2 };

// How a COM or SOAP caller wants the result of a query.
struct ServiceDataOptions {
  // Of the copy that the caller holds.
  String eTag;
  String format;
  // May be null.
  ComPtr<IPropertySet> properties;
  TransportType transportType = TransportType::Embedded;

  // Objects, not the bytes of a format.
  bool IsNative() const { return EqualNoCase(format, "Native"); }
};

// The answer to such a query. The options say which of `objects`, `embeddedData` and `uri` holds the result.
struct ServiceData {
  ServiceDataOptions options;
  std::variant<std::monostate, DataObjects, DataObjectGroups> objects;
  String embeddedData;
  String uri;
  // The caller's copy is current, and there is no result.
  bool notModified = true;
  String responseETag;
};

}  // namespace orvane
