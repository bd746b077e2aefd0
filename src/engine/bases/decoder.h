#pragma once

#include "engine/bases/module_option.h"
#include "engine/module_lookup.h"
#include "net/media_file.h"
#include "tags/id3/id3v2.h"

#include <functional>

class TagAPEv2;

struct FileType {
    const wchar_t *Extension;
    const wchar_t *Description;
};

// The constant properties of a decoder. Lists of property elements are separated by "\r".
struct DecoderDescription {
    const wchar_t *Description;
    std::span<const FileType> Decodes;
    std::span<const wchar_t *const> StreamingDecodes;   // content types
    const wchar_t *PropertyElements;
    const wchar_t *DefaultPropertyElements;
    std::span<const ModuleOption> IDTagOptions;
    std::span<const ModuleOption> Options;
    bool HasChapterComments = false;   // players find the chapters that HasChapters finds in the tags
};

// For ReportDamage.
constexpr wchar_t StartIsMissing[] =
    L"Warning: the file begins in the middle of its audio, what came before is missing.";
constexpr wchar_t EndIsMissing[] = L"Warning: the file is shorter than it says, its end is missing.";

// The base class of all decoders. It implements the properties, opens the input, applies the decode range,
// counts the position and stores the tags. A derived class reads one format.
class clDecoder : public DecoderModule
{
public:
    void SetReport(const STNStdReport &report) { report_ = report; }

    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool Open(STDecoderOpenRequest &request) override;
    bool Close(STQxEncoderFluid *conversion) override;
    bool DecodeBlock(STQxAudioBlock &block) override;
    bool SetPosition(int64_t frame) override;
    bool DeleteATag(const XStr &path, const XStrList &names) override;

protected:
    virtual const DecoderDescription &Describe() const = 0;

    // Reads the headers of input_ and fills stream_. Open calls it before all functions below.
    virtual bool ReadHeader() = 0;
    // Reads all tags of the file, and names their kinds ("LIST & ID3").
    virtual void ReadTags(NTag &tags, XStr &kinds);
    // Adds the elements listed in PropertyElements. AddCommonProperties adds those that all formats share.
    virtual void FillProperties(NTag &properties);
    // The base class fills in format, bit rate and length. Each format defines what FileSize includes.
    virtual void FillAudioInfo(STQxAudioInfo &info);
    // Lists the FurtherContents, by names that fit after "the output lacks these contents".
    virtual XStrList ListFurtherContents() const { return {}; }
    // May change stream_.Format to the format that Decode will return.
    virtual bool PrepareToDecode() { return true; }
    // Returns the next block of audio: sets Data and Length, and Last at the end. The base class sets the
    // rest.
    virtual bool Decode(STQxAudioBlock &block) = 0;
    virtual bool Seek(int64_t frame) = 0;
    virtual void CloseStream() {}
    // Whether the file was opened to decode it, not only for its tags and properties.
    bool WillDecode() const { return willDecode_; }
    bool WillDecodeAll() const { return willDecode_ && !isExcerpt_; }
    bool IsExcerpt() const { return isExcerpt_; }

