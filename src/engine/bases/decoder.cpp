/*
 * Runs the parts of decoding that formats share, around hooks such as ReadHeader, Decode and Seek.
 * Open resets the state and opens input_; OpenInput then reads the header and either passes the
 * request to delegate_ or reads tags, fills the audio information and prepares decoding.
 * DecodeBlock and SetPosition need a successful preparation and share position_, which counts
 * frames from the start of the stream, not of the chosen range. Tags are written independently of
 * this, through Set or DeleteATag, ChangeTags and UpdateFile, which opens the file anew.
 */
#include "engine/bases/decoder.h"

#include "audio/integer_samples.h"
#include "audio/limits.h"
#include "core/files/files.h"
#include "core/files/read_errors.h"
#include "core/settings/default_settings.h"
#include "core/settings/settings.h"
#include "core/text/number_format.h"
#include "engine/lost_fields.h"
#include "engine/tag_changes.h"
#include "engine/trace.h"
#include "images/image_bytes.h"
#include "tags/ape/apev2.h"
#include "tags/artwork.h"
#include "tags/common_names.h"
#include "tags/id3/further_frames.h"
#include "tags/id3/id3v1.h"
#include "tags/id3/lyrics3.h"
#include "tags/timed_fields.h"

#include <algorithm>
#include <optional>

namespace
{

// An Index past the end returns false, so a caller can list the texts by counting up.
bool ReturnListItem(std::span<const wchar_t *const> texts, STModuleValue &value)
{
    if (value.Index >= texts.size())
        return false;
    value.Text1 = texts[value.Index];
    return true;
}

// The result is rounded down: 1000 frames at 44100 Hz give 22 ms. The lower limit of 1 prevents a
// division by zero while the format has no sample rate yet.
int64_t DurationMs(int64_t frames, const XWaveFormat &format)
{
    return frames * 1000 / std::max<int64_t>(format->nSamplesPerSec, 1);
}

void TraceAudioInfo(const STQxAudioInfo &info, const STNStdReport &report)
{
    StdReportDebug(L"Uncompressed WFX (sent to qx): " + XWaveFormat(info).ToText(), report);
    StdReportDebug(XStr::Printf(L"Audio Length: %lld mili-seconds  %lld bytes  %d kbps", info.Lengthmsec,
                                info.FileSize, info.bps / 1000),
                   report);
}

void TraceTags(const NTag &tags, const STNStdReport &report)
{
    if (tags.Tags.empty())
        return;
    StdReportDebug(XStr::FromInt64(std::ssize(tags.Tags)) + L" ID Tags:", report);
    for (const auto &[name, value, data, hasSeveralValues] : tags.Tags) {
        XStr text = value.IsEmpty() ? XStr::Printf(L"DATA Length: %llu   ", data.size()) : value;
        // Binary data is cut to 20 bytes and shown with dots for what is not printable ASCII, so
        // that a picture doesn't flood the log.
        for (const uint8_t byte : std::span(data).first(std::min<size_t>(data.size(), 20)))
            text += std::wstring(1, byte >= ' ' && byte <= '~' ? byte : L'.');
        StdReportDebug(L"\t\t\t" + name + L": " + text, report);
    }
}

// Fields of a file may have the names of internal elements, which contain data except for checksums.
bool IsForged(const STInternalTag &element)
{
    return element.Name.StartsWith(L"_") && element.Data.empty() && !element.Name.Equals(L"_crc", true);
}

}   // namespace

bool clDecoder::Get(std::wstring_view name, STModuleValue &value)
{
    StdReportDebug(name, report_, "Get");
    const DecoderDescription &about = Describe();
    if (name == Property::Decodes) {
        if (value.Index >= about.Decodes.size())
            return false;
        value.Text1 = about.Decodes[value.Index].Extension;
        value.Text2 = about.Decodes[value.Index].Description;
        return true;
    }
    if (name == Property::StreamingDecodes)
        return ReturnListItem(about.StreamingDecodes, value);
    if (name == Property::IDTagOptions)
        return DescribeOption(about.IDTagOptions, value);
    if (name == Property::Options)
        return DescribeOption(about.Options, value);
    if (name == Property::HasChapterComments)
        return about.HasChapterComments;
    // After delegation, the tags were read by the delegate and tags_ of this object says nothing
    // about the file.
    if (name == Property::FurtherContents && IsDelegated())
        return delegate_.Get(name, value);
    if (name == Property::FurtherContents)
        value.Text1 = ListAllFurtherContents().Join(L"\r");
    else if (name == Property::DecoderDescription)
        value.Text1 = about.Description;
    else if (name == Property::PropertyElements)
        value.Text1 = about.PropertyElements;
    else if (name == Property::DefaultPropertyElements)
        value.Text1 = about.DefaultPropertyElements;
    else
        return false;
    return !value.Text1.IsEmpty();
}

