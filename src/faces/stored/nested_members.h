#pragma once

#include <utility>

#include "faces/value_faces.h"

// Rows for the member tables of the layer and of the service's facts.
namespace orvane {

// Rows for a table whose members lie at any depth of `Owner`, or in a base of it.
template <class Owner>
struct RowsOf {
  template <auto... path>
  using TypeAt = std::remove_reference_t<decltype((std::declval<Owner&>().*....*path))>;

  template <class StreamForm, class XmlForm, auto... path>
  static constexpr ValueMember As(const char* xmlName) {
    return {xmlName, [](void* owner) -> void* { return &((*static_cast<Owner*>(owner)).*....*path); },
            CodecOf<TypeAt<path...>, StreamForm>(), CodecOf<TypeAt<path...>, XmlForm>()};
  }

  template <auto... path>
  static constexpr ValueMember Plain(const char* xmlName) {
    return As<std::conditional_t<std::is_same_v<TypeAt<path...>, bool>, AsVariantBool, AsIs>, AsIs, path...>(xmlName);
  }

  // A value struct or a list of them, as an object of its class.
  template <auto... path>
  static constexpr ValueMember Object(const char* xmlName) {
    using Form = AsObject<TypeAt<path...>>;
    return As<Form, Form, path...>(xmlName).Of(ValueTraits<TypeAt<path...>>::kClass.xmlType);
  }
};

}  // namespace orvane
