#include "engine/worker/tag_assembly.h"

#include "core/application.h"
#include "core/files/files.h"
#include "core/settings/settings.h"
#include "core/text/text_tools.h"
#include "engine/join_list.h"
#include "engine/module_lookup.h"
#include "engine/no_file.h"
#include "engine/queries/encoder_descriptor.h"
#include "engine/trace.h"
#include "net/media_file.h"
#include "net/media_types.h"
#include "tags/artwork.h"
#include "tags/common_names.h"
#include "tags/tag_text.h"

#include <algorithm>

namespace
{

// Replaces the value of an existing field. The field is moved to the end.
void Update(NTag &tags, const wchar_t *name, const XStr &value)
{
    if (tags.RemoveByName(name))
        tags.Add(name, value);
}

// Appends the source's format to the history of the audio, as in "CD >> Lossless [flac]".
void UpdateSource(NTag &tags, const NTag &properties, const XStr &sourcePath)
{
    const XStr current = tags.GetValue(L"Source");
    const XStr quality = properties.GetValue(L"Audio Quality");
    if (!tags.Contains(L"Source") || quality.IsEmpty() || quality == current)
        return;
    XStr value = current + L" >> " + quality;
    const XStr file = FirstSourceFile(sourcePath);
    const XStr extension = XMediaFile::IsURL(file) ? GetURLExtension(file) : GetFileExtension(file);
    if (!IsNoFileExtension(extension))
        value += L" [" + extension.Mid(2) + L"]";
    Update(tags, L"Source", value);
}

// Returns the name of the codec with its version, such as "libvorbis 1.3.7".
XStr DescribeEncoder(const XStr &encoder)
{
    const XStr version = GetComponentVersion(encoder);
    return version.IsEmpty() ? encoder : version;
}

void UpdateConversionTags(NTag &tags, const WorkerOptions &options, const NTag &properties,
                          const XStr &encoderOptions)
{
    for (const wchar_t *const name : {L"Encoding Tool", L"ENCODER_OPTIONS", L"EncodingSettings"})
        tags.RemoveByName(name);   // by other programs, about the source's encoder
    UpdateSource(tags, properties, options.Source);
    Update(tags, L"Encoded By", GetAppDisplayName() + L", " + GetAppVersion());
    if (options.Encoder == QXEncoderDesc::strMultiEncoder) {
        tags.RemoveByName(L"Encoder");
        tags.RemoveByName(L"Encoder Settings");
        return;
    }
    if (tags.Contains(L"Encoder"))   // getting the version may start a program
        Update(tags, L"Encoder", DescribeEncoder(options.Encoder));
    if (const XStr settings = DescribeEncoderSettings(encoderOptions); settings.IsEmpty())
        tags.RemoveByName(L"Encoder Settings");   // they are those of the source's encoder
    else
        Update(tags, L"Encoder Settings", settings);
}

// MP4 files store no picture types, and many programs give covers in ID3 tags the type "Other". Players use
// the first picture as the front cover then, but not all do so in other formats.
void NameFrontCover(NTag &tags)
{
    constexpr int frontCover = 3;
    const XStr suffix = AlbumArtTypeSuffix(frontCover);
    XStr type, description;
    STInternalTag *const first = tags.FindAlbumArt(1, &type, &description);
    const auto isFrontCover = [&suffix](const STInternalTag &element) {
        return IsAlbumArtName(element.Name) && element.Name.Contains(suffix, true);
    };
    if (first && PictureTypeNumber(type) == 0 && std::ranges::none_of(tags.Tags, isFrontCover))
        first->Name = MakeAlbumArtName(1, suffix.Mid(2), description);
}

// ID3 tags store some fields of players as comments.
void RemoveFields(NTag &tags, std::initializer_list<std::wstring_view> names)
{
    for (const std::wstring_view name : names) {
        tags.RemoveByName(name);
        tags.RemoveByName(L"Comment " + XStr(name));
    }
}

// Lines may be indented, as in lyrics.
void DropOuterSpaces(STInternalTag &tag)
{
    if (!tag.Name.Contains(L"lyrics", true) && !tag.Value.Contains(L"\n"))
        tag.Value.Trim();
}

// A popular player ends lines with carriage returns, at which others show no line break.
void UseCommonLineBreaks(STInternalTag &tag)
{
    const bool hasLines = tag.Name.Contains(L"lyrics", true) ||
                          IsOneOfNoCase(tag.Name, {L"Comment", L"Description", L"Long Description"});
    if (hasLines && !tag.HasSeveralValues && SplitValues(tag.Value).Count() > 1)
        UseLineFeeds(tag.Value);
}

bool HasSetting(const wchar_t *name)
{
    return XRegistry::GetDWORD(name) != 0;
}

}   // namespace

