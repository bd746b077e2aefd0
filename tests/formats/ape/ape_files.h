/*
 * Helpers that take samples through a Monkey's Audio file and back. WriteApe sends them through
 * ApeWriter to a file on disk; ReadApe decodes a file that is already in memory, through ReaderOf
 * and ReadFrom. DigestOf shortens large results to one comparable text.
 */
#pragma once

#include "formats/ape/reader.h"
#include "formats/ape/writer.h"

#include "support/scratch_folder.h"

// Makes a Monkey's Audio file of these samples. They are written in blocks that do not fit the frames.
inline void WriteApe(const std::string &path, const ApeFormat &format, const XMem &samples,
                     uint64_t expectedBlocks = 0, const XMem &sourceHeader = {}, const XMem &sourceTail = {})
{
    XFile file;
    ASSERT_TRUE(file.Create(PathFromOS(path)));
    ApeWriter writer(file, format, expectedBlocks, sourceHeader);
    constexpr size_t portion = 99991;
    for (size_t at = 0; at < samples.size(); at += portion)
        writer.Add(samples.data() + at, std::min(portion, samples.size() - at));
    // Finish must follow the last Add and come before Close, as it still writes to the file.
    writer.Finish(sourceTail);
    ASSERT_TRUE(file.Close());
}

// Returns a function that reads from the bytes.
inline ApeReadAt ReadFrom(const XMem &file)
{
    // Only a reference is kept, so the bytes must outlive the function and each reader made from
    // it.
    return [&file](int64_t offset, void *out, size_t bytes) {
        memcpy(out, file.data() + offset, bytes);
        return true;
    };
}

inline ApeReader ReaderOf(const XMem &file)
{
    return ApeReader(ReadFrom(file), std::ssize(file));
}

inline XMem ReadApe(const XMem &file)
{
    ApeReader reader = ReaderOf(file);
    XMem samples, part(10007 * reader.Format().BlockBytes());
    // Read may return fewer blocks than asked for, so only the returned count is appended; zero
    // ends the loop.
    while (const size_t blocks = reader.Read(part.data(), 10007))
        samples.insert(samples.end(), part.data(), part.data() + blocks * reader.Format().BlockBytes());
    return samples;
}

inline XStr DigestOf(const XMem &bytes)
{
    MD5Context context;
    MD5Init(context);
    MD5Update(context, bytes.data(), bytes.size());
    uint8_t digest[16];
    MD5Final(digest, context);
    return XStr::FromBytesHex(digest, sizeof digest).Lower();
}
