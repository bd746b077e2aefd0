/*
 * Converts between a list of paths and its bytes, and lets a list file stand where a single source
 * is expected. Characters that would break a line are escaped on writing and restored on reading.
 * DescribeSource and FirstSourceFile return the source unchanged if it is no list, can't be loaded
 * or has no lines.
 */
#include "engine/join_list.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/text/text_tools.h"

// The two strings are matched by index, in both directions, so their order must stay the same.
static constexpr std::string_view Escaped = "\\\r\n";
static constexpr std::string_view EscapeLetters = "\\rn";

bool IsJoinList(const XStr &source)
{
    return source.EndsWith(JoinListExtension, true);
}

std::string FormatJoinList(const XStrList &paths)
{
    std::string bytes;
    for (const XStr &path : paths) {
        for (const char c : PathToOS(path)) {
            if (const size_t escape = Escaped.find(c); escape != Escaped.npos)
                bytes += {'\\', EscapeLetters[escape]};
            else
                bytes += c;
        }
        bytes += "\r\n";
    }
    return bytes;
}

static XStr ParseLine(std::string_view line)
{
    std::string path;
    for (size_t i = 0; i < line.size(); ++i) {
        // A backslash at the end of the line, or before a letter other than these, is kept as it
        // stands.
        const bool mayEscape = line[i] == '\\' && i + 1 < line.size();
        if (const size_t escape = mayEscape ? EscapeLetters.find(line[i + 1]) : line.npos;
            escape != line.npos) {
            path += Escaped[escape];
            ++i;
        } else if (line[i] != '\0') {   // which no path can contain
            path += line[i];
        }
    }
    return PathFromOS(path);
}

XStrList ParseJoinList(std::string_view bytes)
{
    constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
    if (bytes.starts_with(byteOrderMark))
        bytes.remove_prefix(byteOrderMark.size());
    XStrList paths;
    while (!bytes.empty()) {
        const size_t end = std::min(bytes.find_first_of("\r\n"), bytes.size());
        paths.Add(ParseLine(bytes.substr(0, end)));
        bytes.remove_prefix(end);
        // CR LF counts as one line end, and so does a single CR or LF. The last line may lack one,
        // hence the limit of 0 or 1 byte.
        bytes.remove_prefix(bytes.starts_with("\r\n") ? 2 : std::min<size_t>(bytes.size(), 1));
    }
    return paths;
}

bool LoadJoinList(const XStr &path, XStrList &files)
{
    XMem bytes;
    if (!XFile::LoadExistingFile(path, bytes))
        return false;
    files = ParseJoinList(AsText(bytes));
    return true;
}

XStr DescribeSource(const XStr &source)
{
    XStrList files;
    if (!IsJoinList(source) || !LoadJoinList(source, files) || files.IsEmpty())
        return source;
    // Starts at 1, so the first file keeps its folder: "/a/1.wav + 2.wav".
    for (size_t i = 1; i < files.Count(); ++i)
        files[i] = GetFileName(files[i]);
    return files.Join(L" + ");
}

XStr FirstSourceFile(const XStr &source)
{
    XStrList files;
    const bool isList = IsJoinList(source) && LoadJoinList(source, files) && !files.IsEmpty();
    return isList ? files[0] : source;
}
