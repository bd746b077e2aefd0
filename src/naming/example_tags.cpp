/*
 * Builds the made-up tags from which the naming examples are formed. A table supplies the fixed
 * values, and NamingExampleTags adds those that depend on its arguments or on the current time.
 */
#include "naming/example_tags.h"

#include "core/clock.h"
#include "naming/variables.h"

// Each row holds a name and its value, and "\r" separates several values of one tag, such as two
// artists. Nothing here computes one row from another, so related rows must be changed together:
// 16 bits per sample go with 2 bytes, and a bitrate of 128000 with a k_bitrate of 128.
static constexpr const wchar_t *Example[][2] = {
    {L"artist", L"Artist\rArtist2"},
    {L"album", L"Album Title"},
    {L"album artist", L"Album Artist"},
    {L"title", L"Title"},
    {L"genre", L"Genre"},
    {L"year", L"2011 08 12"},
    {L"track", L"5/15"},
    {L"Composer", L"Composer\rComposer 2"},
    {L"Conductor", L"Conductor"},
    {L"Band", L"Band"},
    {L"ISRC", L"CC-XXX-YY-NNNNN"},
    {L"UPC", L"UPC"},
    {L"Label", L"Label"},
    {L"Mood", L"Mood"},
    {L"Style", L"Style"},
    {L"Tempo", L"Tempo"},
    {L"Orchestra", L"Orchestra"},
    {L"Soloists", L"Soloist1\rSoloist2"},
    {L"Instrument", L"Instrument1\rInstrument2"},
    {L"Period", L"Period"},
    {L"chorus", L"Chorus"},
    {L"catalog #", L"Catalog #"},
    {L"work", L"Work"},
    {L"movement name", L"Movement Name"},
    {L"movement count", L"6"},
    {L"movement number", L"2"},
    {L"title sort", L"Title Sort"},
    {L"artist sort", L"Artist Sort"},
    {L"album artist sort", L"Album Artist Sort"},
    {L"album sort", L"Album Sort"},
    {L"soloistssort", L"Soloists Sort"},
    {L"composersort", L"Composer Sort"},
    {L"conductorsort", L"Conductor Sort"},
    {L"origdrive", L""},
    {L"origpath", L"Folder1/Folder2/Folder3"},
    {L"origfilename", L"A Filename"},
    {L"unique", L"5754"},
    {L"length", L"125955"},
    {L"length_mmss", L"10.51"},
    {L"length_hhmmss", L"01.25.55"},
    {L"encoder", L"mp3 (Lame)"},
    {L"encoder+", L"mp3 (Lame) -q5"},
    {L"extension", L"mp3"},
    {L"origext", L"flac"},
    {L"cddb_id", L"3DF2700A"},
    {L"protected", L"No"},
    {L"id_tag", L"ID3v2.2"},
    {L"audio_quality", L"Medium (Lossy)"},
    {L"gapless", L"Yes"},
    {L"frequency", L"44100"},
    {L"channels", L"2"},
    {L"channels_subone", L"1"},
    {L"bits_per_sample", L"16"},
    {L"bytes_per_sample", L"2"},
    {L"bitrate", L"128000"},
    {L"k_bitrate", L"128"},
};

NTag NamingExampleTags(bool compilation, bool multiDisc)
{
    NTag tags;
    for (const auto &[name, value] : Example)
        tags.Add(name, value);
    // The disc tag is present in both cases, and only its value tells a set of three discs from a
    // single one.
    tags.Add(L"disc", multiDisc ? L"2/3" : L"1/1");
    if (compilation)
        tags.Add(L"Compilation", L"1");
    NamingAddNowVariables(tags);
    // The example has no source file that could supply a date, so the current time takes its
    // place.
    NamingAddSourceDate(tags, LocalTimeNow());
    return tags;
}
