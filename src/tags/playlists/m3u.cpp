/*
 * Converts between entries and M3U text without losing comment lines. While reading, a Description
 * collects the lines before a path and becomes part of that path's entry. InfoMark keeps the place
 * of the #EXTINF line among the comments, and the writer puts fresh information there. Comments
 * after the last path travel in EndCommentsField of the last entry.
 */
#include "tags/playlists/m3u.h"

#include "core/files/paths.h"

#include <utility>

namespace
{

// File names such as "01 - Artist - Title" also name the artist.
XStr RemoveArtist(const XStr &fileName, const XStr &artist)
{
    const XStr name = artist + L" - ";
    // Positions count from 1, and 0 means not found. In "01 - Artist - Title" the artist is found
    // at 6, only number characters precede it, and Mid(6 + 9) leaves "Title". After other text, as
    // in "Live Artist - Title", the name stays whole.
    const int64_t found = fileName.Find(name, 1, true);
    const bool isFirst =
        found && fileName.Left(found - 1).Text().find_first_not_of(L"0123456789 .-") == std::wstring::npos;
    return isFirst ? fileName.Mid(found + name.Length()) : fileName;
}

// Readers split the text into artist and title at the first dash.
XStr DisplayText(const NTag &entry)
{
    XStr artist = entry.GetValue(L"artist");
    if (artist.IsEmpty())
        artist = entry.GetValue(L"album artist");
    XStr text = EntryTitle(entry);
    if (!artist.IsEmpty()) {
        // Must precede the change of dashes below, since the file name holds the artist's real
        // spelling.
        if (entry.GetValue(L"title").IsEmpty())
            text = RemoveArtist(text, artist);
        // "A-B" becomes "A_B", so that the first dash is the one after the artist.
        artist.Replace(L"-", L"_");
        text = artist + L" - " + text;
    }
    // The text must stay on the #EXTINF line. Joining the pair first prevents two separators for
    // one line break.
    text.Replace(L"\r\n", L"\r");
    text.Replace(L"\r", L"; ");
    text.Replace(L"\n", L" ");
    return text;
}

constexpr const wchar_t *InfoMark = L"\r\n#EXTINF:";   // stands for that line in CommentsField

// Information from the comment lines before a path.
struct Description {
    XStr Length;
    XStr Title;
    XStr Artist;
    XStr Comments;

    void ReadInfo(XStr text)
    {
        // Several #EXTINF lines before one path share a single mark, so only one is written back.
        if (!Comments.Contains(InfoMark))
            Comments += InfoMark;
        text.Trim();
        Length = SecondsToLength(text);
        // For "215,Artist - Title - Live" the comma is at 4 and the first " - " at 7 of the rest,
        // which gives the artist "Artist" and the title "Title - Live". Without a comma only the
        // length is known.
        const int64_t comma = text.FindChar(L',');
        if (!comma)
            return;
        const XStr info = text.Mid(comma + 1);
        const int64_t dash = info.Find(L" - ");   // the title may contain further ones
        Title = dash ? info.Mid(dash + 3) : info;
        if (dash)
            Artist = info.Left(dash - 1);
    }

    NTag MakeEntry(const XStr &path) const
    {
        NTag entry;
        entry.Add(L"filename", path);
        for (const auto &[name, value] :
             {std::pair(L"length", Length), {L"title", Title}, {L"artist", Artist}})
            if (!value.IsEmpty())
                entry.Add(name, value);
        // The mark alone needs no field, because the writer adds it to comments that lack it.
        if (!Comments.IsEmpty() && Comments != InfoMark)
            entry.Add(CommentsField, Comments);
        return entry;
    }
};

}   // namespace

bool WriteM3UPlaylist(const Playlist &entries, const XStr &path, bool extended, bool absolute, bool forceUTF8,
                      const ReplaceableFiles &replaceable)
{
    XStr text = extended ? L"#EXTM3U" : L"";
    for (const NTag &entry : WritableEntries(entries)) {
        if (extended) {
            XStr lines = entry.GetValue(CommentsField);
            if (!lines.Contains(InfoMark))
                lines += InfoMark;
            lines.Replace(InfoMark,
                          InfoMark + XStr::Printf(L"%lld,%s", EntrySeconds(entry), DisplayText(entry)));
            text += lines;
        }
        text += L"\r\n" + EntryPath(entry, path, absolute);
        if (extended)
            text += entry.GetValue(EndCommentsField);
    }
    // A kept comment that declares UTF-8 must stay true for the bytes, so it decides the encoding
    // too. The line break in front limits the search to the beginnings of lines.
    const bool utf8 = forceUTF8 || GetFileExtension(path).Equals(L".m3u8", true) ||
                      HasPathsBeyondAscii(entries, path, absolute) ||
                      text.Contains(L"\r\n#EXTENC:UTF-8", true) || text.Contains(L"\r\n#EXTENC: UTF-8", true);
    return WritePlaylistText(path, text, utf8, replaceable);
}

bool ReadM3UPlaylist(Playlist &entries, const XMem &bytes, bool utf8, const XStr &base)
{
    entries.clear();
    Description pending;
    for (const XStr &line : ReadPlaylistLines(bytes, utf8)) {
        if (line.StartsWith(L"#EXTM3U", true))
            continue;
        // Must be tested before the general "#" case, which would keep the line as an ordinary
        // comment.
        if (line.StartsWith(L"#EXTINF:", true)) {
            pending.ReadInfo(line.Mid(9));
        } else if (line.StartsWith(L"#")) {
            pending.Comments += L"\r\n" + line;
        } else if (!line.IsEmpty()) {
            if (const XStr path = ResolveEntry(line, base); !path.IsEmpty())
                entries.push_back(pending.MakeEntry(path));
            // Also after a path that couldn't be resolved, or its title and comments would go to
            // the next entry.
            pending = {};
        }
    }
    // No path follows these lines, so the mark has no information to stand for. If the playlist
    // has no entries, its comments are dropped.
    pending.Comments.Replace(InfoMark, L"");
    if (!entries.empty() && !pending.Comments.IsEmpty())
        entries.back().Add(EndCommentsField, pending.Comments);
    return true;
}
