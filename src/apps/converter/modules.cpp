#include "apps/converter/module_list.h"

const ModuleTables &BuiltInModules()
{
    static constexpr ModuleTables Tables = {Decoders, Encoders, PseudoEncoders, Effects};
    return Tables;
}
