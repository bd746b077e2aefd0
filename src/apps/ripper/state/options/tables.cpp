#include "apps/ripper/state/options/tables.h"

#include "apps/ripper/state/options/storage.h"
#include "cdrip/encoding/tag_elements.h"
#include "cdrip/verification/corrivex.h"
#include "metadata/lookup.h"
#include "metadata/rules.h"
#include "ui/models/quantities.h"

namespace
{

Field group(const wchar_t *id, const wchar_t *heading)
{
    return {id, FieldKind::Group, StoredAs::None, heading};
}

Field button(const wchar_t *id, const wchar_t *text)
{
    return {id, FieldKind::Button, StoredAs::None, text};
}

Field check(const wchar_t *id, const wchar_t *label)
{
    return {id, FieldKind::Check, StoredAs::Flag, label, false};
}

// For settings that turn something off ("No..."): the box is checked while the value is 0.
Field invertedCheck(const wchar_t *id, const wchar_t *label)
{
    return {id, FieldKind::Check, StoredAs::InvertedFlag, label, true};
}

Field popup(const wchar_t *id, const wchar_t *label, const XStrList &titles)
{
    return {id, FieldKind::Popup, StoredAs::Number, label, 0, indexedChoices(titles)};
}

Field count(const wchar_t *id, const wchar_t *label, int initial, int highest)
{
    return Field{id, FieldKind::Number, StoredAs::Number, label, initial}.withRange(1, highest);
}

Field text(const wchar_t *id, const wchar_t *label, const XStr &initial, const XStrList &suggestions = {})
{
    Field field = {id, FieldKind::Text, StoredAs::Text, label, initial};
    for (const XStr &suggestion : suggestions)
        field.choices.push_back({suggestion, suggestion});
    return field;
}

// A number with a unit. The user can choose a suggestion or type a value.
Field numberWithUnit(const wchar_t *id, const wchar_t *label, int initial, XStr (*title)(int64_t),
                     std::optional<double> (*typed)(const XStr &), const std::vector<int> &suggestions)
{
    Field field = {id, FieldKind::Text, StoredAs::Number, label, initial};
    for (const int number : suggestions)
        field.choices.push_back({title(number), title(number)});
    return std::move(field).keepingUnlisted(title).readingTyped(typed);
}

Field hiddenText(const wchar_t *id, const XStr &initial = {})
{
    return {id, FieldKind::Hidden, StoredAs::Text, {}, initial};
}

Field hiddenNumber(const wchar_t *id)
{
    return {id, FieldKind::Hidden, StoredAs::Number, {}, 0};
}

XStr speedTitle(int64_t speed)
{
    return speed == 0 ? XStr(L"(Maximum)") : XStr::Printf(L"x%d", speed);
}

XStr limitTitle(int64_t limit, const wchar_t *unit)
{
    return limit == 0 ? XStr(L"(no abort)") : XStr::Printf(L"%d %s%s", limit, unit, limit < 2 ? L"" : L"s");
}

XStr framesTitle(int64_t frames)
{
    return limitTitle(frames, L"frame");
}

XStr minutesTitle(int64_t minutes)
{
    return limitTitle(minutes, L"minute");
}

XStr kilobytesTitle(int64_t kilobytes)
{
    return kilobytes == 0 ? XStr(L"(none)") : XStr::Printf(L"%d KB", kilobytes);
}

XStr squareTitle(int64_t side)
{
    return XStr::Printf(L"%d x %d", side, side);
}

// The opposites of these functions, which also understand other units.

std::optional<double> typedFrames(const XStr &text)
{
    constexpr QuantityUnit units[] = {{L"frame", 1}, {L"frames", 1}};
    return text == framesTitle(0) ? 0 : parseQuantity(text, units);
}

std::optional<double> typedMinutes(const XStr &text)
{
    constexpr QuantityUnit units[] = {{L"minute", 1}, {L"minutes", 1}, {L"min", 1},
                                      {L"hour", 60},  {L"hours", 60},  {L"h", 60}};
    return text == minutesTitle(0) ? 0 : parseQuantity(text, units);
}

std::optional<double> typedKilobytes(const XStr &text)
{
    constexpr QuantityUnit units[] = {{L"KB", 1}, {L"K", 1}, {L"MB", 1024}, {L"M", 1024}, {L"GB", 1 << 20}};
    return text == kilobytesTitle(0) ? 0 : parseQuantity(text, units);
}

std::optional<double> typedSide(const XStr &text)
{
    constexpr QuantityUnit units[] = {{L"px", 1}, {L"pixels", 1}};
    const XStrList sides(text.Lower(), L"x");
    if (sides.Count() == 2)
        if (const auto side = parseQuantity(sides[0], units); side && side == parseQuantity(sides[1], units))
            return side;
    return parseQuantity(text, units);
}

std::vector<int> limitsFrom(int first)
{
    std::vector<int> limits = {0};
    for (int limit = first; limit <= 100; limit += limit < 20 ? 1 : 10)
        limits.push_back(limit);
    return limits;
}

}   // namespace

