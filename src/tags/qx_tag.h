#pragma once

#include "tags/tag.h"

#include <optional>
#include <set>
#include <span>

// A file's tags as the windows use them: the container, with the rules by which the tag editor shows it.
class QXTag : public NTag
{
public:
    static constexpr std::wstring_view strDifferent = L"<different>";   // for values that files do not share

    QXTag() = default;
    explicit QXTag(NTag tag) : NTag(std::move(tag)) {}

    std::optional<XStrList> getTagStrings(std::wstring_view name) const;   // nothing for a missing field
    bool isTagBinary(size_t index) const { return Tags[index].Name.StartsWith(L"_"); }
    std::set<XStr> elemNameSet() const;   // in lower case
    QXTag tagCombinedWith(const NTag &other) const;
    QXTag subsetTextOnly() const;
    QXTag subsetAlbumArtOnly() const;
    // What several files have in common.
    static QXTag combineTags(std::span<const QXTag> tags, std::wstring_view different = strDifferent);

    static bool elemIsAlbumArt(std::wstring_view name) { return IsAlbumArtName(name); }
    static bool isFieldMultiVal(std::wstring_view name);
    static XStr multiValToDisplay(XStr value);   // the values parted by "; "
    static XStr multiValFromDisplay(XStr text);
    static XStr unknownValFor(std::wstring_view name);   // "unknown artist"; empty for most fields
};

using QXMutableTag = QXTag;   // a constant one cannot be edited

XStr TagElementDisplayName(std::wstring_view name);   // in the list of elements to write
