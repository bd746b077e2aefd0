/*
 * Adds an encoder named "Described" to the shared modules, so that conversions can select it by
 * name.
 */
#include "apps/shared/modules.h"
#include "described_encoder.h"

const ModuleTables &BuiltInModules()
{
    static const ModuleTables tables = [] {
        ModuleTables modules = SharedModules();
        modules.Encoders.push_back(Encoder<DescribedEncoder>(L"Described"));
        return modules;
    }();
    return tables;
}
