/*
 * Chooses icons by name from three fixed tables. codecLogo() looks for a codec tile first and then
 * for a task, while effectLogo() searches a table of its own. Names are compared exactly,
 * including case, brackets and spaces, so a renamed encoder or effect loses its logo until the
 * table is changed too.
 */
#include "ui/pages/logos.h"

#include "ui/toolkit/icons.h"

namespace
{

// Codec tiles are colored by group, lossless or lossy, and tasks share a third color.
constexpr QRgb LosslessColor = 0x17756e, LossyColor = 0xb4500f, TaskColor = 0x667080;

// The vector keeps the table of tiles from being constexpr, unlike the glyph tables. It is filled
// at program start, so codecLogo() must not be called from the initializer of a global in another
// file.
struct CodecTile {
    const char *shortName;
    QRgb color;
    std::vector<std::wstring_view> names;   // of encoders, decoders and file formats
};
// Spelling variants are listed one by one, such as "M4A" and "m4a". For example, "Apple Lossless"
// gives a tile with the text ALAC in the lossless color. A name belongs in one tile only, since
// the first match wins.
const CodecTile CodecTiles[] = {
    {"AAC", LossyColor, {L"Apple AAC"}},
    {"AIFF", LosslessColor, {L"AIFF", L"AIFC"}},
    {"ALAC", LosslessColor, {L"Apple Lossless", L"m4a [Apple Lossless]"}},
    {"APE", LosslessColor, {L"Monkey's Audio", L"Monkeys Audio"}},
    {"CAF", LosslessColor, {L"CAF"}},
    {"DSD", LosslessColor, {L"DSD", L"DSD-sacd", L"dff", L"dsf"}},
    {"FLAC", LosslessColor, {L"FLAC"}},
    {"M4A", LossyColor, {L"M4A", L"m4a", L"m4a FDK (AAC)", L"m4a [AAC Lossy]", L"m4b", L"mp4"}},
    {"MP3", LossyColor, {L"MP3", L"mp3", L"mp3 (Lame)", L"MP3-mpeg123"}},
    {"MPC", LossyColor, {L"Musepack"}},
    {"OGG", LossyColor, {L"Ogg", L"Ogg Vorbis", L"Vorbis"}},
    {"OPUS", LossyColor, {L"Opus"}},
    {"SPX", LossyColor, {L"Speex"}},
    {"WAV", LosslessColor, {L"Wave", L"Wave64"}},
    {"WV", LosslessColor, {L"WavPack", L"Wavpack"}},
};

using Glyph = std::pair<std::wstring_view, const char *>;

// The brackets are part of the names: "[ReplayGain]" is found here, but "ReplayGain" only among
// the effects, so codecLogo() returns a null icon for it.
constexpr Glyph TaskGlyphs[] = {
    {L"Test Conversion", "check-lg"},      {L"[Arrange Audio]", "folder-fill"},
    {L"[Audio Info]", "info-lg"},          {L"[CUE Single File Image]", "disc-fill"},
    {L"[Calculate Audio CRC]", "hash"},    {L"[Channel Split]", "signpost-split-fill"},
    {L"[ID Tag Update]", "tag-fill"},      {L"[Length Split]", "scissors"},
    {L"[Multi Encoder]", "stack"},         {L"[ReplayGain]", "speedometer2"},
    {L"[Tag From Filename]", "tags-fill"},
};

// An effect without an entry still gets the general glyph.
constexpr Glyph EffectGlyphs[] = {
    {L"Audio CD - De-emphasis", "disc"},
    {L"Audio CD - Hidden Track Silence Removal", "disc"},
    {L"Audio CD - Remove Gaps", "disc"},
    {L"Audio CD - Silence Track Deletion", "disc"},
    {L"Bandpass Filter", "funnel"},
    {L"Bit Depth", "bar-chart-steps"},
    {L"CPU Throttle", "cpu"},
    {L"Channel Count", "speaker"},
    {L"Channel Mapper", "shuffle"},
    {L"Conditional Encoding", "signpost-split"},
    {L"Delete Destination File on Error", "trash"},
    {L"Delete Source File", "trash"},
    {L"Dynamic Range Compression", "arrows-collapse"},
    {L"Fade", "reception-4"},
    {L"Folder.jpg Preserve", "image"},
    {L"Force Non-Live", "hdd"},
    {L"Grabber", "crop"},
    {L"Graphic Equalizer", "sliders2-vertical"},
    {L"HDCD", "disc"},
    {L"Highpass", "funnel"},
    {L"ID Tag Processing", "tag"},
    {L"Insert Audio", "file-earmark-music"},
    {L"Karaoke (Voice, Instrument Removal)", "mic"},
    {L"Loop", "repeat"},
    {L"Lowpass", "funnel"},
    {L"Maximum Length", "clock"},
    {L"Minimum Length", "clock"},
    {L"Move Destination File on Error", "folder-x"},
    {L"Multi-CPU Force", "cpu"},
    {L"Play Sound After Conversion", "volume-up"},
    {L"Playlist Writer", "music-note-list"},
    {L"Preserve Source Attributes", "files"},
    {L"ReplayGain", "speedometer2"},
    {L"ReplayGain (Apply)", "speedometer2"},
    {L"Reverse", "rewind"},
    {L"Run External", "terminal"},
    {L"Speed", "fast-forward"},
    {L"Trim", "scissors"},
    {L"Trim Silence", "scissors"},
    {L"Verify Output Integrity", "check-circle"},
    {L"Volume Normalize", "speedometer2"},
    {L"Write Silence", "volume-mute"},
};

}   // namespace

QIcon codecLogo(std::wstring_view name)
{
    for (const CodecTile &tile : CodecTiles)
        if (std::ranges::find(tile.names, name) != tile.names.end())
            return textLogo(tile.shortName, QColor(tile.color));
    for (const auto &[task, glyph] : TaskGlyphs)
        if (task == name)
            return glyphLogo(glyph, QColor(TaskColor));
    return {};
}

QIcon effectLogo(std::wstring_view name)
{
    // The glyph is passed to icon() without a color, whereas a task with the same glyph, such as
    // "scissors", goes through glyphLogo() with TaskColor.
    for (const auto &[effect, glyph] : EffectGlyphs)
        if (effect == name)
            return icon(glyph);
    return icon("soundwave");
}
