/*
 * Writes entries as the text of a PLS playlist and reads such a text back. Writing numbers the
 * entries from 1 and puts the comment lines stored in an entry around its fields. Reading first
 * collects the fields by name, so their order in the text doesn't matter, and then builds the
 * entries by number. Comment lines wait until the next new "file" field and are stored with its
 * entry, so they can be written before it again.
 */
#include "tags/playlists/pls.h"

#include <cwctype>
#include <map>
#include <utility>

// Returns whether the line is from the user or another program, such as "X-GNOME-Title=Party". Unknown fields
// of single entries are left out, since the numbers of these may change.
static bool IsComment(const XStr &line, const XStr &key)
{
    // The key must be in lower case. "title3" ends with a digit and is no comment; the two named
    // fields are excluded because PlsWriteFile creates them anew.
    return line.StartsWith(L";") || line.StartsWith(L"#") ||
           (!key.IsEmpty() && !iswdigit(key.Text().back()) && key != L"numberofentries" && key != L"version");
}

bool PlsWriteFile(const Playlist &entries, const XStr &path, bool keepPaths, bool forceUTF8,
                  const ReplaceableFiles &replaceable)
{
    XStr text = L"[playlist]";
    int number = 0;
    for (const NTag &entry : WritableEntries(entries)) {
        XStr title = EntryTitle(entry);
        // A line break would end the title early and turn its rest into a line of its own.
        title.Replace(L"\r", L" ");
        title.Replace(L"\n", L" ");
        ++number;
        text += entry.GetValue(CommentsField) +
                XStr::Printf(L"\r\nFile%d=%s\r\nTitle%d=%s\r\nLength%d=%lld", number,
                             EntryPath(entry, path, keepPaths), number, title, number, EntrySeconds(entry)) +
                entry.GetValue(EndCommentsField);
    }
    text += XStr::Printf(L"\r\nNumberOfEntries=%d\r\nVersion=2\r\n", number);
    return WritePlaylistText(path, text, forceUTF8 || HasPathsBeyondAscii(entries, path, keepPaths),
                             replaceable);
}

bool PlsReadFromMemory(Playlist &entries, const XMem &bytes, const XStr &base)
{
    entries.clear();
    const XStrList lines = ReadPlaylistLines(bytes, false);
    if (!lines.Find(L"[playlist]", true))
        return false;
    std::map<XStr, XStr> values, comments;
    XStr pending;
    for (const XStr &line : lines) {
        // Positions count from 1, and 0 means that there is no "=". In "File1=a.mp3" it is 6, so
        // the key is the first 5 characters and the value begins at 7.
        const int64_t equals = line.FindChar(L'=');
        const XStr key = equals ? line.Left(equals - 1).Lower() : XStr();
        if (IsComment(line, key))
            pending += L"\r\n" + line;
        else if (equals && values.try_emplace(key, line.Mid(equals + 1)).second && key.StartsWith(L"file"))
            comments[key] = std::exchange(pending, {});
    }

    const auto count = static_cast<int64_t>(lines.Count());   // the stated number may be missing or wrong
    for (int64_t number = 1; number <= count; ++number) {
        // A missing field reads as an empty text, since [] adds it to the map.
        const auto value = [&](const wchar_t *key) { return values[key + XStr::FromInt64(number)]; };
        const XStr file = value(L"file").IsEmpty() ? XStr() : ResolveEntry(value(L"file"), base);
        if (file.IsEmpty())
            continue;
        NTag &entry = entries.emplace_back();
        entry.Add(L"filename", file);
        if (!value(L"length").IsEmpty())
            entry.Add(L"length", SecondsToLength(value(L"length")));
        if (!value(L"title").IsEmpty())
            entry.Add(L"title", value(L"title"));
        if (const XStr &lines = comments[L"file" + XStr::FromInt64(number)]; !lines.IsEmpty())
            entry.Add(CommentsField, lines);
    }
    // These lines came after the last "file" field, so no later entry could take them.
    if (!entries.empty() && !pending.IsEmpty())
        entries.back().Add(EndCommentsField, pending);
    return true;
}
