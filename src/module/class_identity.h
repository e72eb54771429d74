#pragma once

#include "module/platform.h"

// The id and the names of a class of this library.
namespace orvane {

// Who a class of this library is. Its ProgID is "kelvoCarto." and the name.
struct ClassIdentity {
  Guid id;
  const char* name;
  // Null for a class that streams and documents cannot hold.
  const char* xmlType = nullptr;
  // Null for a class whose failures come without error information.
  const char* errorSource = nullptr;
  // The oldest document version that knows the class.
  int32_t minimumVersion = 4;
};

inline constexpr ClassIdentity kGraphicOrvaneClass = {"C2B5871E-B795-4EF2-8330-C716428633C0"_guid, "GraphicOrvane",
                                                      nullptr, "kelvoCarto.GraphicOrvane"};
// The interface that failures of its methods name.
inline constexpr Guid kServiceInterface = "3DF5BCFD-5945-4DD6-BDD1-5C3357B8209C"_guid;
inline constexpr ClassIdentity kConfigurationFactoryClass = {"44204A51-68C6-482E-BA3A-AF249B3334E8"_guid,
                                                             "OrvaneConfigurationFactory", nullptr,
                                                             "kelvoCarto.OrvaneConfigurationFactory"};
inline constexpr ClassIdentity kScalableConfigurationFactoryClass = {"034E196A-7BC4-4AEA-9F1E-D74BADF133E3"_guid,
                                                                     "RVKOrvaneConfigurationFactory", nullptr,
                                                                     "kelvoCarto.RVKOrvaneConfigurationFactory"};

// Layers and tables are one C++ class in two states, and so are features and data objects.
inline constexpr ClassIdentity kGraphicFeatureLayerClass = {"08210B73-9B82-413F-9835-275CD74B7472"_guid,
                                                            "GraphicFeatureLayer", "GraphicFeatureLayer",
                                                            "kelvoCarto.GraphicFeatureLayer"};
inline constexpr ClassIdentity kDataObjectTableClass = {"B05961C0-F5B5-4C12-A167-6AB84FD78BAD"_guid, "DataObjectTable",
                                                        "DataObjectTable", "kelvoCarto.GraphicFeatureLayer"};
inline constexpr ClassIdentity kGraphicFeatureClass = {"B39950E4-4ACD-40E1-94BE-C2C236428459"_guid, "GraphicFeature",
                                                       "GraphicFeature", "kelvoCarto.GraphicFeature"};
inline constexpr ClassIdentity kDataObjectClass = {"B63B69B9-5E1A-418B-9E13-FBD25FD98999"_guid, "DataObject",
                                                   "DataObject", "kelvoCarto.GraphicFeature"};

}  // namespace orvane
