// For tests that need no modules of their own: those that both applications have.

#include "apps/shared/modules.h"

const ModuleTables &BuiltInModules()
{
    static const ModuleTables tables = SharedModules();
    return tables;
}