// All tags are written through this class, so that no other formats of pictures get into a file. Those that
// the file has already stay as they are, since all its pictures are written together.
static void ConvertPictures(NTag &tags, const XStr &path, const STNStdReport &report)
{
    const bool hasOthers = std::ranges::any_of(tags.Tags, [](const STInternalTag &element) {
        return IsAlbumArtName(element.Name) && !element.Data.empty() && !IsJPEGOrPNG(element.Data);
    });
    if (hasOthers && !ConvertTagArtwork(tags, ReadFileTags(path).value_or(NTag())))
        StdReportInfo(
            L"A picture could not be converted to JPEG. It stays as it is, but many players don't show it.",
            report, "WriteIDTags");
}

// Handles two kinds of calls. Tags are written at once and the result tells whether that worked,
// where nothing to write counts as success. Other names are settings for a later Open; apart from
// a supported decode range, they return false even if they were stored.
bool clDecoder::Set(std::wstring_view name, STModuleValue &value)
{
    StdReportDebug(name, report_, "Set");
    if (name == Property::IDTags) {
        if (value.Text1.IsEmpty() || !value.Data || !value.Number)
            return false;
        NTag tags;
        tags.FromRaw(value.Data, value.Number);
        ConvertPictures(tags, value.Text1, report_);
        PutCoverFirst(tags);
        tags.MergeFrom(FieldsOfObjects(tags), false);
        return tags.Tags.empty() || ChangeTags(value.Text1, tags, {});
    }
    if (name == Property::ChangeIDTags) {
        TagChanges changes = *static_cast<const TagChanges *>(value.Data);
        ConvertPictures(changes.Written, value.Text1, report_);
        PutCoverFirst(changes.Written);
        return changes.IsEmpty() || ChangeTags(value.Text1, changes.Written, changes.Removed);
    }
    // A delegate is created only while a file is being opened, so settings are collected here and
    // DelegateTo repeats them in the same order. They must therefore be set before Open.
    settingsForDelegate_.emplace_back(name, value);
    if (name == Property::SetDecodeRange && SupportsRange()) {
        // A negative start becomes 0. A negative end is kept, since EndFrame and RangeFrames take
        // it as the end of the stream.
        rangeStart_ = std::max<int64_t>(value.InValue, 0);
        rangeEnd_ = value.OutValue;
        return true;
    }
    if (name == Property::IgnoreRegistrySettings)
        ignoreSettings_ = true;
    else if (name == Property::TemporaryFile)
        isTemporary_ = true;
    else
        id3Overrides_.Set(name, value.Number);
    return false;
}

bool clDecoder::Open(STDecoderOpenRequest &request)
{
    const EntryTrace trace(report_, "Open");
    // The optional keeps the defaults in force until Open returns; an object declared inside the
    // if would be gone right after it.
    std::optional<XRegistryDefaults> defaults;
    if (ignoreSettings_)
        defaults.emplace();
    const XRegistrySnapshot settings;   // opening a file reads many settings
    delegate_.Destroy();
    getsPackets_ = (request.Flags & STDecoderOpenRequest::ExternalPackets) != 0;
    position_ = 0;
    finished_ = prepared_ = false;
    willDecode_ = (request.Flags & STDecoderOpenRequest::PrepareDecode) != 0;
    isExcerpt_ = (request.Flags & STDecoderOpenRequest::Excerpt) != 0;
    stream_ = {};
    if (getsPackets_ && !DecodesPackets())
        return Fail(L"Error cannot decode external-packet data.", "Open");
    // External packets come without a file, so there is no header, tag or audio information to
    // read, and input_ stays untouched.
    if (getsPackets_)
        return prepared_ = PrepareToDecode();

    StdReportDebug(L"Opening file '" + request.FileName + L"' for read access: ", report_, nullptr, false);
    if (!input_.Open(request.FileName))
        return Fail(input_.DescribeOpenFailure(), "Open");
    StdReportDebug(L"Opened", report_, "Open");
    const ReadErrorWatch watch;   // also notices a failed seek
    const bool isOpen = OpenInput(request);
    // The order decides which message appears. A failed transfer is reported first, even if
    // OpenInput succeeded, because the data may have ended early. The general read error is added
    // only if OpenInput returned true, since otherwise Open fails anyway.
    return CheckTransfer("Open") && isOpen &&
           (!watch.SawError() || Fail(L"Error reading from '" + request.FileName + L"'.", "Open"));
}

