#include "apps/ripper/state/metadata/tag_changes.h"

#include <algorithm>

static std::vector<const STInternalTag *> elementsNamed(const NTag &tag, const XStr &name)
{
    std::vector<const STInternalTag *> elements;
    for (const STInternalTag &element : tag.Tags)
        if (element.Name.Equals(name, true))
            elements.push_back(&element);
    return elements;
}

void applyTagChanges(const NTag &before, const NTag &after, NTag &target)
{
    XStrList names;
    for (const NTag *version : {&before, &after})
        for (const STInternalTag &element : version->Tags)
            if (!names.Find(element.Name, true))
                names.Add(element.Name);
    for (const XStr &name : names) {
        const auto elements = elementsNamed(after, name);
        if (std::ranges::equal(elementsNamed(before, name), elements,
                               [](auto *a, auto *b) { return *a == *b; }))
            continue;
        const auto isNamed = [&](const STInternalTag &element) { return element.Name.Equals(name, true); };
        auto position = std::ranges::find_if(target.Tags, isNamed) - target.Tags.begin();
        target.RemoveByName(name);
        for (const STInternalTag *element : elements)
            target.Tags.insert(target.Tags.begin() + position++, *element);
    }
}
