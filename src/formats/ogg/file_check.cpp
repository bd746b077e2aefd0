/*
 * Follows the pages of an Ogg file to find gaps, missing ends and foreign data. Add keeps the
 * expected sequence number of each stream and the place where unknown bytes begin, Finish judges
 * the end once all parts were added, and ListDamage turns the results into warnings.
 */
#include "formats/ogg/file_check.h"

#include "engine/bases/decoder.h"
#include "engine/bases/trailing_audio.h"

#include <algorithm>

bool OggFileCheck::Add(OggPage &page, std::span<uint8_t> bytes)
{
    const int64_t start = position_;
    position_ += std::ssize(bytes);
    const bool isRepaired = page.IsEmpty() && !(page = OggPage::Repair(bytes)).IsEmpty();
    hasRepairs_ |= isRepaired;
    if (page.IsEmpty()) {
        const auto other = std::ranges::find_if(bytes, [](uint8_t byte) { return byte != 0; });
        // Only the first such byte since the last page counts, and zeros are ignored as padding.
        if (other != bytes.end())
            trailingData_ = std::min(trailingData_, start + (other - bytes.begin()));
        return false;
    }
    // Another page follows, so the unknown bytes before it were not at the end.
    trailingData_ = INT64_MAX;
    const auto [entry, isNew] = streams_.try_emplace(page.Serial(), Stream{page.Sequence()});
    Stream &stream = entry->second;
    // A serial number may be used again by a later stream, which starts with fresh state. The
    // earlier one should have ended by then.
    if (page.Flags() & OggPage::First) {
        isEndMissing_ |= !isNew && !stream.HasEnded;
        stream = {page.Sequence()};
    }
    if (page.Sequence() != stream.NextSequence) {
        hasGap_ = true;
        isStartMissing_ |= !stream.HasAudio;
    }
    stream.NextSequence = page.Sequence() + 1;
    stream.HasAudio |= page.Granule() > 0;   // headers have 0
    stream.HasEnded |= (page.Flags() & OggPage::Last) != 0;
    return isRepaired;
}

// Zeros and tags of other formats may follow the last page.
void OggFileCheck::Finish(XMediaFile &file)
{
    isEndMissing_ |= std::ranges::any_of(streams_, [](const auto &entry) { return !entry.second.HasEnded; });
    // With 10000 bytes and a tag of 128 at the end, unknown data from 9872 on is just the tag, but
    // from 9871 on it is damage.
    isEndDamaged_ = trailingData_ < position_ - SizeOfTagsAtEnd(file);
}

XStrList OggFileCheck::ListDamage(bool withGaps) const
{
    XStrList damage;
    if (isStartMissing_)
        damage.Add(StartIsMissing);
    if (withGaps && hasGap_ && !isStartMissing_)
        damage.Add(L"Warning: the file is damaged, some of its audio may be missing.");
    if (isEndDamaged_)
        damage.Add(isEndMissing_ ? EndIsMissing
                                 : L"Warning: unknown data follows the audio, and is left out.");
    else if (isEndMissing_)
        damage.Add(L"Warning: the file does not mark the end of its audio, which may be missing.");
    if (hasRepairs_)
        damage.Add(L"Warning: the file had wrong bits, which were corrected.");
    return damage;
}
