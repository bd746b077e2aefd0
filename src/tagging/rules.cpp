/*
 * Applies the tag rules of an option string in a fixed sequence: texts, pictures, copied and
 * deleted fields, letter case, conditional rules, added fields and the user's script. Pictures are
 * exported before fields are deleted, so a rule can move them out of the tags into a file. The
 * functions for paths and sizes repeat only the steps on which their answer depends, and must be
 * kept in step with ApplyTagRules.
 */
#include "tagging/rules.h"

#include "tagging/artwork_rules.h"
#include "tagging/conditional_rules.h"
#include "tagging/field_rules.h"
#include "tagging/tag_script.h"
#include "tagging/text_rules.h"
#include "tags/artwork.h"

#include <algorithm>

namespace
{

// Returns the options map0, map1 and so on, up to the first missing or empty one.
XStrList ReadFamily(const XListElementValue &options, const wchar_t *name)
{
    XStrList values;
    for (int number = 0;; ++number) {
        XStr value = options.Value(name + XStr::FromInt64(number));
        if (value.IsEmpty())
            return values;
        values.Add(ShowQuotes(std::move(value), L"{qtD}"));
    }
}

// Reads a text with several lines from an option.
XStr ReadLines(const XListElementValue &options, const wchar_t *name)
{
    XStr text = options.Value(name);
    text.Replace(L"{_RET_}", L"\r\n");
    return ShowQuotes(std::move(text), L"{_QUTE_}");
}

uint32_t ReadLimit(const XListElementValue &options, const wchar_t *name)
{
    constexpr uint64_t otherwise = 10'000'000;
    const int64_t limit = options.Value(name).ToInt64();
    // A limit below 1 counts as none and gives ten million. One that needs more than 32 bits is
    // capped first, since the cast would wrap it to a small number.
    return static_cast<uint32_t>(limit < 1 ? otherwise : std::min<int64_t>(limit, UINT32_MAX));
}

XStr ReadFilePattern(const XListElementValue &options, const wchar_t *name)
{
    const XStr pattern = options.Value(name);
    // "(none)" and an empty option both mean that there is no such rule.
    return pattern == L"(none)" ? XStr() : pattern;
}

}   // namespace

// The rules that come before those for pictures.
static void ApplyTextRules(NTag &tags, const XListElementValue &options)
{
    const auto isOn = [&](const wchar_t *name) { return options.Contains(name); };

    XStrList replacements;
    SplitTextLines(ReadLines(options, L"charreplacement"), replacements);
    ReplaceTexts(tags, replacements);
    // Guests are told apart by "\r", so they must move before nomultiart joins them with "; ".
    if (isOn(L"mularttotitle"))
        MoveArtistsToTitle(tags);
    if (isOn(L"mulartfromtitle"))
        MoveArtistsFromTitle(tags);
    if (isOn(L"nomultiart"))
        ReplaceInMultiFields(tags, L"\r", L"; ");
    // If nomultiart is on too, this turns the separators that it just wrote back into "\r".
    if (isOn(L"fromcolonart"))
        ReplaceInMultiFields(tags, L"; ", L"\r");
    if (isOn(L"removemonthdayfromyear"))
        CutYear(tags);
    if (isOn(L"droptrackcount"))
        DropTotal(tags, L"Track");
    if (isOn(L"dropdisccount"))
        DropTotal(tags, L"Disc");
}

bool ApplyTagRules(NTag &tags, const XListElementValue &options, const XStr &source, const XStr &destination,
                   const STNStdReport &report, const ReplaceableFiles &replaceable)
{
    ApplyTextRules(tags, options);
    // Comes after the text rules, because the pattern may use fields that they change. An imported
    // picture is also converted, shrunk and exported below.
    ImportAlbumArt(tags, ReadFilePattern(options, L"importart"), source);
    if (options.Contains(L"arttojpg"))
        ConvertAlbumArtToJpeg(tags);
    if (!ShrinkTagArtwork(tags, ReadLimit(options, L"maxart"), ReadLimit(options, L"maxartkb")))
        StdReportInfo(L"Warning: a picture in the tags could not be made as small as wanted.", report,
                      "ShrinkTagArtwork");
    NTag unexported;
    if (!ExportAlbumArt(tags, ReadFilePattern(options, L"exportart"), destination, replaceable)) {
        StdReportInfo(L"The album art could not be exported, and stays in the tags.", report,
                      "ExportAlbumArt");
        // These copies outlive the rules below, which may delete the pictures although no file was
        // written.
        std::ranges::copy_if(tags.Tags, std::back_inserter(unexported.Tags), IsAlbumArtName,
                             &STInternalTag::Name);
    }

    CopyFields(tags, ReadFamily(options, L"map"));
    DeleteFields(tags, ReadFamily(options, L"delsingle"));
    const XStrList kept = ReadFamily(options, L"delexcept");
    // An empty list alone must not lead here, because KeepOnlyFields would then remove everything.
    // Only delall0 asks for that.
    if (!kept.IsEmpty() || options.Contains(L"delall0"))
        KeepOnlyFields(tags, kept);
    ChangeLetterCase(tags, static_cast<LetterCase>(options.IntValue(L"case")));
    ApplyConditionalRules(tags, ReadLines(options, L"rulemap"), source);
    // Comes after the deletions and the letter case, so that these don't touch what the user typed
    // here.
    AddFields(tags, ReadFamily(options, L"add"));
    const bool succeeded = RunTagScript(tags, ReadLines(options, L"scripttags"), report);
    // Done even if the script failed, and after it, so that no rule can lose a picture that wasn't
    // exported.
    tags.MergeMoveFrom(unexported, false);
    return succeeded;
}

int64_t EstimateArtworkSize(int64_t size, const XListElementValue &options)
{
    NTag cover;
    // A small cover in otherwise empty tags shows whether the deletion rules would remove it. If
    // so, the estimate is 0.
    ReplaceCover(cover, XMem(1));
    DeleteFields(cover, ReadFamily(options, L"delsingle"));
    const XStrList kept = ReadFamily(options, L"delexcept");
    if (!kept.IsEmpty() || options.Contains(L"delall0"))
        KeepOnlyFields(cover, kept);
    if (cover.Tags.empty())
        return 0;
    constexpr int64_t pixelsPerByte = 4;   // in photos, roughly
    const int64_t width = ReadLimit(options, L"maxart"), kilobytes = ReadLimit(options, L"maxartkb");
    // The smallest bound counts. With limits of 500 pixels and 100 kilobytes, 3,000,000 bytes
    // become 500 * 500 / 4 = 62,500, which is less than 102,400.
    return std::min({size, width * width / pixelsPerByte, kilobytes * 1024});
}

XStr GetImportedArtPath(NTag tags, const XListElementValue &options, const XStr &source)
{
    const XStr pattern = ReadFilePattern(options, L"importart");
    if (pattern.IsEmpty())
        return {};
    // Changes only the copy of the tags that this function was given.
    ApplyTextRules(tags, options);
    return GetImportedArtPath(tags, pattern, source);
}

XStr GetExportedArtPath(NTag tags, const XListElementValue &options, const XStr &destination)
{
    const XStr pattern = ReadFilePattern(options, L"exportart");
    if (pattern.IsEmpty())
        return {};
    // Of the rules before the export, only these change fields other than pictures, so the path is
    // the same as in ApplyTagRules.
    ApplyTextRules(tags, options);
    return GetExportedArtPath(tags, pattern, destination);
}