// ReadHeader comes first because it fills in the format and settles whether another decoder takes
// over. In that case input_ is closed before the delegate opens the source itself, and the
// delegate fills in the whole request.
bool clDecoder::OpenInput(STDecoderOpenRequest &request)
{
    if (!ReadHeader() || !input_.TransferFailure().IsEmpty())
        return false;
    if (IsDelegated()) {
        request.FileName = input_.Source();   // a playlist names another address
        input_.Close();
        return delegate_.Open(request);
    }
    if (request.Flags & (STDecoderOpenRequest::IDTags | STDecoderOpenRequest::AudioProps))
        ReadTagsAndProperties(request);
    if (request.Flags & (STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo)) {
        FillAudioInfo(request.Info);
        TraceAudioInfo(request.Info, report_);
    }
    if (request.Flags & STDecoderOpenRequest::PrepareDecode) {
        // The first check keeps implausible values from the header away from PrepareToDecode, the
        // second covers a format that was changed by it. For the same reason the format is copied
        // to the request again below, although FillAudioInfo has already done so.
        prepared_ = CheckFormat() && PrepareToDecode() && CheckFormat();
        if (!prepared_)
            return false;
        stream_.Format.CopyToExtensible(request.Info.WFXEx);
        // Moves to the start of the chosen range. This works only after prepared_ is set, as
        // SetPosition refuses otherwise.
        if (FirstFrame() > 0)
            return SetPosition(0);
    }
    return true;
}

bool clDecoder::CheckFormat() const
{
    const XStr problem = FindImplausibleFormat(stream_.Format);
    return problem.IsEmpty() || Fail(problem, "Open");
}

// Formats may treat a failed read as end of file. Report it here, or audio would be lost silently.
bool clDecoder::CheckTransfer(const char *function) const
{
    return input_.TransferFailure().IsEmpty() ||
           Fail(XStr::Printf(L"Error reading from '%s'. %s", input_.Source(), input_.TransferFailure()),
                function);
}

// A file whose tags can't be read is still opened, with those that were read before the error.
void clDecoder::ReadTagsAndProperties(STDecoderOpenRequest &request)
try {
    tags_ = {};
    tagKinds_.Clear();
    // The inner handler lets the steps below go on with the tags found so far. Other exceptions,
    // and those from the steps below, reach the outer handler, which reports them and lets Open
    // continue.
    try {
        ReadTags(tags_, tagKinds_);
    } catch (const std::runtime_error &error) {
        ReportDamage(XStr::FromUTF8(error.what()), "ReadIDTags");
    }
    for (STInternalTag &element : tags_.Tags)
        if (IsForged(element))
            element.Name = FieldOfForeignName(element.Name);
    // Renaming may leave a name that still looks internal. Such elements are dropped, or later
    // code would take them for the program's own.
    std::erase_if(tags_.Tags, IsForged);
    TraceTags(tags_, report_);
    if (request.Flags & STDecoderOpenRequest::IDTags)
        request.TagData = tags_.ToRaw();
    if (request.Flags & STDecoderOpenRequest::AudioProps) {
        NTag properties;
        FillProperties(properties);
        for (const STInternalTag &property : properties.Tags)
            StdReportDebug(L"\t" + property.Name + L": " + property.Value, report_);
        request.PropsData = properties.ToRaw();
    }
} catch (const std::exception &error) {
    ReportDamage(XStr::FromUTF8(error.what()), "ReadIDTags");
}

bool clDecoder::Close(STQxEncoderFluid *conversion)
{
    const EntryTrace trace(report_, "Close");
    prepared_ = false;
    if (IsDelegated())
        return delegate_.Close(conversion);
    CloseStream();
    input_.Close();
    for (STInternalTag &element : tags_.Tags)
        if (IsAlbumArtName(element.Name))
            element.Data = XMem();   // so that writing the output needs less memory
    return true;
}

