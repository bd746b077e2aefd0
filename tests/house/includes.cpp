// A folder includes its own files, lower floors, and on its own floor only what stands to its left.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <regex>

namespace fs = std::filesystem;

namespace
{

// Both numbers are indices into House, so floor 0 is the lowest and column 0 the leftmost.
struct Place {
    int Floor;
    int Column;
};

// Floors whose folders may all include one another's left neighbours.
const std::vector<std::vector<std::string>> House = {
    {"platform"},
    {"core"},
    {"net", "audio", "images", "tags"},
    {"engine"},
    {"naming", "tagging"},
    {"formats", "tasks", "effects"},
    {"conversion", "artwork", "metadata", "cdrip"},
    {"ui/toolkit", "ui/pages", "ui/tageditor"},
    {"apps/converter", "apps/ripper"},
};

// The slash after the name keeps a folder that merely begins like another from matching. A file
// directly in src/ or in ui/ has no place.
std::optional<Place> PlaceOf(const std::string &path)
{
    for (size_t floor = 0; floor < House.size(); ++floor)
        for (size_t column = 0; column < House[floor].size(); ++column)
            if (path.starts_with(House[floor][column] + "/"))
                return Place{static_cast<int>(floor), static_cast<int>(column)};
    return std::nullopt;
}

// The own column is allowed, so a folder can include its own files. On floor 2, audio may include
// net, but not images.
bool MayInclude(const Place &from, const Place &to)
{
    return to.Floor < from.Floor || (to.Floor == from.Floor && to.Column <= from.Column);
}

}   // namespace

TEST(House, EveryIncludePointsDownOrLeft)
{
    const fs::path source = fs::path(SOURCE_FOLDER) / "src";
    // Matches includes in quotes; those in angle brackets are not checked.
    const std::regex include(R"re(^\s*#\s*include\s+"([^"]+)")re");
    int checked = 0;
    for (const auto &entry : fs::recursive_directory_iterator(source)) {
        const std::string extension = entry.path().extension();
        if (extension != ".h" && extension != ".cpp")
            continue;
        const std::string file = fs::relative(entry.path(), source);
        const auto from = PlaceOf(file);
        // An assertion, because the place is dereferenced below.
        ASSERT_TRUE(from) << file << " stands in no room of the house";
        std::ifstream stream(entry.path());
        for (std::string line; std::getline(stream, line);) {
            std::smatch match;
            if (!std::regex_search(line, match, include))
                continue;
            // The path is looked up as it is written, so one relative to the including file has no
            // place and is reported.
            const auto to = PlaceOf(match[1]);
            EXPECT_TRUE(to) << file << " includes " << match[1] << ": write the path from src/";
            // Without a place the previous check has already failed, and there is nothing to
            // dereference.
            EXPECT_TRUE(!to || MayInclude(*from, *to)) << file << " includes " << match[1];
            ++checked;
        }
    }
    // Otherwise the test would pass if no file or no include were found.
    EXPECT_GT(checked, 0);
}
