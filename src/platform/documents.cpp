/*
 * Describes a file by its name: patterns of the shared MIME database give a type, and the type
 * selects an XML file with the description. DescribeFileType tries the databases in order and
 * returns the first comment it finds. The content of the described file is never read.
 */
#include "platform/documents.h"

#include "platform/folders.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <vector>

#include <strings.h>

// Returns the folders with the shared MIME database, starting with the user's own.
static std::vector<std::string> FindDatabases()
{
    const char *const system = getenv("XDG_DATA_DIRS");
    // An empty XDG_DATA_DIRS is treated as if it were unset.
    std::istringstream folders(DataFolder() + ":" +
                               (system && *system ? system : "/usr/local/share:/usr/share"));
    std::vector<std::string> databases;
    for (std::string folder; std::getline(folders, folder, ':');)
        databases.push_back(folder + "/mime/");
    return databases;
}

// Finds the MIME type whose pattern, such as "*.tar.gz", matches the name best. Each line of the database is
// weight:type:pattern, sorted by descending weight.
static std::string FindType(const std::string &database, const std::string &name)
{
    std::string type;
    size_t longest = 0;
    int weight = 0;
    std::ifstream list(database + "globs2");
    for (std::string line; std::getline(list, line);) {
        // In "50:audio/flac:*.flac", the type lies between the two colons. Lines with fewer colons
        // and patterns that don't start with "*" are skipped.
        const size_t first = line.find(':'), second = line.find(':', first + 1);
        if (second == line.npos || line.compare(second + 1, 1, "*") != 0)
            continue;
        // Further fields after a third colon aren't part of the pattern.
        const std::string suffix = line.substr(second + 2, line.find(':', second + 1) - second - 2);
        const int itsWeight = atoi(line.c_str());
        // Weight stays 0 until a pattern matches. After that, lines of lower weight can't win
        // anymore.
        if (itsWeight < weight)
            break;
        // At equal weight the longest suffix wins, so "a.tar.gz" matches "*.tar.gz" and not
        // "*.gz". Something must precede the suffix: a file named just ".gz" doesn't match.
        if (suffix.size() > longest && suffix.size() < name.size() &&
            strcasecmp(name.c_str() + name.size() - suffix.size(), suffix.c_str()) == 0) {
            type = line.substr(first + 1, second - first - 1);
            longest = suffix.size();
            weight = itsWeight;
        }
    }
    return type;
}

// Returns the comment of a MIME type in this language, or the untranslated one if no language is given.
static std::string FindComment(const std::string &description, const std::string &language)
{
    const std::string start = language.empty() ? "<comment>" : "<comment xml:lang=\"" + language + "\">";
    const size_t at = description.find(start);
    if (at == description.npos)
        return {};
    const size_t from = at + start.size();
    std::string text = description.substr(from, description.find('<', from) - from);
    // Removes "amp;" and continues after the "&" that stays.
    for (size_t at = 0; (at = text.find("&amp;", at)) != text.npos; ++at)
        text.erase(at + 1, 4);
    return text;
}

std::string DescribeFileType(const std::string &path)
{
    std::error_code error;
    const bool isFolder = std::filesystem::is_directory(path, error);
    const std::string name = std::filesystem::path(path).filename();
    // The first variable with a nonempty language wins. "de_DE.UTF-8" is cut to "de_DE", and the
    // search below then tries "de_DE", "de" and the untranslated comment.
    std::string language;
    for (const char *variable : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (const char *const value = getenv(variable); value && language.empty())
            language = std::string(value, strcspn(value, ".@"));
    for (const std::string &database : FindDatabases()) {
        // Without a type, no description is found under this name, and the next database gets its
        // turn.
        const std::string type = isFolder ? "inode/directory" : FindType(database, name);
        std::ifstream file(database + type + ".xml");
        const std::string description(std::istreambuf_iterator<char>(file), {});
        for (const std::string &choice : {language, language.substr(0, language.find('_')), std::string()})
            if (const std::string comment = FindComment(description, choice); !comment.empty())
                return comment;
    }
    return {};
}
