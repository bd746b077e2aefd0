/*
 * Looks up a disc on a CDDB server and reads the tags of the first entry that fits.
 * FetchFreedbTags sends a query with the disc id and track offsets, then reads the matches in
 * order and compares the offsets of each entry with the disc, since the server may list inexact
 * matches. Send makes the requests and splits an answer into a status line and data lines; Entry
 * parses the data lines of a read answer, and ReadTags converts them to fields.
 */
#include "metadata/providers/freedb.h"

#include "core/application.h"
#include "core/exceptions.h"
#include "core/settings/settings.h"
#include "core/text/text_lines.h"
#include "core/text/web_text.h"
#include "metadata/disc_ids.h"
#include "metadata/lookup.h"
#include "metadata/providers/candidate.h"
#include "metadata/web_service.h"

#include <algorithm>
#include <map>

namespace
{

constexpr size_t MaxMatchesRead = 3;
// Five seconds, in the frames that track offsets are counted in.
constexpr int64_t OffsetTolerance = 5 * CDFramesPerSecond;

std::string JoinWords(const XStrList &words)
{
    std::string text;
    // Each word is encoded before it is joined, so the plus signs between words stay separators.
    for (const XStr &word : words)
        text += (text.empty() ? "" : "+") + KL::percentEncode(word.ToUTF8(), KL::KeptInNames);
    return text;
}

struct Response {
    int64_t Code = 0;
    XStr Status;      // the first line, including the code
    XStrList Lines;   // the other lines up to "."
};

Response Send(const XStrList &command)
{
    XStr host = XRegistry::GetString(L"CD-CDDBServer2");
    host.Trim();
    // The protocol wants user and host as separate words, so the contact address is split at the
    // @.
    XStrList hello(XStr::FromUTF8(ServiceContact()), L"@");
    hello.Add(L"Vellumsong");
    hello.Add(GetAppVersion());
    const std::optional<XMem> answer = DownloadResponse(
        "http://" + (host.IsEmpty() ? XStr(DefaultCDDBServer) : host).ToUTF8() +
        "/~cddb/cddb.cgi?cmd=" + JoinWords(command) + "&hello=" + JoinWords(hello) + "&proto=6");
    if (!answer)
        throw KL::network_error("the server does not offer CDDB (404)");

    Response response;
    for (const XStr &line : DecodeTextLines(*answer)) {
        if (line == L".")
            break;
        if (response.Status.IsEmpty())
            response.Status = CleanText(line);
        else
            response.Lines.Add(line);
    }
    response.Code = response.Status.ToInt64();
    return response;
}

[[noreturn]] void ThrowServerError(const Response &response)
{
    // An answer without a code, such as a web page, has no status worth showing.
    throw KL::network_error(response.Code > 0 ? response.Status.Left(200).ToUTF8()
                                              : "the answer cannot be read");
}

// Returns lines of the form "category id title".
XStrList QueryMatches(const STMetaCDTOCs &tocs)
{
    const DiscOffsets offsets = CDDBOffsets(tocs);
    XStrList command{L"cddb", L"query"};
    command.Add(XStr::Printf(L"%08x", ComputeCDDBDiscId(tocs.CDTocRawLBA)));
    command.Add(XStr::FromUInt64(offsets.Tracks.size()));
    for (const uint32_t offset : offsets.Tracks)
        command.Add(XStr::FromUInt64(offset));
    command.Add(XStr::FromUInt64(offsets.LeadOut / CDFramesPerSecond));

    const Response response = Send(command);
    switch (response.Code) {
    case 200:
        // A single exact match is in the status line itself: "200 rock 940aac0d Name / Title"
        // becomes "rock 940aac0d Name / Title", the form that the lines for 210 and 211 have.
        return {response.Status.Mid(5).c_str()};
    case 202:
        return {};
    case 210:
    case 211:
        return response.Lines;
    default:
        ThrowServerError(response);
    }
}

// An entry in the xmcd format.
class Entry
{
public:
    explicit Entry(const XStrList &lines)
    {
        bool inOffsets = false;
        for (const XStr &line : lines) {
            if (line.StartsWith(L"#")) {
                const XStr comment = CleanText(line.Mid(2));
                // Numbers are collected after the heading until the first comment that is not a
                // positive number, such as the one with the disc length, which ends the list.
                if (inOffsets && comment.ToInt64() > 0)
                    offsets_.push_back(comment.ToInt64());
                else
                    inOffsets = comment.StartsWith(L"Track frame offsets", true);
            } else {
                XStr key, value;
                line.SplitAt(L"=", key, value);
                // A long value is split over lines with the same key. Value decodes the joined
                // text, so an escape that is divided between two lines is still recognized.
                values_[key] += value;
            }
        }
    }

