/*
 * Loads a library and looks up its functions, with Require turning each null result into an
 * exception.
 */
#include "core/process/loaded_module.h"

#include "core/process/executable.h"

#include <stdexcept>

#include <dlfcn.h>

// purpose_ must stay declared before handle_, because Require may read it while handle_ is being
// initialised.
LoadedModule::LoadedModule(const char *fileName, const char *purpose)
    : purpose_(purpose),
      handle_(Require(dlopen((PathToOS(GetExecutableFolder()) + fileName).c_str(), RTLD_NOW | RTLD_LOCAL)))
{
}

void *LoadedModule::FindSymbol(const char *name) const
{
    return Require(dlsym(handle_, name));
}

void *LoadedModule::Require(void *found) const
{
    if (!found)
        throw std::runtime_error(std::string("The ") + purpose_ + " module can't be used: " + dlerror());
    return found;
}
