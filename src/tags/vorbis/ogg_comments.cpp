/*
 * Finds the comment packet of one stream in an Ogg file, reads it and replaces it. ChooseStream
 * picks the serial number from the first pages and rewinds the file, because a second OggReader
 * then starts over to feed Headers. Headers collects the header packets and builds new pages from
 * them. If the last header page keeps its sequence number, only these pages are replaced;
 * otherwise the file is written anew with later pages renumbered. Problems with the input end in a
 * std::runtime_error.
 */
#include "tags/vorbis/ogg_comments.h"

#include "core/files/files.h"
#include "core/files/placement.h"
#include "core/text/text_tools.h"
#include "tags/vorbis/ogg_pages.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <stdexcept>

namespace
{

using Bytes = std::span<const uint8_t>;

// How a codec stores its comments.
struct Format {
    OggCodec Codec;
    std::string_view Identification;   // first bytes of the first packet
    std::string_view Signature;        // first bytes of the comment packet
    size_t HeaderPackets;
    bool HasFramingByte;   // the comments end with a byte of 1
};

constexpr Format Formats[] = {
    {OggCodec::Vorbis, "\1vorbis", "\3vorbis", 3, true},
    {OggCodec::Opus, "OpusHead", "OpusTags", 2, false},
    {OggCodec::Speex, "Speex   ", "", 2, false},
};

[[noreturn]] void Fail(const char *reason)
{
    throw std::runtime_error(reason);
}

const Format *FindFormat(const OggPage &page)
{
    const auto *const found = std::ranges::find_if(Formats, [&page](const Format &format) {
        return AsText(page.Body()).starts_with(format.Identification);
    });
    return found == std::end(Formats) ? nullptr : found;
}

// Returns the serial number of the first stream of the preferred codec, or else of the first one with
// comments.
uint32_t ChooseStream(XFile &file, OggCodec preferred)
{
    // This allows up to 45056 bytes of other data before the first page.
    constexpr int64_t maxLeadingBytes = 11 * 4096;
    const int64_t start = FindOggStart(file);
    const auto rewind = [&file, start] {
        if (!file.Seek(start))
            Fail("Error reading the Ogg file.");
    };
    rewind();
    OggReader reader(file, true);
    OggPage page;
    std::optional<uint32_t> chosen;
    // Becomes true with the first page. Until then, bytes that aren't a page are skipped;
    // afterwards they end the search, as does a page that doesn't begin a stream.
    bool isInside = false;
    // The first pages of all streams come before any other page.
    while (!reader.Next(page).empty() && (page.IsEmpty() ? !isInside : page.Flags() & OggPage::First)) {
        isInside = isInside || !page.IsEmpty();
        const Format *const format = page.IsEmpty() ? nullptr : FindFormat(page);
        if (!isInside && reader.Position() >= start + maxLeadingBytes)
            Fail("Input is not an Ogg bitstream.");
        const bool isPreferred = format && format->Codec == preferred;
        // The first known stream is only a candidate. With Opus preferred and the streams Vorbis,
        // Opus, Opus, the Vorbis stream is noted first, then replaced by the first Opus stream,
        // which ends the search.
        if (format && (!chosen || isPreferred))
            chosen = page.Serial();
        if (isPreferred)
            break;
    }
    rewind();
    if (!isInside)
        Fail("Input truncated or empty.");
    if (!chosen)
        Fail("Ogg bitstream does not contain vorbis data.");
    return *chosen;
}

// The header packets of a stream.
class Headers
{
public:
    enum class Extent { Comments, All };   // the data after the comments is needed only to edit them
    Headers(OggReader &reader, uint32_t serial, Extent extent);

    OggCodec Codec() const { return format_->Codec; }
    const VorbisComments &Comments() const { return comments_; }
    VorbisComments TakeComments() { return std::move(comments_); }
    // Must be called before MakePages, which uses the packets as they are then.
    void SetComments(const VorbisComments &comments);

