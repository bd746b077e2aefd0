/*
 * Compares the start of a file with a table of signatures, from top to bottom, and returns the
 * first match. OpusHead must come before OggS, since an Opus file begins with OggS too.
 */
#include "engine/audio_signatures.h"

#include <algorithm>

const wchar_t *FindAudioExtension(std::string_view head)
{
    constexpr struct {
        std::string_view Signature;
        const wchar_t *Extension;
        size_t Offset = 0;
    } formats[] = {
        {"RIFF", L".wav"},          {"FORM", L".aif"},
        {"caff", L".caf"},          {"fLaC", L".flac"},
        {"OpusHead", L".opus", 28}, {"OggS", L".ogg"},
        {"wvpk", L".wv"},           {"MAC ", L".ape"},
        {"ftyp", L".m4a", 4},       {"\x30\x26\xB2\x75", L".wma"},
        {"ID3", L".mp3"},           {"\xFF\xFA", L".mp3"},
        {"\xFF\xFB", L".mp3"},      {"\xFF\xF2", L".mp3"},
        {"\xFF\xF3", L".mp3"},      {"\xFF\xF1", L".aac"},
        {"\xFF\xF9", L".aac"},
    };
    // The offset is limited to the size, since substr throws beyond it; a head that is too short
    // then doesn't match.
    for (const auto &format : formats)
        if (head.substr(std::min(format.Offset, head.size())).starts_with(format.Signature))
            return format.Extension;
    return nullptr;
}
