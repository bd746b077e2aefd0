/*
 * Makes the tags for ripped files and saves the cover as a picture beside them. BuildRipTags()
 * works from the metadata, the encoder and the disc's table of contents, while BuildResultTags()
 * takes over what was found out about the audio itself. Both write only the elements that
 * ChosenTagElements() reads from the settings. SaveCoverArt() handles each path once in a rip, and
 * stores a key of what it wrote, so that a later rip can replace its own cover but keeps the
 * pictures of others.
 */
#include "cdrip/encoding/rip_tags.h"

#include "artwork/artwork_elem.h"
#include "cdrip/encoding/output_files.h"
#include "cdrip/encoding/tag_elements.h"
#include "core/application.h"
#include "core/files/file.h"
#include "core/files/file_numbers.h"
#include "core/files/folders.h"
#include "core/files/free_names.h"
#include "core/settings/settings.h"
#include "core/sha1.h"
#include "core/text/options.h"
#include "core/text/text_tools.h"
#include "engine/queries/encoder_descriptor.h"
#include "images/image_bytes.h"
#include "metadata/disc_ids.h"
#include "naming/pattern.h"
#include "naming/replacement.h"
#include "naming/variables.h"
#include "tags/artwork.h"
#include "tags/dates.h"
#include "tags/playlists/cue_sheet.h"
#include "tags/qx_tag.h"

#include <algorithm>

namespace
{

void RemoveUnselected(NTag &tags, const XStrList &chosen)
{
    std::erase_if(tags.Tags, [&](const STInternalTag &tag) { return !IsFieldChosen(tag.Name, chosen); });
}

// A work alone is not enough: the mark is set only if there is also something to show about the
// movement.
void MarkWork(NTag &tags)
{
    const auto has = [&](const wchar_t *name) { return !tags.GetValue(name).IsEmpty(); };
    if (has(L"work") && (has(L"Movement Name") || has(L"Movement Count") || has(L"Movement Number")))
        tags.SetValue(L"Show Work Movement", L"1");
}

XStr FormatValue(XStr value, RipTagOption::Forms form)
{
    // Positions count from 1, and 0 means that there is no slash. For "3/12", slash is 2 and count
    // is 12.
    const int64_t slash = value.FindChar(L'/');
    const int64_t count = slash ? value.Mid(slash + 1).ToInt64() : 0;
    switch (form) {
    case RipTagOption::WithoutCount:
        return slash ? value.Left(slash - 1) : value;
    case RipTagOption::TwoDigits:
        // Anything that does not begin with a digit, such as "A1", has no number to pad and stays
        // as it is. Otherwise "3/12" becomes "03/12", and "3" or "3/" becomes "03", since a count
        // of 0 is left out.
        if (!MatchesPattern(value.Left(1), L"#"))
            return value;
        return XStr::Printf(count ? L"%02lld/%02lld" : L"%02lld", value.ToInt64(), count);
    case RipTagOption::YearOnly:
        return YearWithoutDate(value);
    case RipTagOption::SingleValue:
        // Several values are separated by '\r', and the first is kept. Without a separator, find()
        // returns npos, and substr() takes the whole text.
        value = value.Text().substr(0, value.Text().find(L'\r'));
        value.Trim();
    }
    return value;
}

}   // namespace

XStrList ChosenTagElements(const XStr &writeTagElements)
{
    // The setting holds the names separated by '\r'. An empty one does not mean that nothing is
    // written, but that the defaults apply.
    if (!writeTagElements.IsEmpty())
        return XStrList(writeTagElements, L"\r");
    XStrList defaults;
    for (const RipTagElement &element : RipTagElements)
        if (element.IsDefault)
            defaults.Add(element.Name);
    return defaults;
}

// A field that belongs to no element in the table can't be deselected by the user, so it counts as
// chosen.
bool IsFieldChosen(const XStr &field, const XStrList &chosen)
{
    const XStr name = TagElementDisplayName(field);
    const auto isName = [&](const RipTagElement &element) { return name.Equals(element.Name, true); };
    return std::ranges::none_of(RipTagElements, isName) || chosen.Find(name, true);
}

