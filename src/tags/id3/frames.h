#pragma once

#include "core/memory.h"
#include "core/text/text.h"

#include <array>
#include <optional>
#include <span>
#include <stdexcept>

// Reads and writes ID3v2 tags: the frames of a tag, and the texts and pictures in frames. fields.h converts
// frames to fields.
namespace id3parser
{

class parseError : public std::runtime_error
{
public:
    parseError() : std::runtime_error("The ID3v2 tag is damaged or of an unknown version.") {}
};

class writeError : public std::runtime_error
{
public:
    writeError() : std::runtime_error("An ID3v2 tag can't hold that much.") {}
};

// Returns the four letters of a frame ID as a number, with the first letter in the highest byte.
constexpr uint32_t frameId(std::string_view name)
{
    uint32_t id = 0;
    for (const char letter : name)
        id = id << 8 | static_cast<uint8_t>(letter);
    return id;
}

struct frame {
    uint32_t id = 0;   // frames of version 2.2 have the ID used in 2.3, or else their own and a zero
    XMem data = {};
    bool opaque = false;   // encrypted or damaged, so there are no data
    // Frames of a file are written back as they were, with their flags. These are their bytes if they were
    // compressed, grouped or protected.
    XMem stored = {};
    uint16_t flags = 0;
    bool isNew = true;           // not from a file
    bool isInShiftJIS = false;   // though it is marked as Latin-1
};

struct tag {
    int version = 3;   // 2, 3 or 4
    std::vector<frame> frames;
    XMem rest;                // data after the last readable frame; written back unchanged
    bool isDamaged = false;   // some frames could not be read
};

// Returns the size of the tag including this header, or 0 if the bytes are not a header.
size_t tagSize(std::span<const uint8_t> header);
// Determines the end of the frames and the end of the padding after them, without using the size in the
// header; 0 if that is impossible. There are two results, because some programs store frame sizes in the
// format of another version.
std::array<size_t, 2> endsOfFrames(std::span<const uint8_t> bytes);
// Sets the size in the header to that of these bytes, which must be the complete tag.
void setTagSize(std::span<uint8_t> bytes);
// Throws a parseError if the bytes are not a tag or have an unknown version.
tag parseTag(std::span<const uint8_t> bytes);

// The space for a new tag. If it fits, it fills the space of the old one, unless too much would remain free.
struct space {
    size_t available = 0;   // size of the old tag
    size_t maxFree = 0;
    size_t padding = 0;   // padding for a tag that doesn't fit there; at most 2048
    size_t alignment = 1;
    bool isAtEnd = false;   // of the file: the tag has a footer, and no padding
};
XMem writeTag(const tag &parsed, const space &room);

bool removeFrames(tag &parsed, uint32_t id);   // returns whether there was one
// Moves pictures to the end, with front covers first, and frames with names of version 2.2 after them.
void sortPictures(tag &parsed);

// Unknown is that of texts that were decoded as Windows-1252, though they have another encoding. Their bytes
// are stored as Latin-1, since players that let the user choose an encoding apply it to Latin-1.
enum class textEncoding : uint8_t { Latin1 = 0, UTF16 = 1, UTF8 = 3, Unknown };

void markShiftJIS(std::vector<frame> &frames);   // call it after reading a tag
bool hasLanguage(uint32_t id);                   // true for comments and lyrics
// Returns the texts of a frame. Empty texts after the first are omitted, unless their positions matter.
std::vector<XStr> getTexts(const frame &item, bool keepsEmpty = false);
// Uses UTF-16 if the encoding doesn't support all characters.
frame makeTextFrame(uint32_t id, textEncoding encoding, const std::vector<XStr> &texts);

XStr getUrl(const frame &item);
XStr getUserUrl(const frame &item);
frame makeUrlFrame(uint32_t id, const XStr &url);
frame makeUserUrlFrame(textEncoding encoding, const XStr &description, const XStr &url);

struct picture {
    int type;   // 0 to 20
    XStr description;
    std::span<const uint8_t> data;
};

// Returns nothing if the frame is not a picture, or contains only a link.
std::optional<picture> pictureInfo(const frame &item);
frame makePicture(const picture &given);

}   // namespace id3parser
