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

}   // namespace

bool HasChapters(const NTag &tags)
{
    return std::ranges::any_of(tags.Tags, [](const auto &field) { return ChapterStartMs(field) > 0; });
}
