/*
 * Gives the ripper its modules: the first SharedDecoders decoders, and the other tables whole.
 */
#include "apps/converter/module_list.h"

const ModuleTables &BuiltInModules()
{
    static constexpr ModuleTables Tables = {std::span(Decoders).first(SharedDecoders), Encoders,
                                            PseudoEncoders, Effects};
    return Tables;
}
