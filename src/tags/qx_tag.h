#pragma once

#include "tags/tag.h"

#include <optional>
#include <set>
#include <span>

// The tags of a file for the windows: adds to NTag how the tag editor shows fields.
class QXTag : public NTag
{
public:
    static constexpr std::wstring_view strDifferent = L"<different>";   // if the files have different ones

    QXTag() = default;
    explicit QXTag(NTag tag) : NTag(std::move(tag)) {}

    std::optional<XStrList> getTagStrings(std::wstring_view name) const;   // nothing if the field is missing
    bool isTagBinary(size_t index) const { return Tags[index].Name.StartsWith(L"_"); }
    std::set<XStr> elemNameSet() const;   // in lower case
    QXTag tagCombinedWith(const NTag &other) const;
    QXTag subsetTextOnly() const;
    QXTag subsetAlbumArtOnly() const;
    // Returns the fields of all files. Those that differ get the text `different`.
    static QXTag combineTags(std::span<const QXTag> tags, std::wstring_view different = strDifferent);

    static bool elemIsAlbumArt(std::wstring_view name) { return IsAlbumArtName(name); }
    // How it is shown; IsSingleValueTagField says how it is stored.
    static bool isFieldMultiVal(std::wstring_view name);
    static XStr multiValToDisplay(XStr value);   // separates the values with "; "
    static XStr multiValFromDisplay(XStr text);
    static XStr unknownValFor(std::wstring_view name);   // "unknown artist"; empty for most fields
};

using QXMutableTag = QXTag;   // QXTag itself is edited only if it is not const

XStr TagElementDisplayName(std::wstring_view name);   // the name in the list of elements to write
