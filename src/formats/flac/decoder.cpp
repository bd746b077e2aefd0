/*
 * Decodes native FLAC and FLAC in Ogg, and reads and writes the tags of such files. ReadHeader
 * finds out the container, lists the links (the consecutive streams of an Ogg file) and opens the
 * first; a native file counts as one link. Decode then collects samples from flac_ and moves
 * through links_ by way of link_, while Seek turns a frame of the whole file into a link and a
 * frame within it. A live stream can't be listed beforehand, so its links are opened as they
 * arrive. Damage found on opening is kept in damage_ until decoding is prepared.
 */
#include "formats/flac/decoder.h"

#include "engine/bases/trailing_audio.h"
#include "formats/flac/channel_mask.h"
#include "formats/flac/tags.h"
#include "formats/ogg/input.h"
#include "tags/vorbis/mapping.h"

#include <algorithm>
#include <cstring>

const DecoderDescription &clDecoder_FLAC::Describe() const
{
    static constexpr FileType decodes[] = {{L".flac", L"FLAC"}, {L".fla", L"FLAC"}};
    static constexpr const wchar_t *streams[] = {L"audio/flac", L"application/flac", L"audio/x-flac",
                                                 L"application/x-flac"};
    static constexpr ModuleOption tagOptions[] = {
        {L"Map: Label", L"Tagging\\FLACVCMap_Label1", {L"Leave as Label", L"To Organization"}},
        {L"Map: Conductor", L"Tagging\\FLACVCMap_Conductor1", {L"Leave as Conductor", L"To Performer"}},
        {L"Map: Comment", L"Tagging\\FLACVCMap_Comment1", {L"Leave as Comment", L"To Description"}},
        {L"Map: Year", L"Tagging\\FLACVCMap_Year", {L"To Date", L"Leave as Year"}},
        {L"Map: Album Artist",
         L"Tagging\\FLACVCMap_AlbumArtist",
         {L"To AlbumArtist", L"Leave as Album Artist", L"To Ensemble"}},
        {L"Map: Catalog #",
         L"Tagging\\FLACVCMap_Catalog",
         {L"To CATALOGNUMBER", L"Leave as Catalog #", L"To LABELNO", L"To PRODUCTNUMBER"}},
        {L"Rating Range", L"Tagging\\FLACRating", {L"0 to 5", L"0 to 10", L"0 to 100"}},
    };
    static constexpr ModuleOption options[] = {
        {L"Corrupt FLAC File",
         L"CodecOptions\\FLACIgnoreErrors",
         {L"Stop Decoding on Error", L"Continue Decoding (show error as information)"}},
    };
    static constexpr DecoderDescription description = {
        .Description = L"FLAC Decoder",
        .Decodes = decodes,
        .StreamingDecodes = streams,
        // FLAC files don't contain the settings of their encoder, so that property stays empty.
        .PropertyElements =
            L"Audio Quality\rEncoder\rEncoder Settings\rSample Count\rGapless\rID Tag\rContains",
        .DefaultPropertyElements = L"Audio Quality\rEncoder\rEncoder Settings\rContains",
        .IDTagOptions = tagOptions,
        .Options = options,
        .HasChapterComments = true,
    };
    return description;
}

bool clDecoder_FLAC::Get(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::CanStreamHTTP)
        return true;
    if (name == Property::CanWriteIDTags) {
        // The answer goes into Number, while the result tells whether there was a name to judge.
        // Names of Ogg files get the answer no.
        value.Number = !value.Text1.EndsWith(L".ogg", true) && !value.Text1.EndsWith(L".oga", true);
        return !value.Text1.IsEmpty();
    }
    return clDecoder::Get(name, value);
}

bool clDecoder_FLAC::IsOggInput()
{
    static constexpr const wchar_t *types[] = {L"audio/ogg", L"application/ogg", L"audio/x-ogg",
                                               L"application/x-ogg"};
    char signature[4];
    // The bytes decide whenever they can be read. The content type counts only if the read fails.
    if (input_.ReadAt(input_.CanSeek() ? FindOggStart(input_) : 0, signature, sizeof signature))
        return std::memcmp(signature, "OggS", sizeof signature) == 0;
    return std::ranges::any_of(
        types, [this](const wchar_t *type) { return input_.ContentType().Equals(type, true); });
}

