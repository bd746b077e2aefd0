// Errors of the codec module.

#include "formats/framecodec/frame_codec.h"

#include "core/process/executable.h"
#include "support/main.h"
#include "support/scratch_folder.h"

#include <sys/mman.h>

CHILD_PROCESS(IsMissing)
{
    // The second attempt must fail in the same way, even though the first has already tried to
    // load the module.
    for (int attempt = 0; attempt < 2; ++attempt)
        EXPECT_THROW(OpenFrameDecoder(FrameCodec::AAC, {0x12, 0x10}), std::runtime_error);
}

TEST(CodecModule, ReportsAMissingModule)
{
    const ScratchFolder folder;
    // The copy is alone in its folder, so it finds no module beside it.
    folder.Run("cp '" + PathToOS(GetExecutablePath()) + "' alone && ./alone --child=IsMissing");
}

TEST(CodecModule, RejectsTooLargePackets)
{
    // In 32 bits this size would become 100. The pages are never written, so the mapping reserves
    // no memory for them.
    constexpr size_t size = (size_t(4) << 30) + 100;
    void *const bytes = mmap(nullptr, size, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    ASSERT_NE(bytes, MAP_FAILED);
    XMem samples;
    EXPECT_FALSE(OpenFrameDecoder(FrameCodec::AAC, {0x12, 0x10})
                     ->Decode({static_cast<const uint8_t *>(bytes), size}, samples));
    munmap(bytes, size);
}
