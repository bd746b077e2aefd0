#pragma once

#include "engine/bases/module_option.h"
#include "engine/module_lookup.h"
#include "net/media_file.h"
#include "tags/id3/id3v2.h"

#include <functional>

struct FileType {
    const wchar_t *Extension;
    const wchar_t *Description;
};

// What a decoder answers about itself, as constant tables. Lists of property elements are joined by "\r".
struct DecoderDescription {
    const wchar_t *Description;
    std::span<const FileType> Decodes;
    std::span<const wchar_t *const> StreamingDecodes;   // content types
    const wchar_t *PropertyElements;
    const wchar_t *DefaultPropertyElements;
    std::span<const ModuleOption> IDTagOptions;
    std::span<const ModuleOption> Options;
};

// The base of every decoder. It speaks the property protocol, opens the input, keeps to the decode range,
// counts the position and carries the blobs; a format adds how its files are read.
class clDecoder : public DecoderModule
{
public:
    void SetReport(const STNStdReport &report) { report_ = report; }

    bool Get(std::wstring_view name, STModuleValue &value) override;
    bool Set(std::wstring_view name, STModuleValue &value) override;
    bool Open(STDecoderOpenRequest &request) override;
    bool Close(STQxEncoderFluid *fluid) override;
    bool DecodeBlock(STQxAudioBlock &block) override;
    bool SetPosition(int64_t frame) override;
    bool DeleteATag(const XStr &path, const XStrList &names) override;

protected:
    virtual const DecoderDescription &Describe() const = 0;

    // Reads what input_ holds before its audio and fills stream_. Called by Open, before everything below.
    virtual bool ReadHeader() = 0;
    // Fills tags with every tag that the file holds and names their kinds ("LIST & ID3").
    virtual void ReadTags(NTag &tags, XStr &kinds);
    // Adds the elements named in PropertyElements; AddCommonProperties makes those that are the same
    // everywhere.
    virtual void FillProperties(NTag &properties);
    // The base fills format, bit rate and length; what counts as FileSize is the format's own.
    virtual void FillAudioInfo(STQxAudioInfo &info);
    // May still change stream_.Format to what Decode will deliver.
    virtual bool PrepareToDecode() { return true; }
    // The next piece of audio: Data and Length, and Last once nothing follows. The base fills the rest.
    virtual bool Decode(STQxAudioBlock &block) = 0;
    virtual bool Seek(int64_t frame) = 0;
    virtual void CloseStream() {}

    // On a file of the format by its path; the input plays no part. Both are done wholly or not at all.
    // Takes the named fields out and puts the tags in. Other fields keep their bytes.
    virtual bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed);
    virtual bool RemoveTags(const XStr &path);

    // For decoders that are fed compressed packets instead of a file: the block brings one and takes away the
    // samples that it gave, if any.
    virtual bool TakesPackets() const { return false; }
    bool IsFedPackets() const { return packets_; }
    virtual bool DecodePacket(STQxAudioBlock &) { return false; }
    virtual bool TakesRange() const { return true; }

    // For ReadHeader, when it finds what another module decodes: from now on the one for files of that name
    // does all the work, under the settings that this one was given. False when there is none.
    bool HandOver(const XStr &fileName, bool isContentType = false);
    bool IsHandedOver() const { return other_.IsCreated(); }

    // Reads one more kind of tag of the file. Where it names a field that is there already, the old one
    // stays.
    void AddTag(BaseTag &tag, NTag &tags, XStr &kinds) const;
    // The APE tag that a file ends with, and the ID3v1 tag behind it.
    void AddTagsAtEnd(NTag &tags, XStr &kinds);
    // The same with the ID3v2 tag that a file begins with between them.
    void AddTagsAround(NTag &tags, XStr &kinds);

    // Opens a file for ChangeTags and RemoveTags, and sees to it that what they change is kept.
    bool UpdateFile(const XStr &path, const char *function, const std::function<bool(XFile &)> &change) const;
    // The same for ChangeTags, when something is left to change. Of the engine's own elements only these
    // kinds of NTag::Keep go into a file.
    bool UpdateTags(const XStr &path, NTag &tags, const XStrList &removed, int keepFlags,
                    const std::function<bool(XFile &)> &write) const;

    // Reports why something failed and answers false.
    bool Fail(std::wstring_view message, const char *function = nullptr) const;
    // For PrepareToDecode where files hold samples as they are. Encoders drop the bits that the format does
    // not count as valid, but some programs count too few. This reads the samples that are to be decoded, and
    // corrects the format; it also does so where a second reading would be too slow.
    bool CheckValidBits();
    // For a file that was cut off. What is left of it is decoded.
    void TellMissingEnd() const;
    void TellMissingStart() const;
    // "Sample Count", "Gapless", "ID Tag" and "Contains", as far as the format lists them and has not added
    // its own. Checksums are the kinds that the file has outside of its tags.
    void AddCommonProperties(NTag &properties, bool gapless, const XStrList &checksums = {}) const;
    XStr FormatCount(int64_t number) const;   // grouped as the user likes it
    int64_t FirstFrame() const;
    int64_t EndFrame() const;   // behind the last frame to decode; -1: not known
    int64_t RangeFrames() const;

    struct Stream {
        XWaveFormat Format;        // of the decoded audio
        int64_t Frames = -1;       // -1: not known
        bool IsEstimate = false;   // the frames are good for showing; the audio ends where it ends
        int32_t BitRate = 0;       // bits per second in the file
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
    bool TakeTags(STDecoderOpenRequest &request);
    bool DecodeInRange(STQxAudioBlock &block);

    clQxDecoder other_;
    std::vector<std::pair<XStr, STModuleValue>> settings_;
    int64_t rangeStart_ = 0;
    int64_t rangeEnd_ = -1;
    int64_t position_ = 0;   // frames from the start of the stream
    bool finished_ = false;
    bool packets_ = false;
    bool prepared_ = false;      // to decode
    bool isTemporary_ = false;   // the file whose tags change
};