bool clDecoder_FLAC::ReadHeader()
{
    flac_.IgnoreErrors = ChosenOption(L"CodecOptions\\FLACIgnoreErrors") != 0;
    isOgg_ = IsOggInput();
    hasFurtherStreams_ = isOgg_ && HasInterleavedStreams(input_);
    // The state of an earlier file must go, because links are appended below and Seek and Decode
    // rely on link_.
    links_.clear();
    damage_.Clear();
    link_ = 0;
    if (isOgg_ && input_.CanSeek()) {
        // The full check is made only for a local file that will be decoded to its end. Otherwise
        // its damage list is not used.
        const bool isQuick = !WillDecodeAll() || input_.IsRemote();
        OggFileCheck check;
        links_ = FindOggLinks(input_, isQuick, check);
        if (!isQuick)
            damage_ = check.ListDamage();
    }
    // One link stands for the whole input, so the code below can rely on links_[0]. Its length of
    // -1 means unknown.
    if (links_.empty())
        links_.push_back({0, input_.CanSeek() ? input_.GetSize() : INT64_MAX, -1});
    // Tags after the audio are cut off the link, so that they are not taken for frames.
    if (!isOgg_ && WillDecode() && input_.CanSeek() && !input_.IsRemote())
        links_[0].End -= SizeOfTagsAtEnd(input_);
    if (!flac_.Open(links_[0], isOgg_, true))
        return false;
    // A total of 0 in a FLAC header means unknown, so the -1 stays.
    if (links_[0].Frames < 0 && flac_.Info.total_samples)
        links_[0].Frames = static_cast<int64_t>(flac_.Info.total_samples);
    stream_.Format = flac_.Format();
    // This is the rate of the decoded samples: 16-bit stereo at 44100 Hz gives 1411200, however
    // small the file is.
    stream_.BitRate = static_cast<int32_t>(stream_.Format->nAvgBytesPerSec * 8);
    stream_.AreFramesEstimated = !isOgg_ || !input_.CanSeek();   // native files may be longer than they say
    stream_.Frames = 0;
    // One unknown length makes the sum unknown for good: 1000, -1 and 500 frames give 1000, then
    // -1, then -1.
    for (const OggLink &link : links_)
        stream_.Frames = link.Frames < 0 || stream_.Frames < 0 ? -1 : stream_.Frames + link.Frames;
    return true;
}

void clDecoder_FLAC::ReadTags(NTag &tags, XStr &kinds)
{
    if (flac_.AreCommentsDamaged)
        ReportDamage(L"The comments of this FLAC file are damaged.", "ReadIDTags");
    // Works on a copy without the layout's comment. flac_.Comments stays complete for the check at
    // the end.
    VorbisComments comments = WithoutChannelMask(flac_.Comments);
    if (!flac_.Pictures.empty())
        RemovePictureComments(comments, PictureComments::OldCovers);
    VorbisCommentsToTag(comments, FlacComments, tags);
    if (!tags.Tags.empty())
        kinds = L"Vorbis Comments";
    // The image data is moved out, so the list is cleared afterwards and a second call would add
    // no pictures.
    for (PictureBlock &picture : flac_.Pictures)
        tags.AddAlbumArt(static_cast<int>(picture.Type), picture.Description, std::move(picture.Data));
    flac_.Pictures.clear();
    AddTagsAround(tags, kinds);
    RequireAllComments(flac_.Comments);
}

void clDecoder_FLAC::FillProperties(NTag &properties)
{
    properties.Add(L"Audio Quality", L"Perfect (Lossless)");
    if (!flac_.Comments.Vendor.empty())
        properties.Add(L"Encoder", L"FLAC " + XStr::FromUTF8(flac_.Comments.Vendor));
    // The property "Contains" lists checksums of all kinds as "CRC".
    AddCommonProperties(properties, true, flac_.HasMD5() ? XStrList{L"CRC"} : XStrList());
}

XStrList clDecoder_FLAC::ListFurtherContents() const
{
    XStrList contents = flac_.OriginalContents;
    if (flac_.HasCueSheet)
        contents.Add(L"cue sheet");
    if (flac_.HasLinkedPicture)
        contents.Add(L"linked picture");
    if (hasFurtherStreams_)
        contents.Add(L"further streams");
    return contents;
}

