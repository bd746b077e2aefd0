/*
 * Turns a mask comment among the Vorbis comments into a channel mask, falling back on the number
 * of channels, and does the reverse for a format that is to be written. One test of the comment's
 * name serves reading, keeping and removing, so these agree on which comments count. Keep takes
 * the mask from the old comments, whatever the new ones say.
 */
#include "formats/flac/speakers.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include <strings.h>

namespace
{

// Back centre comes before the side channels.
constexpr uint32_t SevenSpeakers = 0x70F;

bool IsChannelMaskComment(const std::string &comment)
{
    constexpr size_t length = sizeof FlacSpeakers::Name - 1;
    return strncasecmp(comment.c_str(), FlacSpeakers::Name, length) == 0 && comment[length] == '=';
}

std::vector<std::string> OnlyThem(const VorbisComments &comments)
{
    std::vector<std::string> found;
    std::ranges::copy_if(comments.List, std::back_inserter(found), IsChannelMaskComment);
    return found;
}

}   // namespace

uint32_t FlacSpeakers::Find(const VorbisComments &comments, uint32_t channels)
{
    for (const std::string &comment : OnlyThem(comments)) {
        // The size of Name includes its terminating zero, which makes up for the equals sign.
        const char *const value = comment.c_str() + sizeof Name;
        // A value without this prefix is passed over, so a later comment can still decide.
        if (strncasecmp(value, "0x", 2) == 0)
            return static_cast<uint32_t>(std::strtoul(value, nullptr, 16));
    }
    return channels == 7 ? SevenSpeakers : 0;
}

std::string FlacSpeakers::Describe(const XWaveFormat &format)
{
    const uint16_t channels = format->nChannels;
    const uint32_t mask = format.IsExtensible() ? format->dwChannelMask : DefaultChannelMask(channels);
    const uint32_t own = channels == 7 ? SevenSpeakers : DefaultChannelMask(channels);
    // A mask needs one bit for each channel: 0x3F has six, so it suits six channels but not five.
    if (channels <= 2 || std::popcount(mask) != channels || mask == own)
        return {};
    char value[16];
    snprintf(value, sizeof value, "0x%04X", mask);
    return value;
}

void FlacSpeakers::Keep(const VorbisComments &old, VorbisComments &comments)
{
    const std::vector<std::string> kept = OnlyThem(old);
    if (OnlyThem(comments) == kept)
        return;
    std::erase_if(comments.List, IsChannelMaskComment);
    comments.List.insert(comments.List.end(), kept.begin(), kept.end());
}

VorbisComments FlacSpeakers::WithoutThem(VorbisComments comments)
{
    std::erase_if(comments.List, IsChannelMaskComment);
    return comments;
}
