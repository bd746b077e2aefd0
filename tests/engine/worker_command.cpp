/*
 * Checks that text written to a file is stored as its raw wide characters, four bytes each, with
 * nothing before or after them.
 */
#include "engine/worker_command.h"

#include "core/files/folders.h"

#include <gtest/gtest.h>

#include <fstream>

TEST(WorkerCommand, IsWrittenWithWideCharacters)
{
    const XTempFile file;
    // 0xDCFF is a lone surrogate with no valid UTF-8 form, so any conversion on the way would
    // show.
    const std::wstring text = L"-infile=\"/a\xDCFF\" é";
    ASSERT_TRUE(WriteWideTextFile(file, text));
    std::ifstream written(PathToOS(file), std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(written), {});
    EXPECT_EQ(bytes, std::string(reinterpret_cast<const char *>(text.data()), text.size() * 4));
}
