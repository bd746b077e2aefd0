/*
 * Opens a plug-in's library with its symbols resolved at once and kept private, and reports the
 * loader's reason on failure.
 */
#include "vst_plugin.h"

#include <dlfcn.h>

void *LoadLibrary(const std::string &path)
{
    void *const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library)
        Fail(std::string("Could not load the plug-in: ") + dlerror());
    return library;
}
