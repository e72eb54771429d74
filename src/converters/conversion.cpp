#include "converters/conversion.h"

#include "base/text.h"
#include "com/error_info.h"

namespace orvane {

HRESULT Convert(const Conversion& conversion, path*) {
  return Refuse(E_NOTIMPL, Format("There is no converter for the dataFormat %s.", conversion.format));
}

}  // namespace orvane
