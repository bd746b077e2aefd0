#include "tags/playlists/pls.h"

#include <map>

bool PlsWriteFile(const Playlist &entries, const XStr &path, bool keepPaths,
                  const ReplaceableFiles &replaceable)
{
    XStr text = L"[playlist]\r\n";
    int number = 0;
    for (const NTag &entry : WritableEntries(entries)) {
        XStr title = EntryTitle(entry);
        title.Replace(L"\r", L" ");
        title.Replace(L"\n", L" ");
        ++number;
        text += XStr::Printf(L"File%d=%s\r\nTitle%d=%s\r\nLength%d=%lld\r\n", number,
                             EntryPath(entry, path, keepPaths), number, title, number, EntrySeconds(entry));
    }
    text += XStr::Printf(L"NumberOfEntries=%d\r\nVersion=2\r\n", number);
    return WritePlaylistText(path, text, HasPathsBeyondAscii(entries, path, keepPaths), replaceable);
}

bool PlsReadFromMemory(Playlist &entries, const XMem &bytes, const XStr &base)
{
    entries.clear();
    const XStrList lines = ReadPlaylistLines(bytes, false);
    if (!lines.Find(L"[playlist]", true))
        return false;
    std::map<XStr, XStr> values;
    for (const XStr &line : lines)
        if (const int64_t equals = line.FindChar(L'='))
            values.try_emplace(line.Left(equals - 1).Lower(), line.Mid(equals + 1));

    const auto count = static_cast<int64_t>(lines.Count());   // the stated number may be missing or wrong
    for (int64_t number = 1; number <= count; ++number) {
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
    }
    return true;
}
