// A library includes only itself and the libraries that it links, directly or through others.

#include "support/folders.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <set>

namespace fs = std::filesystem;

namespace
{

using Links = std::map<std::string, std::vector<std::string>>;

// As the build has noted them: each line is a library followed by what it links.
Links ReadLinks()
{
    Links links;
    std::ifstream list(LIBRARY_LIST);
    for (std::string line; std::getline(list, line);) {
        std::istringstream words(line);
        std::string name;
        words >> name;
        links[name] = {std::istream_iterator<std::string>(words), {}};
    }
    return links;
}

// The library of the nearest folder that has one, for a path from src/.
std::string LibraryOf(const fs::path &file, const Links &links)
{
    for (fs::path folder = file.parent_path(); !folder.empty(); folder = folder.parent_path()) {
        std::string name = folder;
        std::ranges::replace(name, '/', '-');
        if (links.contains(name))
            return name;
    }
    return {};
}

void AddReachable(const std::string &library, const Links &links, std::set<std::string> &reachable)
{
    if (const auto found = links.find(library); found != links.end() && reachable.insert(library).second)
        for (const std::string &link : found->second)
            AddReachable(link, links, reachable);
}

}   // namespace

TEST(Includes, ReferOnlyToLinkedLibraries)
{
    const fs::path source = fs::path(SOURCE_FOLDER) / "src";
    const Links links = ReadLinks();
    const std::regex include(R"re(^\s*#\s*include\s+"([^"]+\.h)")re");
    int checked = 0;
    for (const auto &entry : fs::recursive_directory_iterator(source)) {
        if (entry.path().extension() != ".h" && entry.path().extension() != ".cpp")
            continue;
        const fs::path file = fs::relative(entry.path(), source);
        std::set<std::string> reachable;
        AddReachable(LibraryOf(file, links), links, reachable);
        std::ifstream stream(entry.path());
        for (std::string line; std::getline(stream, line);) {
            std::smatch match;
            if (!line.starts_with('#') || !std::regex_search(line, match, include))
                continue;
            EXPECT_TRUE(reachable.contains(LibraryOf(match[1].str(), links))) << file << ": " << line;
            ++checked;
        }
    }
    EXPECT_GT(checked, 0);
}
