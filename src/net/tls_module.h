/*
 * Names the shared library from which the TLS functions are loaded.
 */
#pragma once

#include "core/process/loaded_module.h"
#include "net/module/entries.h"

inline LoadedModule TlsModule()
{
    return {"vellumsong-tls.so", "TLS"};
}
