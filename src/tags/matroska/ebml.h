#pragma once

#include "core/exceptions.h"
#include "core/files/file.h"

#include <functional>
#include <optional>

// The Extensible Binary Meta Language (RFC 8794): a tree of elements, each an ID, a size and its data.
namespace EBML
{

VELLUMSONG_EXCEPTION(ParseError, std::runtime_error, "Corrupted file or unsupported format");

using ID = uint32_t;   // as it stands in the file, with the marker of its length
constexpr ID Void = 0xEC;
constexpr ID CRC32 = 0xBF;

struct Element {
    ID Id = 0;
    int64_t Start = 0;
    int64_t DataStart = 0;
    int64_t End = 0;              // never behind the end of its parent
    bool IsCut = false;           // it claims more than its parent holds
    bool IsSizeUnknown = false;   // it is taken to fill its parent

    int64_t DataSize() const { return End - DataStart; }
    int64_t Size() const { return End - Start; }
};

// A damaged size may claim all of a large file. No more is held in memory than this.
constexpr int64_t LargestRead = 144 << 20;
constexpr int64_t LongestText = 4 << 20;

// Reads the elements of a file. Whatever is malformed, absurdly large or can't be read throws ParseError.
class Reader
{
public:
    // A caller that writes back what it reads must not get a truncated element as if it were whole.
    enum class CutChildren { Accept, Refuse };

    Reader(XFile &file, CutChildren cutChildren) : file_(file), cutChildren_(cutChildren) {}

    int64_t FileSize() const { return file_.GetSize(); }
    std::optional<Element> TryElementAt(int64_t position, int64_t parentEnd) const;   // none: no valid header
    Element ElementAt(int64_t position, int64_t parentEnd) const;
    void ForEachChild(const Element &parent, const std::function<void(const Element &)> &visit) const;
    std::optional<Element> FindChild(const Element &parent, ID id) const;   // the last with that ID

    XMem ReadBytes(int64_t start, int64_t end) const;
    XMem ReadWhole(const Element &element) const { return ReadBytes(element.Start, element.End); }
    XMem ReadBinary(const Element &element) const { return ReadBytes(element.DataStart, element.End); }
    uint64_t ReadUInt(const Element &element) const;
    std::string ReadUTF8(const Element &element) const;   // without the zeros that may pad it

private:
    XFile &file_;
    CutChildren cutChildren_;
};

constexpr size_t LongestSizeField = 8;

size_t SizeFieldLength(uint64_t size);   // the shortest
size_t UIntLength(uint64_t value);
XMem EncodeSize(uint64_t size, size_t length);

// A size field that is longer than it has to be takes up the single byte for which there is no Void element.
void AppendHeader(XMem &out, ID id, uint64_t size, size_t extraSizeBytes = 0);
void AppendElement(XMem &out, ID id, const XMem &data, size_t extraSizeBytes = 0);
void AppendUInt(XMem &out, ID id, uint64_t value, size_t leastLength = 1);
void AppendString(XMem &out, ID id, std::string_view text);
void AppendBytes(XMem &out, const XMem &bytes);
// A Void element of that size in all, which is not 1; nothing for 0.
void AppendVoidHeader(XMem &out, uint64_t size);
void AppendVoid(XMem &out, uint64_t size);

}   // namespace EBML