    bool Fits(const DiscOffsets &disc) const
    {
        // Lists of different lengths are never equal, so an entry without offsets does not fit a
        // disc with tracks.
        return std::ranges::equal(offsets_, disc.Tracks,
                                  [](int64_t a, int64_t b) { return std::abs(a - b) <= OffsetTolerance; });
    }

    XStr Value(const XStr &key) const
    {
        const auto found = values_.find(key);
        const std::wstring_view escaped = found == values_.end() ? std::wstring_view() : found->second.Text();
        XStr text;
        for (size_t i = 0; i < escaped.size(); ++i) {
            // The place of the escaped letter is the same in both lists: a backslash and t give 1,
            // a tab. Other backslashes, also one at the end, are kept as they are.
            const size_t kind = escaped[i] == L'\\' && i + 1 < escaped.size()
                                    ? std::wstring_view(L"nt\\").find(escaped[i + 1])
                                    : escaped.npos;
            text += kind == escaped.npos ? escaped[i] : L"\n\t\\"[kind];
            i += kind != escaped.npos;
        }
        return text;
    }

private:
    std::vector<int64_t> offsets_;
    std::map<XStr, XStr> values_;
};

constexpr std::wstring_view ArtistSeparator = L" / ";

TrackTags ReadTags(const Entry &entry, const DiscRecord &disc)
{
    // Titles are numbered from 0, so if the first track is 1, track 3 has TTITLE2. Data tracks
    // count too.
    const auto titleAt = [&](size_t index) {
        return entry.Value(
            XStr::Printf(L"TTITLE%d", disc.Tracks[index].Number - disc.TOCs.CDTocRawLBA.FirstTrack));
    };
    const std::vector<size_t> indexes = disc.AudioTracks();
    // A single title may just contain a slash, so titles are split only if every audio track has
    // the separator.
    const bool haveArtists =
        std::ranges::all_of(indexes, [&](size_t index) { return titleAt(index).Contains(ArtistSeparator); });
    TrackTags tracks(disc.Tracks.size());
    for (const size_t index : indexes) {
        XStr artist, title = titleAt(index);
        if (haveArtists)
            titleAt(index).SplitAt(ArtistSeparator, artist, title);
        AddField(tracks[index], L"Title", title);
        AddField(tracks[index], L"Artist", artist);
    }

    // Without a separator, artist and album have the same name.
    const XStr both = entry.Value(L"DTITLE");
    XStr artist = both, title = both;
    if (both.Contains(ArtistSeparator))
        both.SplitAt(ArtistSeparator, artist, title);
    NTag album;
    AddField(album, L"Album", title);
    AddField(album, L"Album Artist", artist);
    AddField(album, L"Year", YearOf(entry.Value(L"DYEAR")));
    AddField(album, L"Genre", entry.Value(L"DGENRE"));
    AddAlbumFields(tracks, album);
    return tracks;
}

}   // namespace

TrackTags FetchFreedbTags(const DiscRecord &disc)
{
    const XStrList matches = QueryMatches(disc.TOCs);
    // Matches that are skipped also use up one of the three attempts.
    for (size_t i = 0; i < std::min(matches.Count(), MaxMatchesRead); ++i) {
        const XStrList words(CleanText(matches[i]), L" ");
        if (words.Count() < 2)
            continue;
        const Response response = Send({L"cddb", L"read", words[0].c_str(), words[1].c_str()});
        if (response.Code == 401)   // no such entry
            continue;
        if (response.Code != 210)
            ThrowServerError(response);
        if (const Entry entry(response.Lines); entry.Fits(CDDBOffsets(disc.TOCs)))
            return ReadTags(entry, disc);
    }
    return {};
}
