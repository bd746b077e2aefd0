/*
 * A constant table describes the columns, and callers get a view of it rather than a copy. The
 * view covers the whole table or stops one entry short, depending on the caller's flag. The
 * default selection is a list of names that must match entries of the table. It takes the same
 * flag, and both calls need the same value for each default name to be found in the view.
 */
#include "ui/models/file_columns.h"

namespace
{

using enum FileColumn::Group;
using enum FileColumn::Kind;

// Omitted fields take the defaults of FileColumn: "Compression" is Text and 140 wide, "Size" is a
// Number and thus 90 wide. "Folder" must stay the last entry, because fileColumns() hides it by
// shortening the view, so new columns go before it.
constexpr FileColumn Columns[] = {
    {"Name", Main, Text, 220},
    {"Size", Main, Number},
    {"Type", Main, Text, 90},
    {"Date Modified", Main, Date},
    {"Date Created", Main, Date},
    {"Date Accessed", Main, Date},
    {"Bit Rate", Main, Number},
    {"Channels", Main, Number},
    {"Length", Main, Number},
    {"Sample Rate", Main, Number},
    {"Sample Size", Main, Number},
    {"Compression", Main},
    {"Artist", Tags},
    {"Title", Tags},
    {"Album", Tags},
    {"Track", Tags, Number},
    {"Year", Tags, Number},
    {"Genre", Tags, Text, 100},
    {"Album Artist", Tags},
    {"Album Artist - Album - Disc - Track", Tags},
    {"Album - Disc - Track", Tags},
    {"Band", Tags},
    {"Tempo", Tags, Number},
    {"Comment", Tags},
    {"Compilation", Tags},
    {"Composer", Tags},
    {"Conductor", Tags},
    {"Disc", Tags, Number},
    {"Encoded by", Tags},
    {"Label", Tags},
    {"Last Played", Tags},
    {"Mood", Tags},
    {"Playcount", Tags, Number},
    {"Rating", Tags, Number},
    {"Style", Tags},
    {"Title Sort", Tags},
    {"Artist Sort", Tags},
    {"Album Artist Sort", Tags},
    {"Album Sort", Tags},
    {"SoloistsSort", Tags},
    {"ComposerSort", Tags},
    {"ConductorSort", Tags},
    {"CorrivexResult", Tags},
    {"Replaygain_Track_Gain", Tags, Number},
    {"Replaygain_Track_Peak", Tags, Number},
    {"Replaygain_Album_Gain", Tags, Number},
    {"Replaygain_Album_Peak", Tags, Number},
    {"Orchestra", Tags},
    {"Soloists", Tags},
    {"Instrument", Tags},
    {"Period", Tags},
    {"Chorus", Tags},
    {"ISRC", Tags},
    {"UPC", Tags},
    {"Copyright", Tags},
    {"Lyrics", Tags},
    {"Work", Tags},
    {"Movement Name", Tags},
    {"Movement Count", Tags},
    {"Movement Number", Tags},
    {"Catalog #", Tags},
    {"Atoms", ExtendedProperties},
    {"Audio Quality", ExtendedProperties},
    {"Channel Coupling", ExtendedProperties},
    {"Channel Mapping", ExtendedProperties},
    {"Contains", ExtendedProperties},
    {"Encoder", ExtendedProperties},
    {"Encoder Settings", ExtendedProperties},
    {"Gapless", ExtendedProperties},
    {"ID Tag", ExtendedProperties},
    {"MPEG Technical", ExtendedProperties},
    {"MPEG Version", ExtendedProperties, Number},
    {"Riff Chunks", ExtendedProperties},
    {"Sample Count", ExtendedProperties, Number},
    {"Wave Header", ExtendedProperties},
    {"Folder", Main, Text, 220},
};

}   // namespace

std::span<const FileColumn> fileColumns(bool haveFolder)
{
    // The array has static storage, so the span stays valid for as long as the program runs.
    return {Columns, std::size(Columns) - (haveFolder ? 0 : 1)};
}

// Only as many as fit into a window of the default size.
QStringList defaultFileColumns(bool haveFolder)
{
    // Spelled exactly as in the table, since the name is what identifies a column.
    QStringList names = {"Name", "Artist", "Title", "Length", "Type"};
    if (haveFolder)
        names.append("Folder");
    return names;
}
