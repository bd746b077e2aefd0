/*
 * Collects the audio of a track in a temporary file, then runs the HDCD decoder over it and
 * discards the decoded copy.
 */
#include "cdrip/hdcd_search.h"

#include "core/exceptions.h"
#include "core/threads/abort.h"
#include "effects/format/hdcd.h"

void HDCDSearch::Add(std::span<const uint8_t> samples)
{
    // After one failed write nothing more is written, and Find reports the failure.
    isComplete_ = isComplete_ && samples_.Write(samples.data(), samples.size());
}

bool HDCDSearch::Find()
{
    if (!isComplete_ || !samples_.Close())
        throw std::runtime_error("HDCD could not be searched for: the temporary folder can't be written to.");
    const XTempFile decoded("hdcd");
    return DecodeHDCDFile(path_, decoded, KL::abortFd());
}
