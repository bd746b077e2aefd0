#include "formats/wave/mp3_record.h"

XWaveFormat MakeMP3Record(const XWaveFormat &encoded, int64_t bytesPerSecond)
{
    XWaveFormat record(encoded->nChannels, encoded->nSamplesPerSec, 0);
    record.SetFormatTag(FormatTag::MP3);
    record.SetAvgBytesPerSec(static_cast<uint32_t>(bytesPerSecond));
    // Id 1, flags 2 (no padding, in 32 bits), 256 bytes per block, 1 frame per block, no delay.
    const uint8_t extra[] = {1, 0, 2, 0, 0, 0, 0, 1, 1, 0, 0, 0};
    XMem bytes = record.ToBytes();
    bytes[bytes.size() - 2] = sizeof extra;
    bytes.insert(bytes.end(), std::begin(extra), std::end(extra));
    record.SetSized(bytes.data(), bytes.size());
    return record;
}
