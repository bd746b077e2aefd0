#pragma once

#include "core/text/string_list.h"

#include <map>
#include <set>

// The name of a filter field, and a set of its values.
using FieldValues = std::map<XStr, std::set<XStr>>;

// Decides which audio files the batch converter leaves out: those that have an excluded value in any field.
class ZKTFileFilter
{
public:
    static constexpr const wchar_t *FileTypes = L"File Types";   // upper-case extensions with the dot
    static constexpr const wchar_t *Date = L"Date";              // one text that starts with a number of days
    static const XStrList &metaFieldNames();                     // the tag fields
    static const XStrList &filterNames();                        // all fields

    const FieldValues &entries() const { return filters_; }
    const std::set<XStr> &filterForMeta(const XStr &field) const;
    void setFilterMeta(const XStr &field, std::set<XStr> excluded);

    bool active() const;   // whether it can exclude any file
    // Reads the modification time and the tags of the file only if the filter needs them.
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
