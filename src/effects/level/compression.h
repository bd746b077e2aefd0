#pragma once

#include "effects/bases/file_effect.h"

// "Dynamic Range Compression": lowers the passages whose RMS level lies above a threshold, which is absolute
// or, with "urt", relative to the level of the whole track.
class clDSP_DynamicRangeCompression : public FileEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::SetsLevel || FileEffect::Get(name, value);
    }

protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;

private:
    double AnalyzeFile(RenderedAudio &audio) const;   // returns the RMS level
    void CompressFile(RenderedAudio &audio, double threshold) const;

    double slope_ = 0;
    double attackSeconds_ = 0;
    double releaseSeconds_ = 0;
};
