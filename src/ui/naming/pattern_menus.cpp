/*
 * Supplies the titles and texts of the pattern parts and complete patterns that a user can insert.
 * Constant tables hold them, and four functions turn these into lists, sorting all but the presets
 * and the user-defined tags. Entries that depend on the path of a source are in tables of their
 * own, which the functions leave out when hasSourcePath is false.
 */
#include "ui/naming/pattern_menus.h"

#include "naming/file_naming.h"
#include "ui/models/text.h"

#include <algorithm>
#include <span>

namespace
{

// The members point to string literals, so the tables need no construction at run time; list()
// makes the copies that callers get.
struct Snippet {
    const char *title, *text;
};

// The order here doesn't show, since tagSnippets sorts by title.
constexpr Snippet Tags[] = {
    {"Artist", "[artist]"},
    {"Album Artist", "[album artist]"},
    {"Album Title", "[album]"},
    {"Composer", "[composer]"},
    {"Conductor", "[conductor]"},
    {"Disc number", "[disc]"},
    {"Disc total", "[disc_total]"},
    {"Band", "[band]"},
    {"Compilation", "[compilation]"},
    {"Genre", "[genre]"},
    {"ISRC", "[isrc]"},
    {"Label", "[label]"},
    {"Mood", "[mood]"},
    {"Style", "[style]"},
    {"Tempo", "[tempo]"},
    {"Title", "[title]"},
    {"Track number", "[track]"},
    {"Track number (unpadded)", "[track_unpad]"},
    {"Total track count", "[track_total]"},
    {"Total track count (unpadded)", "[track_total_unpad]"},
    {"Year", "[year]"},
    {"UPC", "[upc]"},
    {"Orchestra", "[orchestra]"},
    {"Soloists", "[soloists]"},
    {"Instrument", "[instrument]"},
    {"Period", "[period]"},
    {"Chorus", "[chorus]"},
    {"Catalog #", "[catalog #]"},
    {"Work", "[work]"},
    {"Movement Name", "[movement name]"},
    {"Movement Count", "[movement count]"},
    {"Movement Number", "[movement number]"},
    {"Title Sort", "[title sort]"},
    {"Artist Sort", "[artist sort]"},
    {"Album Artist Sort", "[album artist sort]"},
    {"Album Sort", "[album sort]"},
    {"Soloists Sort", "[soloistssort]"},
    {"Composer Sort", "[composersort]"},
    {"Conductor Sort", "[conductorsort]"},
};

// Kept apart from Tags, so that these stay at the end, in this order. "tagname" and "delimiter"
// stand for what the user fills in.
constexpr Snippet UserTags[] = {
    {"User defined tag", "[tag]tagname[]"},
    {"User defined tags", "[tags]tagname,delimiter[]"},
};

constexpr Snippet Properties[] = {
    {"Audio Quality", "[audio_quality]"},
    {"Bitrate", "[bitrate]"},
    {"Bitrate (Kbps)", "[k_bitrate]"},
    {"Bits Per Sample", "[bits_per_sample]"},
    {"Bytes Per Sample", "[bytes_per_sample]"},
    {"Channels", "[channels]"},
    {"Channels -1", "[channels_subone]"},
    {"Encoder", "[encoder]"},
    {"Encoder Extra", "[encoder+]"},
    {"Encoder Extension", "[extension]"},
    {"Frequency", "[frequency]"},
    {"Gapless", "[gapless]"},
    {"ID Tag Type", "[id_tag]"},
    {"Length (seconds)", "[length_seconds]"},
    {"Length (miliseconds)", "[length]"},
    {"Length (mm:ss)", "[length_mmss]"},
    {"Length (hh:mm:ss)", "[length_hhmmss]"},
    {"Protected", "[protected]"},
    {"Now Time", "[time]"},
    {"Now Date", "[date]"},
    {"Now Day of Week", "[day_of_week]"},
    {"Now Year", "[now_year]"},
    {"Disc Unique Number", "[discunique]"},
    {"Track Unique Number", "[unique]"},
    {"CDDB Disc ID", "[cddb_id]"},
};

// Merged with Properties before sorting, so they appear among the others and not as a group.
constexpr Snippet SourceProperties[] = {
    {"Source Path", "[origpath]"},
    {"Source Filename", "[origfilename]"},
    {"Source Extension", "[origext]"},
};

// Each text is a complete call: the name in brackets, the arguments separated by commas, and "[]"
// as the end. The words between are placeholders. "&&" in a title shows as one "&" in a Qt menu,
// where a single one would mark a shortcut letter.
constexpr Snippet Functions[] = {
    {"Compilation", "[IFCOMP]included if compilation[]"},
    {"Not Compilation", "[IF!COMP]included if not a compilation[]"},
    {"Multi-Disc", "[IFMULTI]included if multi-disc[]"},
    {"Not Multi-Disc", "[IF!MULTI]included if not multi-disc[]"},
    {"Uppercase string", "[UPPER]string[]"},
    {"Lowercase string", "[LOWER]string[]"},
    {"Last Characters From String", "[RIGHT]count,string[]"},
    {"Grab Portion From String", "[GRAB]posfrom,posto,string[]"},
    {"Trim Start && Ending Spaces", "[TRIM]string[]"},
    {"Remove Portion of String", "[DEL]posfrom,posto,string[]"},
    {"Set String Length (increase or decrease)", "[SETLEN]count,pre,post,string[]"},
    {"Equals Test", "[IFEQUALS]tag,equals,string[]"},
    {"Not Equals Test", "[IF!EQUALS]tag,equals,string[]"},
    {"If Condition", "[IF]tag,condition,match,stringmatch,stringnomatch[]"},
    {"Tag Value Test", "[IFVALUE]tag,strifvalue,strnovalue[]"},
    {"Maximum Length", "[MAXLENGTH]maxlength,string[]"},
    {"Replace String", "[REPLACE]search,replacement,string[]"},
    {"Limit Word Count", "[WORD]string,wordcount[]"},
    {"Group a-c, d-f...", "[GROUP]group count,string[]"},
    {"Split a string around a character", "[SPLIT]split on,string,return index[]"},
};

// A variable such as [origpath] needs no end of its own, so the one "[]" closes the function.
constexpr Snippet FolderFunctions[] = {
    {"Remove First Folder", "[TRIMFIRSTFOLDER][origpath][]"},
    {"Remove Last Folder", "[TRIMLASTFOLDER][origpath][]"},
    {"Extract Folder x", "[FRONTFOLDER]pos[]"},
    {"Extract Folder count-x", "[BACKFOLDER]pos[]"},
};

// Separate from the other functions because the space in its text belongs to the date format.
// functionSnippets adds this table after its replacement of spaces, so this one stays an ordinary
// space.
constexpr Snippet DateFunctions[] = {
    {"Source Date", "[source_date]yyyymmdd hh.xx.ss.ms[]"},
};

// Nested functions need one "[]" each, as in the second preset, where two calls end in "[][]". In
// the third, [GRAB] from 1 to 1 takes the first character, so the artist "Echo" gives "E/Echo/"
// before the album.
constexpr Snippet SourcePresets[] = {
    {"Preserve Source Path and Filename", "[origpath]/[origfilename]"},
    {"Remove First Two Source Folders", "[TRIMFIRSTFOLDER][TRIMFIRSTFOLDER][origpath][][]/[origfilename]"},
    {"Create Folder with First Character from Artist",
     "[GRAB]1,1,[artist][]/[artist]/[album]/[origfilename]"},
    {"Group artists into 'a-c' 'd-f' folders", "[GROUP]3,[artist][]/[origfilename]"},
};

// An unwanted table gives an empty list, so callers can join the results without testing the
// condition themselves.
QList<PatternSnippet> list(std::span<const Snippet> table, bool isWanted = true)
{
    QList<PatternSnippet> snippets;
    if (isWanted)
        for (const Snippet &snippet : table)
            snippets.append(PatternSnippet{snippet.title, snippet.text});
    return snippets;
}

QList<PatternSnippet> sorted(QList<PatternSnippet> snippets)
{
    // Compares code units, so capitals come before small letters: "ISRC" precedes "Instrument".
    // std::sort doesn't keep the order of equal titles, so titles in one list should differ.
    std::sort(snippets.begin(), snippets.end(),
              [](const auto &a, const auto &b) { return a.title < b.title; });
    return snippets;
}

}   // namespace