NTag AssembleTags(const WorkerOptions &options, XMem sourceTags, const XMem &sourceProperties,
                  bool keepReplayGain, const XStr &encoderOptions)
{
    NTag tags;
    for (const XListElementValue::Element &element : options.Arguments) {
        const XStr text = ShowQuotes(element.Value);
        const int64_t equals = text.FindChar(L'=');
        if (element.Name.Equals(L"tag", true) && equals >= 2)
            tags.Add(text.Left(equals - 1), text.Mid(equals + 1));
    }
    NTag source, properties;
    source.FromRaw(sourceTags);
    sourceTags = XMem();   // pictures can need much memory
    properties.FromRaw(sourceProperties);
    tags.MergeMoveFrom(source, false);

    const bool isConversion = options.Encoder != L"[Audio Info]" && options.Encoder != L"[Arrange Audio]" &&
                              options.Encoder != L"[ID Tag Update]";
    if (isConversion && !HasSetting(L"zKTNoUpdateEncoderTags"))
        UpdateConversionTags(tags, options, properties, encoderOptions);
    if (isConversion) {
        NameFrontCover(tags);
        // Before encoders reserve space for the tags; who writes them reports failures.
        (void)ConvertTagArtwork(tags);
        std::ranges::for_each(tags.Tags, UseCommonLineBreaks);
    }
    if (!HasSetting(L"zKTNoTagDropSpaces"))
        for (STInternalTag &tag : tags.Tags)
            DropOuterSpaces(tag);
    if (!keepReplayGain && !HasSetting(L"zKTNoDropRPGainTags")) {
        for (const wchar_t *name : ReplayGainFields)
            RemoveFields(tags, {name});
        RemoveFields(tags, {L"iTunNORM"});
    }
    RemoveFields(tags, {L"iTunSMPB"});   // the encoder delay of the source, which is wrong for the output
    // So are its length and the volume changes in its MP3 frames. The ripper states the length of the track.
    if (isConversion && !options.FromStandardInput)
        RemoveFields(tags, {L"Length", L"MP3GAIN_MINMAX", L"MP3GAIN_ALBUM_MINMAX", L"MP3GAIN_UNDO"});
    return tags;
}

bool WriteIDTags(const XStr &path, const XMem &tags, const XStr &tagFormatFileName,
                 const STNStdReport &report)
{
    const EntryTrace trace(report, "IDTagWriter");
    const auto nothingToDo = [&](const wchar_t *why) {
        StdReportDebug(why, report);
        return true;
    };
    if (tags.empty())
        return nothingToDo(L"Tags NOT written, empty data passed");
    if (!WritesFile(tagFormatFileName))
        return nothingToDo(L"Tags NOT written, file format is .ignore");
    clQxDecoder decoder;
    if (!LoadDecoderForFile(tagFormatFileName, decoder, report))
        return nothingToDo(L"Tags NOT written, no matching codec found");

    decoder.Set(Property::TemporaryFile);
    StdReportDebug(L"Writing tags...", report);
    const bool written = decoder.WriteTags(path, tags);
    StdReportDebug(written ? L"... writing tags succeeded" : L"... writing tags failed", report);
    return written;
}