// Gets a block from the packets or from the chosen range, then adds its format, length and time.
// PositionMs counts from the start of the range: with a range from frame 44100 and position_ at
// 88200, it is 1000 at 44100 Hz. position_ moves on only after that, so the time is that of the
// block's first frame.
bool clDecoder::DecodeBlock(STQxAudioBlock &block)
{
    if (IsDelegated())
        return delegate_.DecodeBlock(block);
    const bool isDecoded = prepared_ && (getsPackets_ ? DecodePacket(block) : DecodeInRange(block));
    // The transfer is checked even if decoding succeeded, since a broken download can look like a
    // normal end.
    if (!CheckTransfer("DecodeBlock") || !isDecoded)
        return false;
    const int64_t frames = block.Length / std::max<uint32_t>(stream_.Format->nBlockAlign, 1);
    stream_.Format.CopyToExtensible(block.Info.WFXEx);
    block.Info.bps = stream_.BitRate;
    block.Info.Lengthmsec = DurationMs(frames, stream_.Format);
    block.PositionMs = DurationMs(position_ - FirstFrame(), stream_.Format);
    position_ += frames;
    return true;
}

// Cuts the decoded audio at the end of the range. With an end of 1000, position_ at 900 and 256
// decoded frames, the block keeps 100 and becomes the last. If the end was reached before, the
// result is an empty last block and still true, without a call of Decode. A negative end means
// that Decode alone decides when the stream is over.
bool clDecoder::DecodeInRange(STQxAudioBlock &block)
{
    const int64_t end = EndFrame();
    block.Data = nullptr;
    block.Length = 0;
    block.Last = finished_ || (end >= 0 && position_ >= end);
    if (!block.Last && !Decode(block))
        return false;

    const uint32_t frameBytes = std::max<uint32_t>(stream_.Format->nBlockAlign, 1);
    int64_t frames = block.Length / frameBytes;
    if (end >= 0 && position_ + frames >= end) {
        frames = end - position_;
        block.Last = true;
    }
    finished_ = block.Last;
    block.Length = static_cast<uint32_t>(frames * frameBytes);
    return true;
}

// Takes a frame relative to the range. For a range from 1000 to 5000, frame 500 becomes 1500, and
// frame 9000 becomes 5000, after which DecodeBlock returns an empty last block. position_ changes
// only if Seek succeeds, and clearing finished_ allows decoding again after the end was reached.
bool clDecoder::SetPosition(int64_t frame)
{
    const EntryTrace trace(report_, "SetPosition");
    if (IsDelegated())
        return delegate_.SetPosition(frame);
    if (!prepared_)
        return false;
    int64_t target = FirstFrame() + std::max<int64_t>(frame, 0);
    if (EndFrame() >= 0)
        target = std::min(target, EndFrame());
    if (!Seek(target))
        return Fail(L"Error SetPosition returned false.", "SetPosition");
    position_ = target;
    finished_ = false;
    return true;
}

bool clDecoder::DeleteATag(const XStr &path, const XStrList &names)
{
    const EntryTrace trace(report_, "DeleteATag");
    NTag none;
    // An empty list means all tags, not none. With names, the same path as for writing is taken,
    // just with nothing to write.
    return names.IsEmpty() ? RemoveTags(path) : ChangeTags(path, none, names);
}

// Chapters and timed lyrics in ID3v2 tags are not written to the output, whose times may differ. A single
// chapter divides nothing. Chapters in comments are written, but players find them only in some formats.
XStrList clDecoder::ListAllFurtherContents() const
{
    XStrList contents = ListFurtherContents();
    const XStrList frames = ListFurtherFrames(tags_);
    if (std::ranges::count(frames, L"CHAP") > 1 || (Describe().HasChapterComments && HasChapters(tags_)))
        contents.Add(L"chapters");
    if (frames.Find(L"SYLT"))
        contents.Add(L"synchronized lyrics");
    return contents;
}

void clDecoder::ReadTags(NTag &, XStr &) {}
void clDecoder::FillProperties(NTag &) {}
// A format that doesn't override these two can't have its tags changed, and the caller learns it
// from the result alone, as nothing is reported.
bool clDecoder::ChangeTags(const XStr &, NTag &, const XStrList &)
{
    return false;
}
bool clDecoder::RemoveTags(const XStr &)
{
    return false;
}

