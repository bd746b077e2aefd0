#pragma once

#include "engine/module_lookup.h"
#include "engine/no_file.h"

#include <vector>

// A type of files that a decoder reads.
struct ListedType {
    XStr Extension;
    XStr Description;
};

// Returns all types that a decoder lists, without entries that stand for no file.
inline std::vector<ListedType> ListTypes(clQxDecoder &decoder)
{
    std::vector<ListedType> types;
    for (uint32_t index = 0;; ++index) {
        STModuleValue value;
        value.Index = index;
        if (!decoder.Get(Property::Decodes, value) || value.Text1.IsEmpty())
            return types;
        if (!IsNoFileExtension(value.Text1))
            types.push_back({value.Text1, value.Text2});
    }
}
