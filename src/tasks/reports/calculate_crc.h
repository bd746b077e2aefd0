#pragma once

#include "core/md5.h"
#include "engine/bases/encoder.h"

// Precedes the names of files that could not be decoded completely.
constexpr wchar_t DecodeErrorMark[] = L" ** Decode Error **   ";

// "[Calculate Audio CRC]": writes checksums of the decoded audio, one line for each file of the batch: CRC-32
// ("crc"), MD5 ("md5"), and the checksum that databases of CD rips use ("ar" or "cv").
class clEncoder_CalcAudioCRC : public clEncoder
{
protected:
    const EncoderDescription &Describe() const override;
    bool Begin(STQxEncoderFluid &conversion) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &conversion) override;

private:
    // The sum of all frames, each multiplied by its position in the track. Some frames at the start of a
    // disc's first track and at the end of its last track are left out, because drives read them differently.
    struct Corrivex {
        bool Begin(const XWaveFormat &format, const STQxEncoderFluid &conversion);
        void Add(const uint8_t *frames, size_t bytes);

        bool IsCDTrack = false;
        uint32_t Sum = 0;
        uint32_t Position = 1;
        int64_t First = 0;
        int64_t Last = 0;
    };

    XStr MakeHeader() const;
    XStr MakeLine(const STQxEncoderFluid &conversion);

    bool wantsCRC_ = false;
    bool wantsMD5_ = false;
    uint32_t crc_ = 0;
    MD5Context md5_;
    bool wantsCorrivex_ = false;
    Corrivex corrivex_;
};
