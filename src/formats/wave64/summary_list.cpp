#include "formats/wave64/summary_list.h"

#include "core/byte_order.h"

#include <cstring>

namespace
{

void Append(XMem &bytes, const void *data, size_t length)
{
    const auto *from = static_cast<const uint8_t *>(data);
    bytes.insert(bytes.end(), from, from + length);
}

}   // namespace

bool ReadSummaryList(const XMem &contents, const ListNames &names, NTag &tags, const STNStdReport &report)
{
    constexpr size_t entryHeader = 8;
    if (contents.size() < 4)
        return false;
    uint32_t left = ReadLittleEndian(&contents[0]);
    for (size_t at = 4; left > 0 && at + entryHeader <= contents.size(); --left) {
        const std::string id(contents.begin() + at, contents.begin() + at + 4);
        const uint32_t length = ReadLittleEndian(&contents[at + 4]);
        at += entryHeader;
        if (length > contents.size() - at) {
            StdReportInfo(L"Error LIST sub chunk is corrupted", report, "InitFrom");
            break;
        }
        std::u16string text(length / 2, 0);
        std::memcpy(text.data(), contents.data() + at, text.size() * 2);
        text.resize(text.find(u'\0') == text.npos ? text.size() : text.find(u'\0'));
        if (const XStr field = FieldOfListEntry(id, names); !field.IsEmpty())
            tags.Add(field, XStr::FromUTF16(text));
        else
            StdReportInfo(L"Unknown LIST sub chunk '" + XStr::FromAnsi(id) + L"' Dropping it.", report,
                          "InitFrom");
        at += length;
    }
    return !tags.Tags.empty();
}

XMem WriteSummaryList(const NTag &tags, const ListNames &names)
{
    XMem list;
    uint32_t count = 0;
    for (const STInternalTag &element : tags.Tags) {
        const std::string id = ListEntryOfField(element.Name, names);
        if (id.empty() || element.Value.IsEmpty())
            continue;
        const std::u16string text = element.Value.ToUTF16();
        const auto length = static_cast<uint32_t>(2 * (text.size() + 1));
        list.resize(std::max<size_t>(list.size(), sizeof count));
        Append(list, id.data(), 4);
        Append(list, &length, sizeof length);
        Append(list, text.c_str(), length);
        ++count;
    }
    if (count)
        std::memcpy(list.data(), &count, sizeof count);
    return list;
}

ListOptions Wave64ListOptions()
{
    constexpr std::string_view trackIds[] = {"itrk", "TRCK"};
    return {L"Wave64", trackIds};
}