void clDecoder::FillAudioInfo(STQxAudioInfo &info)
{
    stream_.Format.CopyToExtensible(info.WFXEx);
    info.bps = stream_.BitRate;
    info.Lengthmsec = DurationMs(RangeFrames(), stream_.Format);
    info.FileSize = input_.GetSize();
}

// Has to happen by the end of ReadHeader, because OpenInput asks for a delegate right after it.
bool clDecoder::DelegateTo(const XStr &fileName, bool isContentType)
{
    if (!delegate_.CreateForFile(fileName, report_, isContentType))
        return false;
    for (auto &[name, value] : settingsForDelegate_)
        delegate_.Set(name, value);
    return true;
}

// Merges one tag into the result and its version into the list of kinds, where two versions are
// joined by " & ". TakeValue removes the version from the fields, so that it doesn't appear among
// the file's tags. After a failed read, the fields found until then are still added.
void clDecoder::AddTag(BaseTag &tag, NTag &tags, XStr &kinds) const
{
    NTag found;
    if (!tag.Read(found, true))
        ReportDamage(L"Error reading " + tag.GetTypeName() + L" tag.", "ReadIDTags");
    const XStr version = found.TakeValue(L"TagVersion");
    if (!kinds.IsEmpty() && !version.IsEmpty())
        kinds += L" & ";
    kinds += version;
    AddReadTag(tags, found);
}

// Conversions read the whole file anyway. Otherwise, a long search would be too slow for large collections.
void clDecoder::LimitSearch(TagAPEv2 &ape) const
{
    if (input_.IsRemote())
        ape.MaxSearched = 0;
    else if (!willDecode_)
        ape.MaxSearched = TagAPEv2::ShortSearch;
}

void clDecoder::AddTagsAround(NTag &tags, XStr &kinds)
{
    if (!input_.CanSeek())
        return;
    TagAPEv2 ape(input_);
    // The limit must be set before TrailingTagSize and Read, which may search for the tag.
    LimitSearch(ape);
    TagID3v2 id3v2(input_), id3v2AtEnd(input_);
    TagLyrics3 lyrics3(input_);
    TagID3v1 id3v1(input_);
    id3Overrides_.Apply(id3v2);
    id3Overrides_.Apply(id3v2AtEnd);
    // The APE tag is asked for its size first, as an ID3v2 tag at the end is looked for in
    // relation to it. Remote input is left out, like the APE search that LimitSearch turns off for
    // it.
    const bool hasID3v2AtEnd = !input_.IsRemote() && id3v2AtEnd.FindAtEnd(ape.TrailingTagSize()) > 0;
    AddTag(ape, tags, kinds);
    AddTag(id3v2, tags, kinds);
    if (hasID3v2AtEnd)
        AddTag(id3v2AtEnd, tags, kinds);
    AddTag(lyrics3, tags, kinds);
    AddTag(id3v1, tags, kinds);
}

// Opens the file for writing, lets the callback change it and closes it. A failed close counts as
// a failed update, because buffered data may be written only then. If the callback returns false,
// the explicit close is skipped and no message is added here.
bool clDecoder::UpdateFile(const XStr &path, const char *function,
                           const std::function<bool(XFile &)> &change) const
{
    StdReportDebug(L"Opening file '" + path + L"' for write access: ", report_, nullptr, false);
    XFile file;
    if (!file.OpenUpdateMedia(path))
        return Fail(FormatOpenFileError(path), function);
    file.IsTemporary = isTemporary_;
    StdReportDebug(L"Opened", report_, function);
    return change(file) && (file.Close() || Fail(GetLastErrorText(), function));
}

bool clDecoder::UpdateTags(const XStr &path, NTag &tags, const XStrList &removed, int keepFlags,
                           const std::function<bool(XFile &)> &write) const
{
    // Internal elements go first, apart from those in keepFlags. If nothing is left and nothing is
    // to be removed, the file isn't even opened and the result is true.
    tags.RemoveInternal(keepFlags);
    return (tags.Tags.empty() && removed.IsEmpty()) || UpdateFile(path, "WriteIDTags", write);
}

bool clDecoder::Fail(std::wstring_view message, const char *function) const
{
    StdReportError(message, report_, function);
    return false;
}

