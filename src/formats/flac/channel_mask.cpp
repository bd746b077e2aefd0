/*
 * Translates between the speaker mask of a wave format and the Vorbis comment that carries it, and
 * keeps that comment out of the tags. All functions find it by the same case-insensitive test.
 * Seven channels are handled apart in both directions, so that the usual mask is never written.
 */
#include "formats/flac/channel_mask.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include <strings.h>

namespace
{

// 6.1 channels as FLAC defines them, unlike DefaultChannelMask: with back centre, left side and right side.
constexpr uint32_t SevenChannelMask = 0x70F;

bool IsChannelMaskComment(const std::string &comment)
{
    constexpr size_t length = sizeof ChannelMaskName - 1;
    // If the names match, the text has at least this length, so the index reaches its terminating
    // zero at worst.
    return strncasecmp(comment.c_str(), ChannelMaskName, length) == 0 && comment[length] == '=';
}

std::vector<std::string> FindChannelMaskComments(const VorbisComments &comments)
{
    std::vector<std::string> found;
    std::ranges::copy_if(comments.List, std::back_inserter(found), IsChannelMaskComment);
    return found;
}

}   // namespace

uint32_t ReadChannelMask(const VorbisComments &comments, uint32_t channels)
{
    for (const std::string &comment : FindChannelMaskComments(comments)) {
        // The size includes the terminating zero of the name, which here makes up for the "=".
        const char *const value = comment.c_str() + sizeof ChannelMaskName;
        if (strncasecmp(value, "0x", 2) == 0)
            return static_cast<uint32_t>(std::strtoul(value, nullptr, 16));
    }
    return channels == 7 ? SevenChannelMask : 0;
}

std::string ChannelMaskComment(const XWaveFormat &format)
{
    const uint16_t channels = format->nChannels;
    const uint32_t mask = SpeakersOf(format);
    const uint32_t usual = channels == 7 ? SevenChannelMask : DefaultChannelMask(channels);
    // A mask must name one speaker per channel: 0x13F has seven bits and is written for 7
    // channels, but not for 6.
    if (channels <= 2 || std::popcount(mask) != channels || mask == usual)
        return {};
    char value[16];
    snprintf(value, sizeof value, "0x%04X", mask);
    return value;
}

void KeepChannelMask(const VorbisComments &old, VorbisComments &comments)
{
    const std::vector<std::string> kept = FindChannelMaskComments(old);
    // Equal lists leave the edited comments and their order untouched.
    if (FindChannelMaskComments(comments) == kept)
        return;
    std::erase_if(comments.List, IsChannelMaskComment);
    comments.List.insert(comments.List.end(), kept.begin(), kept.end());
}

VorbisComments WithoutChannelMask(VorbisComments comments)
{
    std::erase_if(comments.List, IsChannelMaskComment);
    return comments;
}