    // Creates new pages for all header packets except the first. Pages of other streams that were between the
    // old ones are placed before them.
    XMem MakePages(uint32_t &lastSequence) const;

    // The range from Start to End begins after the stream's first page and includes pages of other
    // streams in between.
    int64_t Start = 0;   // offset of the old pages
    int64_t End = 0;
    const uint32_t Serial;
    // Number of the last old header page. Its distance from the new last number is the shift for
    // all later pages of the stream.
    uint32_t LastSequence = 0;

private:
    void ReadFirstPage(OggReader &reader);
    void AddPage(const OggPage &page);
    void ReadComments();

    const Format *format_ = nullptr;
    uint32_t firstSequence_ = 0;
    // The first packet isn't counted, as it is only checked and never stored.
    size_t wanted_ = 1;           // number of packets to read
    std::vector<XMem> packets_;   // all packets after the first
    // Starts as true, so a first page that claims to continue a packet is rejected.
    bool packetEnded_ = true;
    VorbisComments comments_;
    XMem afterComments_;   // the data after the comments, usually zeros as padding
    XMem otherPages_;
    // Data after the headers in their last page. Only a few programs start the audio there.
    XMem segments_, body_;
    // Granule position and end flag of the last header page, which the new last page takes over
    // where they apply.
    int64_t granule_ = 0;
    uint8_t lastFlag_ = 0;
};

Headers::Headers(OggReader &reader, uint32_t serial, Extent extent) : Serial(serial)
{
    ReadFirstPage(reader);
    // For Vorbis this is 3 - 1 = 2 packets: the comments and the one after them.
    if (extent == Extent::All)
        wanted_ = format_->HeaderPackets - 1;
    constexpr int64_t maxHeaderSize = 1 << 28;
    Start = reader.Position();
    OggPage page;
    // Bytes that aren't a page are judged one round later: if the file ends there, the message is
    // about the end of the file, otherwise about corruption. The loop also goes on while the last
    // wanted packet continues on another page.
    for (bool gap = false; packets_.size() < wanted_ || !packetEnded_; gap = page.IsEmpty()) {
        const auto bytes = reader.Next(page);
        if (bytes.empty())
            Fail(reader.Failed() ? "Error reading the Ogg file." : "EOF before end of vorbis headers.");
        if (gap || reader.Position() > maxHeaderSize)
            Fail("Corrupt secondary header.");
        if (!page.IsEmpty() && page.Serial() == Serial)
            AddPage(page);
        else
            otherPages_.insert(otherPages_.end(), bytes.begin(), bytes.end());
    }
    End = reader.Position();
    ReadComments();
}

void Headers::ReadFirstPage(OggReader &reader)
{
    // A segment of less than 255 bytes ends a packet, so exactly one of them means that one packet
    // ends in this page.
    OggPage page;
    do
        if (reader.Next(page).empty())
            Fail("Error reading initial header packet.");
    while (page.IsEmpty() || page.Serial() != Serial);
    // The first packet must be alone in the first page.
    if (std::ranges::count_if(page.Segments(), [](uint8_t size) { return size < 255; }) != 1)
        Fail("Error reading initial header packet.");
    format_ = FindFormat(page);
    if (!format_)
        Fail("Error reading initial header packet.");
    firstSequence_ = page.Sequence();
}

void Headers::AddPage(const OggPage &page)
{
    // The flag must be set exactly when the previous page left a packet open. Any other
    // combination means that a page is lost or out of place.
    if (((page.Flags() & OggPage::Continued) != 0) == packetEnded_)
        Fail("Corrupt secondary header.");
    LastSequence = page.Sequence();
    lastFlag_ = page.Flags() & OggPage::Last;
    granule_ = page.Granule();
    Bytes body = page.Body();
    for (size_t i = 0; i < page.Segments().size(); i++) {
        // All wanted packets are complete, so the rest of the page is kept unparsed for MakePages.
        if (packetEnded_ && packets_.size() == wanted_) {
            const Bytes audio = page.Segments().subspan(i);
            segments_.assign(audio.begin(), audio.end());
            body_.assign(body.begin(), body.end());
            return;
        }
        if (packetEnded_)
            packets_.emplace_back();
        const uint8_t size = page.Segments()[i];
        packets_.back().insert(packets_.back().end(), body.begin(), body.begin() + size);
        // A packet of 600 bytes has the segments 255, 255 and 90. One of 510 bytes needs a final
        // 0, as 255 always means that more follows.
        packetEnded_ = size < 255;
        body = body.subspan(size);
    }
}

void Headers::ReadComments()
{
    Bytes packet = packets_[0];
    const size_t framing = format_->HasFramingByte ? 1 : 0;
    if (!AsText(packet).starts_with(format_->Signature))
        Fail("Corrupt secondary header.");
    packet = packet.subspan(format_->Signature.size());
    // Read has removed the comments from packet, so what is left begins with the framing byte, if
    // the format has one.
    if (!comments_.Read(packet) || packet.size() < framing)
        Fail("Corrupt secondary header.");
    afterComments_.assign(packet.begin() + static_cast<std::ptrdiff_t>(framing), packet.end());
}

void Headers::SetComments(const VorbisComments &comments)
{
    constexpr size_t maxFree = 4096;
    // Must be taken before the packet is overwritten below.
    const size_t oldSize = packets_[0].size();
    XMem &packet = packets_[0];
    packet.assign(format_->Signature.begin(), format_->Signature.end());
    comments.AppendTo(packet);
    if (format_->HasFramingByte)
        packet.push_back(1);
    // Data other than zeros is kept unchanged. Mere padding is adjusted to retain the old packet
    // size if possible, which usually avoids a new file: if 1000 bytes shrink to 900, 100 zeros
    // are added. If the packet has grown, or more than 4096 bytes would be free, it gets as much
    // padding as before, but at most 4096 bytes.
    if (std::ranges::any_of(afterComments_, [](uint8_t byte) { return byte != 0; }))
        packet.insert(packet.end(), afterComments_.begin(), afterComments_.end());
    else if (!afterComments_.empty() && packet.size() <= oldSize && oldSize - packet.size() <= maxFree)
        packet.resize(oldSize);
    else
        packet.resize(packet.size() + std::min(afterComments_.size(), maxFree));
}

bool EndsPacket(Bytes segments)
{
    return std::ranges::any_of(segments, [](uint8_t size) { return size < 255; });
}

XMem Headers::MakePages(uint32_t &lastSequence) const
{
    XMem segments, body;
    for (const XMem &packet : packets_) {
        // The remainder is added even if it is 0, since otherwise a packet with a multiple of 255
        // bytes would run into the next one.
        segments.insert(segments.end(), packet.size() / 255, 255);
        segments.push_back(static_cast<uint8_t>(packet.size() % 255));
        body.insert(body.end(), packet.begin(), packet.end());
    }
    XMem pages = otherPages_;
    // The first page stays in the file, so the new ones count on from its number.
    lastSequence = firstSequence_;
    Bytes remainingBody = body;
    // A page has at most 255 segments: 256 of them make one full page and one with a single
    // segment.
    for (size_t at = 0; at < segments.size(); at += 255) {
        const Bytes own = Bytes(segments).subspan(at, std::min<size_t>(255, segments.size() - at));
        const size_t size = std::accumulate(own.begin(), own.end(), size_t(0));
        // The end flag must wait if a page with the data after the headers still follows.
        const bool last = at + own.size() == segments.size() && segments_.empty();
        const uint8_t flags =
            (at > 0 && segments[at - 1] == 255 ? OggPage::Continued : 0) | (last ? lastFlag_ : 0);
        // Header pages have the granule position 0, except for those in which no packet ends.
        OggPage::Append(pages, flags, EndsPacket(own) ? 0 : OggPage::NoPacketEnds, Serial, ++lastSequence,
                        own, remainingBody.first(size));
        remainingBody = remainingBody.subspan(size);
    }
    // This data starts with a new packet, so its page is never marked as continued, and it keeps
    // the old granule position.
    if (!segments_.empty())
        OggPage::Append(pages, lastFlag_, EndsPacket(segments_) ? granule_ : OggPage::NoPacketEnds, Serial,
                        ++lastSequence, segments_, body_);
    return pages;
}

// Copies everything after the headers. The remaining pages of the first stream get sequence numbers that
// continue those of the new headers.
bool CopyRemainingPages(OggReader &reader, uint32_t serial, uint32_t shift, XFile &output)
{
    OggPage page;
    bool inStream = true;
    for (auto bytes = reader.Next(page); !bytes.empty(); bytes = reader.Next(page)) {
        if (inStream && !page.IsEmpty() && page.Serial() == serial) {
            // The end of the stream stops the renumbering, and so does a new first page. A later
            // stream that reuses the serial number keeps its own numbers.
            inStream = !(page.Flags() & (OggPage::First | OggPage::Last));
            if (shift != 0 && !(page.Flags() & OggPage::First))
                page.SetSequence(page.Sequence() + shift);
        }
        // The page is a view of these bytes, so the new number and checksum are written, too.
        // Bytes between pages are copied unchanged.
        if (!output.Write(bytes.data(), bytes.size()))
            return false;
    }
    // Next also returns nothing after a read error, which must not pass for the end of the file.
    return !reader.Failed();
}

}   // namespace

