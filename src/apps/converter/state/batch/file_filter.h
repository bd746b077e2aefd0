#pragma once

#include "core/text/string_list.h"

#include <map>
#include <set>

// Texts by the name of a filter field.
using FieldValues = std::map<XStr, std::set<XStr>>;

// Which audio files the batch converter leaves out: for each field, the values that are excluded.
class ZKTFileFilter
{
public:
    static constexpr const wchar_t *FileTypes = L"File Types";   // extensions in capitals, with their dot
    static constexpr const wchar_t *Date = L"Date";              // one text that begins with a number of days
    static const XStrList &metaFieldNames();                     // the tag fields
    static const XStrList &filterNames();                        // all fields

    const FieldValues &entries() const { return filters_; }
    const std::set<XStr> &filterForMeta(const XStr &field) const;
    void setFilterMeta(const XStr &field, std::set<XStr> excluded);

    bool active() const;   // it can exclude a file
    // Looks at the file, and reads its tags, only where the filter has to.
    bool passes(const XStr &path) const;

    bool operator==(const ZKTFileFilter &) const = default;

private:
    int32_t days() const;
    bool needsTags() const;
    bool passesType(const XStr &path) const;
    bool passesDate(const XStr &path) const;
    bool passesTags(const XStr &path) const;

    FieldValues filters_;
};