QList<PatternSnippet> tagSnippets()
{
    return sorted(list(Tags)) + list(UserTags);
}

QList<PatternSnippet> propertySnippets(bool hasSourcePath)
{
    return sorted(list(Properties) + list(SourceProperties, hasSourcePath));
}

// Uses no-break spaces in the descriptions of arguments, so that each stays on one line.
QList<PatternSnippet> functionSnippets(bool hasSourcePath)
{
    QList<PatternSnippet> snippets = list(Functions) + list(FolderFunctions, hasSourcePath);
    // Changes copies, not the tables. The text "[GROUP]group count,string[]" can then no longer be
    // wrapped after "group". PatternEdit::pattern returns such spaces unchanged if the user leaves
    // them in.
    for (PatternSnippet &snippet : snippets) {
        snippet.title.replace(' ', QChar::Nbsp);
        snippet.text.replace(' ', QChar::Nbsp);
    }
    // Sorts only after joining, so that the date function takes its place among the others.
    return sorted(snippets + list(DateFunctions, hasSourcePath));
}

QList<PatternSnippet> presetPatterns(bool hasSourcePath)
{
    // Not sorted: the source presets keep the order of their table, and the ripper's default comes
    // last. Without a source path it is the only entry, so the result is never empty.
    return list(SourcePresets, hasSourcePath) +
           QList<PatternSnippet>{{"Default CD Ripper Naming", toQ(ZKTFileNaming::defaultRipperFormat)}};
}