NTag BuildRipTags(NTag tags, uint32_t frames, const STTrackEncoder &output, const RipSettings &settings,
                  const STMetaCDTOCs &tocs)
{
    if (settings.DisableTagWriting)
        return {};
    const XStrList chosen = ChosenTagElements(settings.WriteTagElements);
    // TakeValue() also removes this internal field, so that it does not get into the file. The
    // answer is needed further down, after the selection.
    const bool hasPreEmphasis = tags.TakeValue(L"_TrackTechnical").Contains(L"Pre-Emphasis");
    // Comes before the selection, so that the mark depends on all fields of the track and can
    // itself be removed as unselected.
    MarkWork(tags);
    RemoveUnselected(tags, chosen);
    // A picture that can't be decoded stays as it is.
    (void)ShrinkTagArtwork(tags, settings.AlbumArtResize, settings.AlbumArtResizeKB);

    // Adds a value only if its element is chosen and there is something to write. The third
    // argument is for elements whose field has another name, such as "Source".
    const auto add = [&](const wchar_t *element, const XStr &value, const wchar_t *field = nullptr) {
        if (chosen.Find(element) && !value.IsEmpty())
            tags.Add(field ? field : element, value);
    };
    add(L"Source (ie CD (Lossless))", L"CD (Lossless)", L"Source");
    add(L"Encoded By", L"Vellumsong " + GetAppVersion());
    add(L"Encoder", output.Encoder);   // the worker may replace the name by the codec's version
    add(L"Encoder Settings", DescribeEncoderSettings(output.EncoderArgs));
    add(L"Length", XStr::FromInt64(FramesToMS(frames)));
    if (hasPreEmphasis)   // players may apply de-emphasis if they find "Yes"
        add(L"Pre-Emphasis", output.IsDeemphasized() ? L"Removed" : L"Yes");
    // Does not depend on the chosen elements, unlike the field above. It is left out if the audio
    // no longer has the pre-emphasis.
    if (hasPreEmphasis && output.IsCueImage() && !output.IsDeemphasized())
        tags.Add(CuePreemphasisField, L"1");
    // With GapFrames above 0, a value of "150:9000" becomes "0:9000": the part before the colon is
    // replaced, and the rest stays.
    if (const XStr gap = tags.GetValue(L"_cdgap"); output.GapFrames > 0 && !gap.IsEmpty())
        tags.SetValue(L"_cdgap", L"0" + gap.Mid(gap.FindChar(L':')));   // the audio starts at frame 0
    if (tocs.Valid) {
        // An image and the effect for several files get the table of contents even if the user has
        // not chosen it.
        if (chosen.Find(L"Raw CD TOC") || output.IsCueImage() ||
            output.DSPEffects.Contains(L"CUE Sheet - Multiple Files"))
            tags.AddData(L"_cdtoc", TOCToBytes(CopyTOCClamped(tocs.CDTocCDExtraLBA)));
        add(L"CDDB Disc ID", XStr::Hex32(ComputeCDDBDiscId(tocs.CDTocRawLBA)));
    }
    // Only changes fields that are still there after the selection. The options are in the same
    // list of chosen names as the elements.
    for (const RipTagOption &option : RipTagOptions)
        if (STInternalTag *const field = tags.Find(option.Field); field && chosen.Find(option.Name))
            field->Value = FormatValue(field->Value, option.Form);
    return tags;
}

NTag BuildResultTags(const NTag &metadata, const RipSettings &settings)
{
    NTag tags;
    if (settings.DisableTagWriting)
        return tags;
    const XStrList chosen = ChosenTagElements(settings.WriteTagElements);
    if (const XStr hdcd = metadata.GetValue(L"_HDCD"); chosen.Find(L"HDCD") && !hdcd.IsEmpty())
        tags.Add(L"HDCD", hdcd);
    // HDCD is handled before this, because it does not depend on verification.
    if (!settings.MayVerify)
        return tags;
    const XStr result = metadata.GetValue(L"CorrivexResult"), discId = metadata.GetValue(L"CorrivexDiscID");
    // The result and the disc ID are written together or not at all.
    if (chosen.Find(L"Corrivex Result") && !result.IsEmpty() && !discId.IsEmpty()) {
        tags.Add(L"CorrivexResult", result);
        tags.Add(L"CorrivexDiscID", discId);
    }
    if (const XStr crc = metadata.GetValue(L"_CRC"); chosen.Find(L"Checksum") && !crc.IsEmpty())
        tags.Add(L"_CRC", crc);
    return tags;
}

// Returns whether the file's folder also holds songs that are not from this disc.
static bool IsAmongOtherSongs(const RipContext &rip, const XStr &rippedFile)
{
    // Collects the outputs of all tracks in the rip, and earlier ones unless they are of another
    // disc. Only files with the extension of the ripped one are compared with them, so pictures
    // and ".tmp" files don't count as songs.
    std::set<XStr> own;
    for (const STCDTrack *const track : rip.Tracks) {
        for (const STTrackEncoder &output : track->lstTrackEncoders)
            own.insert(output.OutputName);
        for (const STEarlierOutput &earlier : track->lstEarlierOutputs)
            if (!earlier.IsOfOtherDisc)
                own.insert(earlier.Path);
    }
    XFindFile song(L"*" + GetFileExtension(rippedFile), GetParentFolder(rippedFile));
    while (song.FindNext())
        if (!own.contains(song))
            return true;
    return false;
}

// Identifies a cover that was saved for this disc, together with its contents. A user's own picture, or that
// of another album in the same folder, gives another text.
static XStr SavedCoverKey(const XMem &picture, const XStr &path, const XStr &discId)
{
    // The zero bytes keep the parts apart. Without them, "ab" with "c" would give the same text as
    // "a" with "bc".
    const std::string text = PathToOS(path) + '\0' + discId.ToUTF8() + '\0';
    const auto digest = SHA1Digest(text + std::string(AsText(picture)));
    return XStr::FromBytesHex(digest.data(), digest.size());
}

