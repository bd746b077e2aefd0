/*
 * Hands out the module tables that the converter's module list declares.
 */
#include "apps/converter/module_list.h"

const ModuleTables &BuiltInModules()
{
    static constexpr ModuleTables tables = {Decoders, Encoders, PseudoEncoders, Effects};
    return tables;
}
