#pragma once

#include "core/memory.h"
#include "core/text/text.h"

#include <span>

// An APE tag consists of items between a header and a footer. Version 1 has no header, and its texts are
// Windows-1252 instead of UTF-8.

struct ApeItem {
    enum Type : uint32_t { Text = 0, Binary = 2, TypeMask = 6 };

    std::string Key;
    uint32_t Flags = Text;
    XMem Value;

    bool IsText() const { return (Flags & TypeMask) == Text; }
    bool IsBinary() const { return (Flags & TypeMask) == Binary; }
    bool HasSeveralValues() const;
};

struct ApeFooter {
    static constexpr std::string_view Magic = "APETAGEX";
    static constexpr size_t Size = 32;

    uint32_t Version = 0;   // 1000 or 2000; 0 if the bytes are not a footer
    uint32_t TagSize = 0;   // without the header
    uint32_t ItemCount = 0;
    uint32_t Flags = 0;

    explicit ApeFooter(std::span<const uint8_t, Size> bytes);
    bool HasHeader() const { return Flags >> 31; }
    bool IsHeader() const { return Flags >> 29 & 1; }
};

struct ApeTag {
    static constexpr uint32_t Version1 = 1000, Version2 = 2000;

    uint32_t Version = Version2;
    std::vector<ApeItem> Items;
    // The data from the first damaged item on. It is written back unchanged.
    XMem Rest;
    uint32_t ItemsInRest = 0;

    void ReadItems(std::span<const uint8_t> bytes, uint32_t count);
    // Returns nothing for an empty tag. Empties the items meanwhile, since pictures can need much memory.
    XMem TakeBytes();
    // Several values of a text are separated by zeros in the item, and by carriage returns in XStr.
    XStr GetText(const ApeItem &item) const;
    void SetText(ApeItem &item, const XStr &text, bool severalValues);
    // Converts the tag from version 1 to version 2 if the text requires it.
    void UseVersion2IfNeeded(const XStr &text);
};
