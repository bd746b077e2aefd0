#pragma once

#include "engine/bases/encoder.h"
#include "tags/tag.h"

// The encoder that a task uses for its outputs, from the options "encoder" and "enc_settings".
struct ChosenEncoder {
    ChosenEncoder() = default;
    explicit ChosenEncoder(const XListElementValue &options);

    XStr Name;
    XStr Settings;

    int64_t EstimateFileSize(const STQxAudioInfo &info, int64_t lengthMs) const;   // 0: unknown
    bool NeedsHighQuality() const;
    bool GetEncodedChannels(STModuleValue &value) const;   // as Property::EncodedChannels
    // Returns the tags of the conversion. If they contain "Encoder Settings", it is set to those of this
    // encoder.
    NTag MakeTags(const STQxEncoderFluid &conversion) const;
    NTag MakeTags(NTag tags) const;
    // "Song-001.flac" for the destination "Song.IGNORE" and the suffix "-001".
    XStr MakePath(const XStr &destination, const XStr &suffix) const;
    // Adds the file and all files that the encoder writes in addition.
    void AddPlannedFiles(const XStr &path, STPlannedOutputs &planned) const;
};

// The base class of tasks that use such an encoder.
class ChosenEncoderTask : public clEncoder
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;

protected:
    bool NeedsHighQuality(const XListElementValue &options) const override
    {
        return ChosenEncoder(options).NeedsHighQuality();
    }
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t lengthMs) override
    {
        return ChosenEncoder(options).EstimateFileSize(info, lengthMs);
    }

    // Of the workers that have encoded the audio, as clChildConverter returns them. Get returns them, too.
    XStrList encoderFlags_;
};