PageTable methodOptions()
{
    const Choices methods = {{L"&Burst", 0, L"Reads each track once, and can't notice silent errors"},
                             {L"&Secure", 1, L"Re-reads to recover errors"},
                             {L"&DbD", 2, L"Reads as a CD player does"}};
    const Choices speeds = numberChoices({0, 1, 2, 4, 6, 8, 10, 12, 16, 20, 24, 32, 40, 48, 52}, speedTitle);
    return {
        L"Ripping Method",
        {
            group(L"method", L"Method"),
            {L"RippingMethod", FieldKind::Radio, StoredAs::Number, {}, 0, methods},
            button(L"methodSettings", L"Settings...").enabledWhen(L"RippingMethod", {1, 2}),

            group(L"drive", L"Drive"),
            Field{L"RipSpeed", FieldKind::Popup, StoredAs::Number, L"Ripping speed", 0, speeds}
                .keepingUnlisted(speedTitle)
                .enabledWhen(HasDriveId),
            hiddenNumber(L"RipSpeedSecurePass2"),
            hiddenNumber(L"RipSpeedSecureBad"),
            popup(L"SpinUpTime", L"Spin-up time",
                  {L"None", L"125 ms", L"250 ms", L"500 ms", L"1 second", L"2 seconds", L"4 seconds",
                   L"8 seconds"})
                .enabledWhen(HasDriveId),
            popup(L"SpinDownAfter", L"Spin down after",
                  {L"Drive default", L"1 minute", L"2 minutes", L"4 minutes", L"8 minutes", L"16 minutes"})
                .enabledWhen(HasDriveId),
            check(L"OverRead", L"Read into lead-in and lead-out").enabledWhen(HasDriveId),
            noteField(L"Spin-up is for secure rips. When to spin down, drives decide themselves.")
                .shownWhen(HasDriveId),
            noteField(L"To make your drive visible to Vellumsong, please insert any audio CD first.")
                .shownWhen(HasDriveId, {0}),

            group(L"corrivex", L"Corrivex")
                .withHint(GetCorrivexServer().IsEmpty() ? L"has no server set: nothing is verified" : L""),
            invertedCheck(L"NoCorrivex", L"&Verify rips with Corrivex"),
            invertedCheck(L"NoCVDiffPressing", L"Check against other pressings"),
            {L"offset", FieldKind::Custom},

            group(L"whileRipping", L"While Ripping"),
            popup(L"WhenRipping", L"&Write files", {L"Beside destination", L"To temporary folder"}),
            popup(L"EjectAfterRip", L"&Eject afterwards",
                  {L"Never", L"Always", L"When all secure", L"When all accurate"}),
            noteField(L"Needs the method Secure, or Corrivex").shownWhen(L"EjectAfterRip", {2}),
            noteField(L"Needs Corrivex").shownWhen(L"EjectAfterRip", {3}),
            invertedCheck(L"NoDeemphasis", L"De-emphasise pre-emphasised tracks"),
            invertedCheck(L"NoTrackTechnical", L"Detect track technical details"),
            check(L"PreventHTOA", L"Ignore hidden track before track 1")
                .withHint(L"These three hold for all profiles, the last two from the next disc on"),
        }};
}

