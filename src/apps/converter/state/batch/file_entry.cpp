/*
 * Creates the entries of the batch list and provides their column values. makeFileEntries fills in
 * path, type, size and dates; columns stays empty until the tags are read, and until then tag
 * columns have neither text nor number. text is for display and number for sorting.
 */
#include "apps/converter/state/batch/file_entry.h"

#include "apps/converter/state/batch/selection.h"
#include "core/files/paths.h"
#include "core/threads/abort.h"
#include "ui/models/text.h"
#include "ui/models/units.h"

#include <QDateTime>
#include <QLocale>

#include <fcntl.h>
#include <sys/stat.h>

QString clFileListEntry::text(const XStr &column) const
{
    if (column == L"Name")
        return toQ(GetFileName(path));
    if (column == L"Folder")
        return toQ(parentOf(path));
    if (column == L"Size")
        return QXStringTools::formatFileSize(size);
    if (column == L"Type")
        return toQ(formatName);
    // A date of 0 is unknown and is not shown as 1970; it falls through to the tag columns.
    if (const int64_t time = column.StartsWith(L"Date ") ? number(column).value_or(0) : 0)
        return QLocale().toString(QDateTime::fromSecsSinceEpoch(time), QLocale::ShortFormat);
    constexpr int64_t maxLength = 1000;   // a text from a file can have millions of letters
    return columns ? toQ(columns->getValue(column).Left(maxLength)) : QString();
}

std::optional<int64_t> clFileListEntry::number(const XStr &column) const
{
    if (column == L"Size")
        return static_cast<int64_t>(size);
    if (column == L"Date Modified")
        return modified;
    if (column == L"Date Created")
        return created;
    if (column == L"Date Accessed")
        return accessed;
    return columns ? columns->getSortKey(column) : std::nullopt;
}

FileEntries makeFileEntries(XStrList paths, const QXMediaFormatFilter &formats)
{
    FileEntries entries;
    for (XStr &path : paths) {
        // Checked for each file, since a long list or a slow disk can take a while.
        KL::checkAbort();
        // Zeroed, so that a file with denied access is listed with size and dates of 0.
        struct statx status = {};
        // A file whose status may not be read is listed, so that converting it reports the reason.
        if (statx(AT_FDCWD, PathToOS(path).c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &status) != 0 &&
            errno != EACCES)
            continue;
        const auto entry = entries.emplace_back(std::make_shared<clFileListEntry>());
        // Must come before the next line, which moves the path away.
        entry->formatName = formats.fileTypeOf(path).value_or(XStr());
        entry->path = std::move(path);
        entry->size = status.stx_size;
        entry->modified = status.stx_mtime.tv_sec;
        // Not every file system records a creation time; the mask tells whether it was filled in.
        entry->created = status.stx_mask & STATX_BTIME ? status.stx_btime.tv_sec : 0;
        entry->accessed = status.stx_atime.tv_sec;
    }
    return entries;
}
