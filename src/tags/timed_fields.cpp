#include "tags/timed_fields.h"

#include "tags/dates.h"

#include <algorithm>
#include <cmath>

namespace
{

// Returns -1 for other fields. Users may have some of similar names.
int64_t ChapterStartMs(const STInternalTag &field)
{
    constexpr std::wstring_view prefix = L"CHAPTER", time = L"##:##:##";
    const XStr &value = field.Value;
    if (!field.Name.StartsWith(prefix, true) || field.Name.Length() == std::ssize(prefix) ||
        field.Name.Text().find_first_not_of(L"0123456789", prefix.size()) != std::wstring::npos ||
        !MatchesPattern(value.Left(std::ssize(time)), time))
        return -1;
    const int64_t minutes = value.Left(2).ToInt64() * 60 + value.SubStr(4, 5).ToInt64();
    return minutes * 60000 + std::llround(ParseDouble(value.Mid(7)) * 1000);
}

// Returns the length of a time at the start of a text, such as "[01:02.50]" before a line or "<01:02.50>"
// before a word, with the space after it. Returns 0 for another text, such as "[Chorus]".
size_t TimeLength(std::wstring_view text)
{
    constexpr std::wstring_view time = L"##:##";
    if (!text.starts_with(L'[') && !text.starts_with(L'<'))
        return 0;
    const size_t end = text.find_first_not_of(L"0123456789:.", 1);
    if (end == text.npos || text[end] != (text[0] == L'[' ? L']' : L'>') ||
        !MatchesPattern(text.substr(1, time.size()), time))
        return 0;
    return text.substr(end + 1).starts_with(L' ') ? end + 2 : end + 1;
}

XStr WithoutTimes(std::wstring_view lyrics)
{
    std::wstring text;
    bool isTimed = false;   // the line begins with a time
    for (size_t at = 0; at < lyrics.size();) {
        const size_t length = TimeLength(lyrics.substr(at));
        if (at == 0 || lyrics[at - 1] == L'\n' || lyrics[at - 1] == L'\r')
            isTimed = length > 0;
        if (isTimed && length > 0)
            at += length;
        else
            text += lyrics[at++];
    }
    return text;
}

}   // namespace

bool HasChapters(const NTag &tags)
{
    return std::ranges::any_of(tags.Tags, [](const auto &field) { return ChapterStartMs(field) > 0; });
}

bool RemoveChapters(NTag &tags, int64_t startMs)
{
    XStrList removed;
    for (const STInternalTag &field : tags.Tags)
        if (ChapterStartMs(field) >= startMs)
            removed.Add(field.Name);
    for (const XStr &name : removed)
        for (const wchar_t *end : {L"", L"NAME", L"URL"})
            tags.RemoveByName(name + end);
    return !removed.IsEmpty();
}

bool RemoveLyricsTimes(NTag &tags)
{
    bool hadTimes = false;
    for (STInternalTag &field : tags.Tags) {
        if (!field.Name.Contains(L"lyrics", true))
            continue;
        XStr text = WithoutTimes(field.Value);
        hadTimes = hadTimes || text != field.Value;
        field.Value = std::move(text);
    }
    return hadTimes;
}
