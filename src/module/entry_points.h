#pragma once

#include "module/platform.h"

// What a host finds in the library by name.
extern "C" {

// CLASS_E_CLASSNOTAVAILABLE, and `object` as it was, for a class that the library does not serve.
kelvo::HRESULT DllGetClassObject(const kelvo::Guid& classId, const kelvo::Guid& iid, void** object);
// S_FALSE while an object lives or a factory is locked.
kelvo::HRESULT DllCanUnloadNow();

// Enter the library's classes into the platform's register, and take them out.
kelvo::HRESULT kelvoDllRegisterServer();
kelvo::HRESULT kelvoDllUnregisterServer();
// For installers that call these on every library: they leave the register alone.
kelvo::HRESULT DllRegisterServer();
kelvo::HRESULT DllUnregisterServer();
}
