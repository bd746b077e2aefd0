#pragma once

#include "core/exceptions.h"
#include "core/files/file.h"

#include <functional>
#include <optional>

// Reads and writes EBML (RFC 8794), the format of Matroska files: a tree of elements, each with an ID, a size
// and data.
namespace EBML
{

VELLUMSONG_EXCEPTION(ParseError, std::runtime_error, "Corrupted file or unsupported format");

using ID = uint32_t;   // as stored in the file, including the length marker
constexpr ID Void = 0xEC;
constexpr ID CRC32 = 0xBF;

struct Element {
    ID Id = 0;
    int64_t Start = 0;
    int64_t DataStart = 0;
    int64_t End = 0;              // limited to the end of the parent
    bool IsTruncated = false;     // the stated size exceeds the parent
    bool IsSizeUnknown = false;   // assumed to extend to the end of the parent

    int64_t DataSize() const { return End - DataStart; }
    int64_t Size() const { return End - Start; }
};

// Damaged sizes can be as large as the file. These limits protect the memory.
constexpr int64_t MaxReadSize = 144 << 20;
constexpr int64_t MaxTextSize = 4 << 20;

// Reads the elements of a file. Malformed, too large and unreadable elements throw ParseError.
class Reader
{
public:
    // A caller that writes elements back must refuse truncated ones.
    enum class TruncatedChildren { Accept, Refuse };

    Reader(XFile &file, TruncatedChildren truncatedChildren)
        : file_(file), truncatedChildren_(truncatedChildren)
    {
    }

    int64_t FileSize() const { return file_.GetSize(); }
    // Returns nothing if there is no valid header.
    std::optional<Element> TryElementAt(int64_t position, int64_t parentEnd) const;
    Element ElementAt(int64_t position, int64_t parentEnd) const;
    void ForEachChild(const Element &parent, const std::function<void(const Element &)> &visit) const;
    // Returns the last one with this ID.
    std::optional<Element> FindChild(const Element &parent, ID id) const;

    XMem ReadBytes(int64_t start, int64_t end) const;
    XMem ReadElement(const Element &element) const { return ReadBytes(element.Start, element.End); }
    XMem ReadBinary(const Element &element) const { return ReadBytes(element.DataStart, element.End); }
    uint64_t ReadUInt(const Element &element) const;
    double ReadFloat(const Element &element) const;
    std::string ReadUTF8(const Element &element) const;   // without trailing zeros

private:
    XFile &file_;
    TruncatedChildren truncatedChildren_;
};

constexpr size_t MaxSizeFieldLength = 8;

size_t SizeFieldLength(uint64_t size);   // returns the minimum length
size_t UIntLength(uint64_t value);
XMem EncodeSize(uint64_t size, size_t length);

// A Void element has at least two bytes. To fill a single byte, extraSizeBytes makes the size field longer
// than necessary.
void AppendHeader(XMem &out, ID id, uint64_t size, size_t extraSizeBytes = 0);
void AppendElement(XMem &out, ID id, const XMem &data, size_t extraSizeBytes = 0);
void AppendUInt(XMem &out, ID id, uint64_t value, size_t minLength = 1);
void AppendString(XMem &out, ID id, std::string_view text);
void AppendBytes(XMem &out, const XMem &bytes);
// Append a Void element with this total size, which must not be 1; nothing for 0.
void AppendVoidHeader(XMem &out, uint64_t size);
void AppendVoid(XMem &out, uint64_t size);

}   // namespace EBML