    // These two edit a file by its path, independent of input_. If they fail, the file is unchanged.
    // Removes the named fields, then adds the tags. All other fields stay as they are.
    virtual bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed);
    virtual bool RemoveTags(const XStr &path);

    // For decoders of compressed packets without a file. The block contains a packet on entry, and on return
    // the samples decoded from it, if any.
    virtual bool DecodesPackets() const { return false; }
    bool GetsPackets() const { return getsPackets_; }
    virtual bool DecodePacket(STQxAudioBlock &) { return false; }
    virtual bool SupportsRange() const { return true; }

    // For ReadHeader, if another module must decode the file. The module for files of that name, or for that
    // content type, then does all the work, with the settings of this one. Returns false if there is none.
    bool DelegateTo(const XStr &fileName, bool isContentType = false);
    bool IsDelegated() const { return delegate_.IsCreated(); }

    // Merges a further kind of tag. Fields that exist already are kept.
    void AddTag(BaseTag &tag, NTag &tags, XStr &kinds) const;
    // Reads the APE tag at the end of a file, the ID3v2 tag, the Lyrics3 tag and the ID3v1 tag, in this order
    // of precedence. Most files have the ID3v2 tag at the start. If not, local files are also searched for
    // one before the other tags at the end. Streams that can't seek have no tags. Some programs write such
    // tags around files that have tags of their own, so formats with these call it, too.
    void AddTagsAround(NTag &tags, XStr &kinds);

    // Opens a file for ChangeTags and RemoveTags, and closes it afterwards.
    bool UpdateFile(const XStr &path, const char *function, const std::function<bool(XFile &)> &change) const;
    // The same for ChangeTags, if there is anything to change. The engine's internal elements are not
    // written, except for those that keepFlags selects (NTag::KeepAlbumArt and others).
    bool UpdateTags(const XStr &path, NTag &tags, const XStrList &removed, int keepFlags,
                    const std::function<bool(XFile &)> &write) const;

    // Reports the reason of a failure and returns false.
    bool Fail(std::wstring_view message, const char *function = nullptr) const;
    // For PrepareToDecode of uncompressed formats. Encoders drop the bits that the format declares as
    // invalid, but some programs declare too few as valid. This reads the samples to be decoded and corrects
    // the format. Where reading them twice would be too slow, all bits count as valid. The caller has to seek
    // afterwards, since this moves the position of the input.
    bool CorrectValidBits();
    // Reports that some of the file's audio or tags may be lost, though it is decoded. A conversion
    // then neither deletes nor replaces the file. Lines of StdReportInfo have no such effect.
    void ReportDamage(std::wstring_view text, const char *function = nullptr) const;
    // For a truncated file, whose remaining audio is decoded.
    void WarnTruncated() const;
    void WarnMissingStart() const;
    // For a file whose time stamps leave a gap, or end after the audio.
    void WarnMissingAudio() const;
    // For a file that has several sample rates, or several numbers of channels.
    void WarnFormatChange() const;
    // Adds "Sample Count", "Gapless", "ID Tag" and "Contains", if the format lists them and has not added
    // them itself. Checksums are the kinds that the file has outside of its tags.
    void AddCommonProperties(NTag &properties, bool gapless, const XStrList &checksums = {}) const;
    XStr FormatCount(int64_t number) const;   // with the user's thousands separator
    int64_t FirstFrame() const;
    int64_t EndFrame() const;   // one after the last frame to decode; -1: unknown
    int64_t RangeFrames() const;

    struct Stream {
        XWaveFormat Format;                // of the decoded audio
        int64_t Frames = -1;               // -1: unknown
        bool AreFramesEstimated = false;   // Frames is only for display; the audio may be shorter or longer
        int32_t BitRate = 0;   // bits per second; lossless decoders may state that of the decoded audio
    };

    STNStdReport report_;
    XMediaFile input_;
    Stream stream_;
    NTag tags_;
    XStr tagKinds_;
    bool ignoreSettings_ = false;
    ID3v2OptionOverrides id3Overrides_;

private:
    bool OpenInput(STDecoderOpenRequest &request);
    bool CheckTransfer(const char *function) const;
    bool CheckFormat() const;
    void ReadTagsAndProperties(STDecoderOpenRequest &request);
    XStrList ListAllFurtherContents() const;
    bool DecodeInRange(STQxAudioBlock &block);
    void LimitSearch(TagAPEv2 &ape) const;

    clQxDecoder delegate_;   // set by DelegateTo
    std::vector<std::pair<XStr, STModuleValue>> settingsForDelegate_;
    int64_t rangeStart_ = 0;
    int64_t rangeEnd_ = -1;
    int64_t position_ = 0;   // frames from the start of the stream
    bool finished_ = false;
    bool getsPackets_ = false;
    bool willDecode_ = false;
    bool isExcerpt_ = false;
    bool prepared_ = false;      // to decode
    bool isTemporary_ = false;   // the file whose tags are edited is temporary
};