PageTable secureOptions()
{
    return {L"Secure",
            {
                group(L"reading", L"Reading"),
                count(L"MaxReReads", L"&Maximum re-reads", 34, 9999),
                check(L"UltraEnabled", L"&Ultra Secure passes"),
                count(L"UltraMinPasses", L"Minimum passes", 3, 99).enabledWhen(L"UltraEnabled"),
                count(L"UltraMaxPasses", L"Maximum passes", 6, 99).enabledWhen(L"UltraEnabled"),
                count(L"UltraFinishAfterCleanPasses", L"End after clean passes", 2, 99)
                    .enabledWhen(L"UltraEnabled"),

                group(L"drive", L"Drive").enabledWhen(HasDriveId),
                numberWithUnit(L"DriveCacheKB", L"&Read cache", 1024, kilobytesTitle, typedKilobytes,
                               {0, 256, 512, 1024, 2048, 4096, 8192}),
                button(L"detectCache", L"Detect Cache..."),
                check(L"UseC2", L"Use C&2 error pointers"),
                check(L"UseC2Safe", L"Read in 8 KB transfers"),
                button(L"detectC2", L"Detect C2 Support..."),

                group(L"givingUp", L"Giving Up a Track"),
                numberWithUnit(L"AbortAfterUnRecFrames", L"Unrecoverable", 0, framesTitle, typedFrames,
                               limitsFrom(1)),
                numberWithUnit(L"AbortAfterReRipFrames", L"To be re-ripped", 0, framesTitle, typedFrames,
                               limitsFrom(1)),
                numberWithUnit(L"AbortAfterTime", L"After ripping for", 0, minutesTitle, typedMinutes,
                               limitsFrom(3)),
                popup(L"SecureMarkErrorIfInsecure", L"Mark as error",
                      {L"Never", L"When insecure", L"When not verified"}),
                noteField(L"Such tracks are not saved").shownWhen(L"SecureMarkErrorIfInsecure", {1}),
                noteField(L"Needs Corrivex: only verified tracks are saved")
                    .shownWhen(L"SecureMarkErrorIfInsecure", {2}),
                check(L"SecureInterpolate", L"&Interpolate unrecoverable frames"),
                check(L"SecureCancelIfInsecure", L"Cancel the disc after an insecure track"),

                group(L"log", L"Secure Ripping Log"),
                popup(L"LogContents", L"Contents", {L"Every bad frame", L"Summary only"}),
                invertedCheck(L"NoLogAddToInfo", L"Add to the information log"),
                check(L"LogWriteToFile", L"&Write to a file"),
                text(L"LogFileName", L"File name", L"[rippedtopath]/Secure Ripping Log.txt")
                    .enabledWhen(L"LogWriteToFile"),
            }};
}

PageTable playerEmulationOptions()
{
    return {L"DbD",
            {
                group(L"emulation", L"Standard CD Player Emulation"),
                noteField(L"For discs that are defective by design: each track is read once, and what can't "
                          L"be read is bridged."),
                check(L"DbDInterpolate", L"&Interpolate the frames that the drive flags")
                    .withHint(L"Needs a drive that reports C2 error pointers"),
                button(L"detectC2", L"Detect C2 Support...").enabledWhen(HasDriveId),
            }};
}

