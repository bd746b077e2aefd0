/*
 * Gives decoders a view of an Ogg file that starts at its first page and has some defects
 * corrected. Examine reads the whole file once, passes each part to Check, and keeps corrected
 * bytes as patches, while the file itself stays unchanged. Read lays these patches over what it
 * reads. The two functions before the class look for pages without such an object.
 */
#include "formats/ogg/input.h"

#include "core/text/text_tools.h"

#include <algorithm>
#include <map>
#include <set>

bool HasOggPage(XMediaFile &file, int64_t offset, int64_t end)
{
    // Twice the largest page size leaves room for a whole page even if the range starts inside
    // another one. A negative range becomes empty.
    XMem bytes(static_cast<size_t>(std::clamp<int64_t>(end - offset, 0, 2 * OggPage::MaxSize)));
    if (bytes.empty() || !file.ReadAt(offset, bytes.data(), bytes.size()))
        return false;
    for (size_t at = 0; at < bytes.size(); ++at)
        if (const OggPage page = OggPage::Find(std::span(bytes).subspan(at));
            !page.IsEmpty() && !page.Body().empty())
            return true;
    return false;
}

// Interleaved streams all begin before the first other page. Skeleton streams only hold an index.
bool HasInterleavedStreams(XMediaFile &file)
{
    constexpr int64_t maxSize = 1 << 13;   // first pages are small
    if (file.IsRemote())
        return false;
    const int64_t start = FindOggStart(file);
    XMem bytes(static_cast<size_t>(std::clamp<int64_t>(file.GetSize() - start, 0, maxSize)));
    if (!file.ReadAt(start, bytes.data(), bytes.size()))
        return false;
    int streams = 0;
    std::span<uint8_t> rest = bytes;
    for (OggPage page = OggPage::Find(rest); !page.IsEmpty() && (page.Flags() & OggPage::First);
         page = OggPage::Find(rest)) {
        // "fishead" begins the first page of a Skeleton stream, which is not counted.
        streams += !AsText(page.Body()).starts_with("fishead");
        rest = rest.subspan(page.Bytes().size());
    }
    return streams > 1;
}

OggInput::OggInput(XMediaFile &file) : file_(&file)
{
    if (!file.CanSeek())
        return;
    start_ = FindOggStart(file);
    Seek(0, SEEK_SET);
}

void OggInput::Examine()
{
    // The scan moves the file position, which is restored at the end.
    const int64_t position = Tell();
    if (Seek(0, SEEK_SET) != 0)
        return;
    std::set<uint32_t> taken;
    std::map<uint32_t, uint32_t> replacements;   // of serial numbers
    OggReader reader(*file_);
    OggPage page;
    for (auto bytes = reader.Next(page); !bytes.empty(); bytes = reader.Next(page)) {
        const bool isRepaired = Check.Add(page, bytes);
        if (page.IsEmpty())
            continue;
        if (page.Flags() & OggPage::First) {
            uint32_t &serial = replacements.try_emplace(page.Serial(), page.Serial()).first->second;
            // If a later stream reuses serial number 5, its pages get 6, or the next number that
            // is free. The reference updates the map, so the pages that follow are changed as
            // well.
            while (!taken.insert(serial).second)
                ++serial;
        }
        const auto replacement = replacements.find(page.Serial());
        const bool isRenumbered = replacement != replacements.end() && replacement->second != page.Serial();
        if (isRenumbered)
            page.SetSerial(replacement->second);
        // A new serial number only affects the page header, which also has the checksum, but a
        // corrected bit may be anywhere in the page.
        if (isRepaired || isRenumbered)
            patches_.push_back(
                {reader.Position() - std::ssize(bytes),
                 XMem(bytes.begin(), isRepaired ? bytes.end() : bytes.begin() + OggPage::HeaderSize)});
    }
    Check.Finish(*file_);
    Seek(position, SEEK_SET);
}

size_t OggInput::Read(void *buffer, size_t length)
{
    const int64_t start = patches_.empty() ? 0 : file_->Tell();
    const size_t count = file_->Read(buffer, length, XMediaFile::Where::Current, &HasFailed);
    const int64_t end = start + static_cast<int64_t>(count);
    const auto endOf = [](const Patch &patch) { return patch.Offset + std::ssize(patch.Bytes); };
    // The patches are in file order, so this finds the first one that ends behind the start. For a
    // patch of 27 bytes at 1000 and a read from 1010, copying begins with its byte 10.
    for (auto patch = std::ranges::upper_bound(patches_, start, {}, endOf);
         patch != patches_.end() && patch->Offset < end; ++patch)
        for (int64_t at = std::max(start, patch->Offset); at < std::min(end, endOf(*patch)); ++at)
            static_cast<uint8_t *>(buffer)[at - start] = patch->Bytes[at - patch->Offset];
    return count;
}

int OggInput::Seek(int64_t offset, int origin)
{
    using Where = XMediaFile::Where;
    const Where where = origin == SEEK_SET ? Where::Start : origin == SEEK_CUR ? Where::Current : Where::End;
    // Only offsets from the start are shifted, so that 0 is the first page and not a tag before
    // it.
    return CanSeek() && file_->Seek(offset + (where == Where::Start ? start_ : 0), where) ? 0 : -1;
}
