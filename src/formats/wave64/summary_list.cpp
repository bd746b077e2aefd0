/*
 * Converts between the bytes of a summary list and tags. VisitEntries alone knows how to walk
 * through the entries, and the check, the reader and the editor each pass it a function for what
 * to do with one. The editor never changes a list in place but builds a new one, first from the
 * tags and then from the old entries worth keeping.
 */
#include "formats/wave64/summary_list.h"

#include "core/byte_order.h"
#include "tags/tag_text.h"

#include <cstring>

namespace
{

constexpr size_t CountLength = 4, IdLength = 4, EntryHeader = 8;

// Calls visit with the id and the bytes of each entry. Returns false when the list is damaged.
template <class Visit>
bool VisitEntries(const XMem &contents, Visit visit)
{
    // Contents too short for the count are treated as a list without entries, not as damage.
    uint32_t remaining = contents.size() < CountLength ? 0 : ReadLittleEndian(contents.data());
    for (size_t at = CountLength; remaining > 0 && at + EntryHeader <= contents.size(); --remaining) {
        const std::string id(&contents[at], &contents[at + IdLength]);
        const uint32_t length = ReadLittleEndian(&contents[at + IdLength]);
        at += EntryHeader;
        // The loop condition ensures that at is not beyond the end here, so the subtraction can't
        // wrap around. In contents of 20 bytes with at = 12, a length of 8 is accepted and 9 is
        // damage.
        if (length > contents.size() - at)
            return false;
        visit(id, std::span(contents).subspan(at, length));
        at += length;
    }
    return true;
}

}   // namespace

bool IsWholeSummaryList(const XMem &contents)
{
    return VisitEntries(contents, [](const std::string &, std::span<const uint8_t>) {});
}

bool ReadSummaryList(const XMem &contents, const ListNames &names, NTag &tags, const STNStdReport &report)
{
    const bool isWhole = VisitEntries(contents, [&](const std::string &id, std::span<const uint8_t> bytes) {
        // An odd last byte is dropped. The conversion from c_str() ends at the first null, so the
        // stored terminator doesn't get into the field, and a text without one is fine too.
        std::u16string text(bytes.size() / 2, 0);
        std::memcpy(text.data(), bytes.data(), text.size() * 2);
        if (const XStr field = FieldOfListEntry(id, names); !field.IsEmpty())
            tags.Add(field, SplitFieldValues(field, XStr::FromUTF16(text.c_str())));
        else
            StdReportDamage(L"Unknown LIST sub chunk '" + XStr::FromAnsi(id) + L"' Dropping it.", report,
                            "InitFrom");
    });
    if (!isWhole)
        StdReportDamage(L"Error LIST sub chunk is corrupted", report, "InitFrom");
    return !tags.Tags.empty();
}

XMem EditSummaryList(const std::vector<XMem> &oldLists, const NTag &tags, const XStrList &removed,
                     const ListNames &names)
{
    // Leaves room for the count, which is known only at the end.
    XMem list(CountLength);
    uint32_t count = 0;
    const auto append = [&](const std::string &id, std::span<const uint8_t> bytes) {
        list.insert(list.end(), id.begin(), id.end());
        AppendLittleEndian(list, bytes.size());
        list.insert(list.end(), bytes.begin(), bytes.end());
        ++count;
    };
    for (const STInternalTag &element : tags.Tags) {
        const std::string id = ListEntryOfField(element.Name, names);
        const std::u16string text = JoinFieldValues(element).ToUTF16();
        // The length includes the terminator: "Song" takes 2 * (4 + 1) = 10 bytes. A field with an
        // empty text is not written, and as the tags contain it, its old entry is dropped below as
        // well.
        if (!id.empty() && !text.empty())
            append(id, {reinterpret_cast<const uint8_t *>(text.c_str()), 2 * (text.size() + 1)});
    }
    for (const XMem &old : oldLists)
        VisitEntries(old, [&](const std::string &id, std::span<const uint8_t> bytes) {
            // Entries with unknown ids are kept, although ReadSummaryList ignores them, so that an
            // edit doesn't lose them.
            const XStr field = FieldOfListEntry(id, names);
            if (field.IsEmpty() || !(tags.Contains(field) || removed.Find(field, true)))
                append(id, bytes);
        });
    std::memcpy(list.data(), &count, sizeof count);
    return count ? list : XMem();
}

ListOptions Wave64ListOptions()
{
    // In the same order as the choices of the decoder's option "LIST Track Tag".
    constexpr std::string_view trackIds[] = {"itrk", "TRCK"};
    return {L"Wave64", trackIds, InitialListPosition};
}