PageTable albumArtOptions()
{
    return {L"Album Art",
            {
                group(L"size", L"Size"),
                numberWithUnit(L"AlbumArtResize", L"Maximum &pixel size", 1000, squareTitle, typedSide,
                               {300, 500, 600, 800, 1000, 1200, 1500, 2000, 3000})
                    .withRange(1, 100'000),
                numberWithUnit(L"AlbumArtResizeKB", L"Maximum &file size", 750, kilobytesTitle,
                               typedKilobytes, {100, 200, 300, 500, 750, 1000, 2000, 5000})
                    .withRange(1, 1'000'000),
                noteField(L"Applies to ripped files only: a disc keeps its cover for other profiles."),
                group(L"file", L"Beside the Ripped Files"),
                text(L"AlbumArtStr", L"&Write the cover as", {},
                     {L"(none)", L"Folder.jpg", L"Cover.jpg", L"[album].jpg", L"[artist] - [album].jpg"}),
            }};
}

PageTable glossorbOptions()
{
    const XStrList albumPatterns = {
        L"(never)",
        L"[album], Disc [discnum]",
        L"[album], Disc [SETLEN]2,48,,[discnum][]",
        L"[album], Disc [discnum] / Disc [disctotal]",
        L"[album], Disc [SETLEN]2,48,,[discnum][] / Disc [SETLEN]2,48,,[disctotal][]",
        L"[album], CD[discnum]",
        L"[album], CD[SETLEN]2,48,,[discnum][]",
        L"[album], CD[discnum] / CD[disctotal]",
        L"[album], CD[SETLEN]2,48,,[discnum][] / CD[SETLEN]2,48,,[disctotal][]",
    };
    return {
        L"Glossorb",
        {
            group(L"rules", L"Rules for Retrieved Metadata"),
            text(L"GlossorbDiscNumToAlbum1", L"Add the &disc number to the album", albumPatterns[0],
                 albumPatterns),
            invertedCheck(L"GlossorbNoAllGenresSame", L"Give every track the genre of the first"),
            invertedCheck(L"GlossorbNoLeadArtistToFirst", L"Name an artist of 70% of the tracks first"),
            invertedCheck(L"GlossorbNoArtistsTo70PC", L"Give an artist of 70% of the tracks to all of them"),
            invertedCheck(L"GlossorbNoReplaceTheInArtists", L"Write \"The Artist\" as \"Artist, The\""),
            invertedCheck(L"GlossorbNoReplaceCommaInArtists", L"Split artists at commas"),
            invertedCheck(L"GlossorbNoDetectMultiArtists", L"Split artists at separators such as \"feat.\""),
            button(L"separators", L"&Separators..."),
            hiddenText(L"GlossorbMultiArtists", DefaultMultiArtistSeparators),
            hiddenText(L"GlossorbChrReplacement"),
        }};
}

PageTable tagElementOptions()
{
    return {L"ID Tags",
            {invertedCheck(L"DisableTagWriting", L"&Write tags into ripped files"),
             hiddenText(L"WriteTagElements", ChosenTagElements({}).Join(L"\r"))}};
}

PageTable customTagOptions()
{
    return {L"Custom Tags", {hiddenText(L"CustomTags")}};
}

PageTable cacheOptions()
{
    return {
        L"Cache",
        {
            group(L"cache", L"Vellumsong Cache"),
            noteField(
                L"Keeps the metadata of the discs that you have inserted, your edits included. When it is "
                L"full, the oldest are forgotten."),
            count(L"QxCacheMaxSize1", L"&Maximum size", 200, 1'000'000).withUnit(L"MB"),
        }};
}

PageTable onlineOptions()
{
    return {L"Online",
            {group(L"freedb", L"freedb"), text(L"CD-CDDBServer2", L"CDDB &server", DefaultCDDBServer)}};
}

TextPairs parseCustomTags(const XStr &stored)
{
    TextPairs tags;
    for (const XStr &item : XStrList(stored, L"\r"))
        if (const int64_t equals = item.FindChar(L'='))
            tags.emplace_back(item.Left(equals - 1), item.Mid(equals + 1));
    return tags;
}

XStr joinCustomTags(const TextPairs &tags)
{
    XStrList items;
    for (auto [name, value] : tags) {
        name.Replace(L"=", L"_");
        if (!name.IsEmpty() && name != NewCustomTagName)
            items.Add(name + L"=" + value);
    }
    return items.Join(L"\r");
}

TextPairs parseReplacements(const XStr &stored)
{
    const XStrList items(stored, L"\r\n");
    TextPairs replacements;
    for (size_t i = 0; i + 1 < items.Count(); i += 2)
        replacements.emplace_back(items[i], items[i + 1]);
    return replacements;
}

XStr joinReplacements(const TextPairs &replacements)
{
    XStrList items;
    for (const auto &[find, replacement] : replacements) {
        items.Add(find);
        items.Add(replacement);
    }
    return items.Join(L"\r\n");
}

XStr joinTagElements(const XStrList &checked)
{
    return checked.IsEmpty() ? XStr(L"\r") : checked.Join(L"\r");
}
