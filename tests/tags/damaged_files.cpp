#include "support/damage.h"
#include "tag_files.h"

// The test fails if a sanitizer reports an error. --gtest_shuffle and --gtest_repeat create different damage.
TEST(TagFormats, SurviveDamagedFiles)
{
    const TagFiles files(0.1);
    std::mt19937 random(static_cast<unsigned>(testing::UnitTest::GetInstance()->random_seed()));
    const XStr path = files.Path("damaged");
    for (const TagFormat &format : AllTagFormats()) {
        const std::string file = "tagged-" + format.File;
        files.Run("cp " + format.File + " " + file);
        files.Witness("write " + file + " " + format.WitnessKind);
        // Without the long lyrics, more of the damage affects the structure.
        format.RemoveFields(files.Path(file), {L"Lyrics"});
        const XMem whole = files.Read(file);
        for (int i = 0; i < 100; i++) {
            files.Write("damaged", Damaged(whole, random));
            NTag tag;
            format.Read(path, tag);
            tag.SetValue(L"Title", L"New");
            if (format.Merge(path, tag)) {
                // Edited ID3v2 and APE tags keep their damaged parts, which Read reports.
                EXPECT_TRUE(format.Read(path, tag) || format.Open) << format.Name;
                EXPECT_EQ(tag.GetFirstValue(L"Title"), L"New") << format.Name;
            }
            format.RemoveFields(path, {L"Artist", L"_albumart_1_Front Album Cover"});
        }
    }
}