VorbisComments ReadOggComments(XFile &file, OggCodec preferred, OggCodec &codec)
{
    const uint32_t serial = ChooseStream(file, preferred);
    OggReader reader(file, true);
    Headers headers(reader, serial, Headers::Extent::Comments);
    codec = headers.Codec();
    return headers.TakeComments();
}

void UpdateOggComments(XFile &file, OggCodec preferred,
                       const std::function<void(VorbisComments &, OggCodec)> &change,
                       const FurtherOggEdit &editFurther)
{
    // The further edit runs only if the first one succeeded, and its own failure prevents the
    // commit of both.
    const auto commit = [&editFurther](PendingEdit &edit, bool succeeded) {
        edit.Commit(succeeded && (!editFurther || editFurther(edit)));
    };
    PendingEdit edit(file);
    const uint32_t serial = ChooseStream(file, preferred);
    OggReader reader(file);
    Headers headers(reader, serial, Headers::Extent::All);
    VorbisComments comments = headers.Comments();
    change(comments, headers.Codec());
    // Even with unchanged comments, the further edit must still be made.
    if (comments == headers.Comments())
        return commit(edit, true);

    headers.SetComments(comments);
    uint32_t lastSequence;
    const XMem pages = headers.MakePages(lastSequence);
    // With fewer pages the unsigned result wraps around, but adding it still works: 2 - 3 gives
    // 4294967295, which lowers each number by 1.
    const uint32_t shift = lastSequence - headers.LastSequence;
    if (shift == 0)
        return commit(edit, edit.Replace(headers.Start, headers.End - headers.Start, pages));
    // Everything before the old header pages, including the stream's first page, is copied as it
    // is. The reader already stands behind the headers and supplies the rest.
    XMem start(headers.Start);
    const bool replaced = ReplaceFile(file.Path(), [&](XFile &output) {
        if (!file.ReadAt(0, start.data(), start.size()) || !output.Write(start.data(), start.size()) ||
            !output.Write(pages.data(), pages.size()) ||
            !CopyRemainingPages(reader, headers.Serial, shift, output))
            return false;
        output.IsTemporary = true;
        // In this case the further edit applies to the new file, not to the old one.
        PendingEdit further(output);
        commit(further, true);
        return true;
    });
    if (!replaced)
        throw std::runtime_error(
            "Error writing stream to output. Output stream may be corrupted or truncated. "
            "The file was not changed: " +
            GetLastErrorText().ToUTF8());
}
