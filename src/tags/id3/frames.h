#pragma once

#include "core/memory.h"
#include "core/text/text.h"

#include <array>
#include <optional>
#include <span>
#include <stdexcept>

// ID3v2 tags as bytes: the frames of a tag, and the texts and pictures in a frame. What a frame means is told
// in fields.h.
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

// A frame's name of four letters as a number, the first letter in the highest byte.
constexpr uint32_t frameId(std::string_view name)
{
    uint32_t id = 0;
    for (const char letter : name)
        id = id << 8 | static_cast<uint8_t>(letter);
    return id;
}

struct frame {
    uint32_t id = 0;   // version 2.2 frames have the name that they have in 2.3; 0 when there is none
    XMem data;
    // Compressed, encrypted, grouped and protected frames are not looked into. They keep their flags and
    // bytes.
    bool opaque = false;
    uint16_t flags = 0;
};

struct tag {
    int version = 3;   // 2, 3 or 4
    std::vector<frame> frames;
    XMem rest;   // what stands behind the last frame that could be read; it is written back there
};

// The bytes of the tag with this header, the header included; 0 when it is none.
size_t tagSize(std::span<const uint8_t> header);
// Where the frames of the tag that the bytes begin with end, and the zeros behind them, whatever its header
// says of the size; 0 when that can't be told. There are two answers, since some programs write the frame
// sizes of another version.
std::array<size_t, 2> endsOfFrames(std::span<const uint8_t> bytes);
// Corrects the size in the header of these bytes, which are the whole tag.
void setTagSize(std::span<uint8_t> bytes);
// Throws a parseError when the bytes are no tag, or one of an unknown version.
tag parseTag(std::span<const uint8_t> bytes);

// The room for a tag. One that fits into the old tag's place fills it, unless too much were left free.
struct space {
    size_t available = 0;   // the size of the old tag
    size_t mostFree = 0;
    size_t padding = 0;   // what a tag gets that does not stay in that place; at most 2048
    size_t alignment = 1;
};
XMem writeTag(const tag &tag, const space &space);

// Turns the frames of a version 2.2 tag, which is never written again, into those of 2.3.
void prepareForVersion3(tag &tag);
bool removeFrames(tag &tag, uint32_t id);   // whether there was one
void sortPictures(tag &tag);                // to the end, front covers first

enum class textEncoding : uint8_t { Latin1 = 0, UTF16 = 1, UTF8 = 3 };

// The texts of a frame, in which empty ones after the first are left out.
std::vector<XStr> getTexts(const frame &frame);
// Text that the encoding cannot hold is written as UTF-16.
frame makeTextFrame(uint32_t id, textEncoding encoding, const std::vector<XStr> &texts);

XStr getUrl(const frame &frame);
XStr getUserUrl(const frame &frame);
frame makeUrlFrame(uint32_t id, const XStr &url);
frame makeUserUrlFrame(textEncoding encoding, const XStr &description, const XStr &url);

struct picture {
    int type;   // 0 to 20
    XStr description;
    std::span<const uint8_t> data;
};

// Nothing for a link to a picture, either.
std::optional<picture> pictureInfo(const frame &frame);
frame makePicture(const picture &picture);

}   // namespace id3parser