// Tests whether the bits that the format declares unused are really empty, by decoding the range
// until a block proves otherwise. If 20 of 24 bits are declared valid and one block uses more, all
// 24 become valid. Input that can't be sought or is remote isn't tested and gets the full width at
// once. Seek and Decode are called directly, so position_ doesn't follow, and the source stays
// where the test ended.
bool clDecoder::CorrectValidBits()
{
    XWaveFormat &format = stream_.Format;
    const uint16_t bits = format->wBitsPerSample;
    if (format.ValidBits() == bits)
        return true;
    bool areEmpty = input_.CanSeek() && !input_.IsRemote();
    int64_t position = FirstFrame();
    if (areEmpty && !Seek(position))
        return false;
    for (bool last = false; areEmpty && !last;) {
        STQxAudioBlock block;
        if (!Decode(block))
            return false;
        areEmpty = HaveEmptyBits(block.Data, format.BytesToSamples(block.Length), format);
        position += block.Length / format->nBlockAlign;
        // Decode knows nothing of the chosen range, so its end is checked here as well.
        last = block.Last || (EndFrame() >= 0 && position >= EndFrame());
    }
    if (!areEmpty)
        format.SetValidBits(bits, bits);
    return true;
}

void clDecoder::ReportDamage(std::wstring_view text, const char *function) const
{
    StdReportDamage(text, report_, function);
}

void clDecoder::WarnTruncated() const
{
    ReportDamage(EndIsMissing, "Open");
}

void clDecoder::WarnMissingStart() const
{
    ReportDamage(StartIsMissing, "Open");
}

void clDecoder::WarnMissingAudio() const
{
    ReportDamage(L"Warning: the file holds less audio than it says, some of it is missing.", "DecodeBlock");
}

void clDecoder::WarnFormatChange() const
{
    ReportDamage(
        L"Warning: the sample rate or the channels change within this file. All of it gets the format "
        L"of its start, so that some of its sound is lost.",
        "Open");
}

// Adds a property only if the decoder lists it, or lists none at all, and if it has a value. Names
// that are already present win, so a decoder can add its own version before calling this.
void clDecoder::AddCommonProperties(NTag &properties, bool gapless, const XStrList &checksums) const
{
    const XStrList listed(Describe().PropertyElements, L"\r");
    const auto add = [&](const wchar_t *name, XStr value) {
        if ((listed.IsEmpty() || listed.Find(name)) && !value.IsEmpty() && !properties.Contains(name))
            properties.Add(name, std::move(value));
    };
    XStrList contents = tags_.DescribeContents(checksums);
    if (!tagKinds_.IsEmpty())
        contents.Add(L"ID Tag [" + tagKinds_ + L"]");
    if (stream_.Frames >= 0)
        add(L"Sample Count", FormatCount(RangeFrames()));
    add(L"ID Tag", tagKinds_);
    add(L"Contains", contents.Join(L", "));
    add(L"Gapless", gapless ? L"Yes" : L"No");
}

XStr clDecoder::FormatCount(int64_t number) const
{
    constexpr int localeStyle = 0, fixedStyle = 1;
    return FormatInteger(number, ignoreSettings_ ? fixedStyle : localeStyle);
}

// The start is limited to the stream's length only if that is exact. An estimate may be too low,
// and limiting by it would begin too early.
int64_t clDecoder::FirstFrame() const
{
    const bool isExact = stream_.Frames >= 0 && !stream_.AreFramesEstimated;
    return isExact ? std::min(rangeStart_, stream_.Frames) : rangeStart_;
}

// Returns -1 if the end is unknown or only estimated and the range has none of its own. With 1000
// exact frames, a range from 200 to 5000 ends at 1000. A range from 200 to 100 ends at 200 and is
// empty instead of negative.
int64_t clDecoder::EndFrame() const
{
    const int64_t last = stream_.AreFramesEstimated ? -1 : stream_.Frames;
    const int64_t end = rangeEnd_ < 0 || (last >= 0 && rangeEnd_ > last) ? last : rangeEnd_;
    return end < 0 ? end : std::max(end, FirstFrame());
}

// Unlike EndFrame, this accepts an estimated count, as it serves for display and not for cutting.
// With an estimate of 1000 and a start at 200, the result is 800. An unknown count of -1 gives 0.
int64_t clDecoder::RangeFrames() const
{
    const bool toTheEnd = rangeEnd_ < 0 || (stream_.Frames >= 0 && rangeEnd_ > stream_.Frames);
    return std::max<int64_t>((toTheEnd ? stream_.Frames : rangeEnd_) - FirstFrame(), 0);
}