// The cover of an earlier rip is replaced by the one that the user has chosen since then. Any other picture
// is kept, also as the only one, if the folder is shared. Returns the path of the file, which has another
// name if another picture was there; empty with errno on failure.
static XStr SaveCover(const XMem &picture, const XStr &path, const XStr &discId, bool isFolderShared)
{
    constexpr const wchar_t *savedCovers = L"CDRipper_SavedCovers";
    constexpr size_t maxKeys = 500;
    XStrList keys;
    XRegistry::GetStringList(keys, savedCovers);
    const bool isFree = !FileExists(path);
    XMem old;
    // The file is ours if its present contents, path and disc give a key in the list. The key is
    // removed at the same time, but the stored list changes only if the new cover is written under
    // this path.
    const bool isOurs =
        !isFree && XFile::LoadFile(path, old) && keys.RemoveAll(SavedCoverKey(old, path, discId)) > 0;
    // The other picture stays the only one, and its path is returned as if it had been saved, so
    // the caller reports nothing.
    if (!isFree && !isOurs && isFolderShared)
        return path;
    ReplaceableFiles replaceable;
    if (isOurs)
        replaceable.Add(path);
    const XStr saved = WriteUnderFreeName(picture.data(), picture.size(), path, replaceable);
    // A cover that had to take another name is not remembered, so later rips treat it like a
    // picture of the user.
    if (saved == path && (isFree || isOurs)) {
        keys.Add(SavedCoverKey(picture, path, discId));
        // New keys are added at the end, so the first is the oldest. A cover whose key was dropped
        // is no longer replaced.
        if (keys.Count() > maxKeys)
            keys.RemoveAt(0);
        (void)XRegistry::SetStringList(keys, savedCovers);   // the next cover would only get another name
    }
    return saved;
}

XStr SaveCoverArt(const RipContext &rip, const STCDTrack &track, const XStr &rippedFile,
                  const XStr &sharedFolder)
{
    // The cover points into this copy of the metadata, which therefore has to live until the
    // picture is copied.
    const NTag metadata = track.MetaData.Get();
    const STInternalTag *const cover = FindCover(metadata);
    // An empty text means that there is nothing to report, whether a cover was saved or none was
    // wanted. Only failures return a message.
    if (rip.Settings.AlbumArtName.IsEmpty() || !cover || cover->Data.empty())
        return {};
    NTag variables = NamingVariablesFromTags(metadata);
    if (!variables.Contains(L"artist"))
        variables.Add(L"artist", L"Unknown Artist");
    const uint64_t disc = rip.Status.m_currentDiscUnique;
    variables.SetValue(L"[filename]", GetFileTitle(rippedFile));
    // Disc 42 and track 7 give 42007. The remainder keeps a track number of 1000 or more from
    // changing the part of the disc.
    variables.SetValue(L"unique", XStr::FromUInt64(disc * 1000 + track.TrackNumber % 1000));
    variables.SetValue(L"discunique", XStr::FromUInt64(disc));
    const XStr discId = XStr::Hex32(ComputeCDDBDiscId(rip.TOCs.CDTocRawLBA));
    variables.SetValue(L"cddb_id", discId);
    XStr name = ExpandNamingPattern(rip.Settings.AlbumArtName, variables, {L"[filename]"}, true);
    // A pattern without variables, such as "Folder.jpg", expands to itself. In the shared folder,
    // albums would compete for that name, so the picture is named after the song there: "05
    // Song.flac" gets "05 Song.jpg".
    const bool isSameForAllAlbums = name == rip.Settings.AlbumArtName;
    if (isSameForAllAlbums && IsSameFile(GetParentFolder(rippedFile), sharedFolder))
        name = GetFileTitle(rippedFile) + GetFileExtension(name);
    const XStr path = FindFileInAnyCase(AppendGeneratedPath(GetParentFolder(rippedFile), name));
    // The path is noted before the attempt, so that the other tracks of an album neither write the
    // same cover again nor repeat its error.
    if (!rip.CoversWritten.insert(path).second)
        return {};
    XMem picture = cover->Data;
    ShrinkImageBytes(picture, rip.Settings.AlbumArtResize, rip.Settings.AlbumArtResizeKB);
    EnsureJPEGArt(picture);
    // The folder is searched for other songs only if a picture is there already, since otherwise
    // there is none to protect.
    const bool isFolderShared = isSameForAllAlbums && FileExists(path) && IsAmongOtherSongs(rip, rippedFile);
    const XStr saved =
        CreateFolderPath(GetParentFolder(path)) ? SaveCover(picture, path, discId, isFolderShared) : XStr();
    if (saved.IsEmpty())
        return L"Could not save cover art: " + GetLastErrorText();
    // The cover was saved, if under another name, so this is added as a note and the function
    // still returns no failure.
    if (saved != path)   // players go on showing the other picture
        rip.AddError({}, {{}, path, {}, {FormatOtherName(saved).c_str()}, STErrorInfo::Plain, true});
    return {};
}