bool clDecoder_FLAC::PrepareToDecode()
{
    // Damage is reported but does not prevent decoding.
    for (const XStr &damage : damage_)
        ReportDamage(damage, "Open");
    return true;
}

// Returns false at the end of the audio. The next link of a live stream is known only when it arrives.
bool clDecoder_FLAC::FindMoreAudio()
{
    // The order matters: the input is searched for another link only when the current one has
    // ended and the list has no more.
    return !flac_.IsAtEnd() || link_ + 1 < links_.size() || flac_.SkipToNextLink();
}

bool clDecoder_FLAC::Decode(STQxAudioBlock &block)
{
    constexpr size_t minPendingBytes = 1 << 16;
    // Gathers at least 64 KB, across links if need be, so that small FLAC blocks don't each cause
    // a call. Only the end of the audio makes the result shorter.
    while (flac_.PendingBytes() < minPendingBytes && FindMoreAudio()) {
        const bool isDecoded = flac_.IsAtEnd() ? OpenNextLink() : flac_.DecodeBlock();
        if (!isDecoded)
            return false;
    }
    const std::span<uint8_t> samples = flac_.TakeSamples();
    block.Data = samples.data();
    // The block refers to the samples taken from flac_ and gets no copy of them here.
    block.Length = static_cast<uint32_t>(samples.size());
    // Checked after the samples are taken, so that the last block with audio is already marked as
    // such.
    block.Last = !FindMoreAudio();
    return true;
}

bool clDecoder_FLAC::OpenNextLink()
{
    // The finished link is closed before another is opened, and a failure there ends decoding.
    if (!flac_.Close())
        return false;
    // Live streams keep link_ at 0, since links_ has just the one entry for them.
    if (input_.CanSeek())
        ++link_;
    const bool isOpen = input_.CanSeek() ? flac_.Open(links_[link_], isOgg_, false) : flac_.OpenNextLink();
    if (!isOpen)
        return Fail(L"Failed to read next FLAC link, file may be corrupted.");
    // The output format was fixed by the first link, so a link with another one can't be joined to
    // it.
    return SameWaveFormat(flac_.Format(), stream_.Format) || Fail(L"Audio format changed in mid-file.");
}

bool clDecoder_FLAC::Seek(int64_t frame)
{
    // Frames after the start of a link of unknown length are looked for in that link.
    const auto isAfterLink = [&](const OggLink &link) { return link.Frames >= 0 && frame >= link.Frames; };
    // With links of 1000 and 500 frames, frame 1200 becomes frame 200 of the second. The last link
    // is never skipped, so a frame beyond the end is looked for there.
    for (link_ = 0; link_ + 1 < links_.size() && isAfterLink(links_[link_]); ++link_)
        frame -= links_[link_].Frames;
    // Drops samples decoded at the old position, which would otherwise be played after the seek.
    flac_.TakeSamples();
    if (!input_.CanSeek())
        return false;
    (void)flac_.Close();   // has reported any damage, which does not prevent a seek
    // Opening a link already stands at its first frame, so frame 0 needs no further seek.
    return flac_.Open(links_[link_], isOgg_, false) &&
           (frame == 0 || flac_.Seek(static_cast<uint64_t>(frame)));
}

bool clDecoder_FLAC::Close(STQxEncoderFluid *conversion)
{
    constexpr wchar_t kind[] = L"errors / information messages";
    flac_.Notices.Report(report_, kind);
    // Closing can add notices, hence the second report below. The result is kept so that the base
    // class is closed even if the audio is damaged.
    const bool isIntact = flac_.Close();
    // A broadcast never begins at its first frame.
    if (flac_.IsStartMissing() && input_.CanSeek() && !damage_.Find(StartIsMissing))
        WarnMissingStart();
    flac_.Notices.Report(report_, kind);   // of the end
    return clDecoder::Close(conversion) && isIntact;
}

bool clDecoder_FLAC::ChangeTags(const XStr &path, NTag &tags, const XStrList &removed)
{
    return UpdateTags(path, tags, removed, NTag::KeepCDTOC | NTag::KeepAlbumArt | NTag::KeepCRC,
                      [&](XFile &file) {
                          ChangeFlacTags(file, tags, removed);
                          return true;
                      });
}

bool clDecoder_FLAC::RemoveTags(const XStr &path)
{
    return UpdateFile(path, "DeleteATag", [](XFile &file) {
        RemoveFlacTags(file);
        return true;
    });
}
