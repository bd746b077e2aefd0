/*
 * Tests a path against sets of excluded values, one set for each field. A field without exclusions
 * is not stored, so the helpers can tell from the keys alone what has to be looked up. A file
 * passes if the type, date and tag tests all let it through, and they run from the cheapest, which
 * needs only the path, to the one that reads tags.
 */
#include "apps/converter/state/batch/file_filter.h"

#include "core/clock.h"
#include "core/files/files.h"
#include "engine/queries/media_file_info.h"

#include <algorithm>

const XStrList &ZKTFileFilter::metaFieldNames()
{
    static const XStrList names{L"Artist", L"Album", L"Composer", L"Rating", L"Album Artist", L"Genre"};
    return names;
}

const XStrList &ZKTFileFilter::filterNames()
{
    static const XStrList names = [] {
        XStrList all{FileTypes, Date};
        all.Append(metaFieldNames());
        return all;
    }();
    return names;
}

const std::set<XStr> &ZKTFileFilter::filterForMeta(const XStr &field) const
{
    static const std::set<XStr> none;
    const auto found = filters_.find(field);
    return found == filters_.end() ? none : found->second;
}

// An empty set removes the field, so no stored set is ever empty. active() and needsTags() rely on
// this, and a filter whose exclusions were all taken back equals a new one.
void ZKTFileFilter::setFilterMeta(const XStr &field, std::set<XStr> excluded)
{
    if (excluded.empty())
        filters_.erase(field);
    else
        filters_[field] = std::move(excluded);
}

// Text that does not start with a number gives 0, which means no limit.
int32_t ZKTFileFilter::days() const
{
    const std::set<XStr> &choice = filterForMeta(Date);
    return choice.empty() ? 0 : static_cast<int32_t>(std::wcstol(choice.begin()->c_str(), nullptr, 10));
}

bool ZKTFileFilter::needsTags() const
{
    return std::ranges::any_of(
        filters_, [](const auto &entry) { return entry.first != FileTypes && entry.first != Date; });
}

bool ZKTFileFilter::active() const
{
    return filters_.contains(FileTypes) || days() != 0 || needsTags();
}

bool ZKTFileFilter::passes(const XStr &path) const
{
    return filters_.empty() || (passesType(path) && passesDate(path) && passesTags(path));
}

bool ZKTFileFilter::passesType(const XStr &path) const
{
    const std::set<XStr> &excluded = filterForMeta(FileTypes);
    const XStr extension = GetFileExtension(path).Upper();
    // As soon as one type is excluded, a file whose extension is only a dot fails, too.
    return excluded.empty() || (extension != L"." && !excluded.contains(extension));
}

bool ZKTFileFilter::passesDate(const XStr &path) const
{
    constexpr uint64_t ticksPerDay = 86400ull * 10'000'000;
    // For 7 days, this is 6,048,000,000,000 ticks of 100 ns. Comparing now with it first keeps the
    // unsigned subtraction from wrapping.
    const uint64_t window = static_cast<uint64_t>(days()) * ticksPerDay;
    const uint64_t now = GetTimeTicks();
    return window == 0 || (now > window && GetFileModificationTime(path) >= now - window);
}

bool ZKTFileFilter::passesTags(const XStr &path) const
{
    if (!needsTags())
        return true;
    const QXMediaFileInfo info = QXMediaFileInfo::infoForFile(path);
    // One excluded value is enough to leave a file out, even if its other values are allowed.
    return std::ranges::none_of(metaFieldNames(), [&](const XStr &field) {
        const std::set<XStr> &excluded = filterForMeta(field);
        return !excluded.empty() && std::ranges::any_of(info.metaFilterValues(field), [&](const XStr &value) {
            return excluded.contains(value);
        });
    });
}
