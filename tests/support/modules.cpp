// For tests that use the same modules as both applications.

#include "apps/shared/modules.h"

const ModuleTables &BuiltInModules()
{
    static const ModuleTables tables = SharedModules();
    return tables;
}
