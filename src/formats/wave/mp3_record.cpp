#include "formats/wave/mp3_record.h"

XWaveFormat MakeMP3Record(const XWaveFormat &encoded, int64_t bytesPerSecond)
{
    XWaveFormat record(encoded->nChannels, encoded->nSamplesPerSec, 0);
    record.SetFormatTag(FormatTag::MP3);
    record.SetAvgBytesPerSec(static_cast<uint32_t>(bytesPerSecond));
    // An id of 1, flags of 2 (32 bits): no padding; 256 bytes a block, one frame a block, no delay.
    const uint8_t extra[] = {1, 0, 2, 0, 0, 0, 0, 1, 1, 0, 0, 0};
    XMem bytes = record.ToBytes();
    bytes[bytes.size() - 2] = sizeof extra;
    bytes.insert(bytes.end(), std::begin(extra), std::end(extra));
    record.SetSized(bytes.data(), bytes.size());
    return record;
}
