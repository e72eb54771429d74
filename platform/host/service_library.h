#pragma once

#include "com/unknown.h"
#include "host/configuration.h"

namespace kelvo {

// A new object of a class of that type's library, which is loaded at the first call and never closed. Null when the
// library lacks the class, REGDB_E_CLASSNOTREG when it cannot be loaded.
ComPtr<IUnknown> CreateLibraryObject(const ExtensionType& type, const Guid& classId);

// Tells the log when objects of a loaded library are still alive.
void ReportLeaks(const ExtensionType& type);

}  // namespace kelvo
