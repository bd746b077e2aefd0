#pragma once

#include "core/memory.h"
#include "core/text/text.h"

#include <span>

// An APE tag as bytes: items between a header and a footer. Version 1 has no header, and its texts are
// Windows-1252, not UTF-8.

struct ApeItem {
    enum Type : uint32_t { Text = 0, Binary = 2, TypeMask = 6 };

    std::string Key;
    uint32_t Flags = Text;
    XMem Value;

    bool IsText() const { return (Flags & TypeMask) == Text; }
    bool IsBinary() const { return (Flags & TypeMask) == Binary; }
};

struct ApeFooter {
    static constexpr size_t Size = 32;

    uint32_t Version = 0;   // 1000 or 2000; 0 when the bytes are no footer
    uint32_t TagSize = 0;   // without the header
    uint32_t ItemCount = 0;
    uint32_t Flags = 0;

    explicit ApeFooter(std::span<const uint8_t, Size> bytes);
    bool HasHeader() const { return Flags >> 31; }
};

struct ApeTag {
    static constexpr uint32_t Version1 = 1000, Version2 = 2000;

    uint32_t Version = Version2;
    std::vector<ApeItem> Items;
    // What could not be read, from the first damaged item on. It is written back as it is.
    XMem Rest;
    uint32_t ItemsInRest = 0;

    void ReadItems(std::span<const uint8_t> bytes, uint32_t count);
    XMem ToBytes() const;   // none for an empty tag
    // Several values of a text are parted by zeros in the item, by carriage returns outside of it.
    XStr GetText(const ApeItem &item) const;
    void SetText(ApeItem &item, const XStr &text, bool severalValues);
    // Turns a tag of version 1 into one of version 2 when it could not hold the text otherwise.
    void MakeRoomFor(const XStr &text);
};
