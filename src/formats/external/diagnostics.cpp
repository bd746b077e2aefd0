/*
 * Turns ffmpeg's messages, fed in one line at a time and in order, into a description of the input
 * and a record of trouble while decoding. The section reached so far decides how a line is read:
 * it moves forward from the start through the input, its metadata and its streams to decoding, and
 * nothing moves it back. Transfer errors and estimated durations are looked for in every section.
 * The queries at the end work on the collected streams, so their answers can change while lines
 * still arrive.
 */
#include "formats/external/diagnostics.h"

#include "core/text/text_tools.h"

#include <algorithm>
#include <cmath>

namespace
{

constexpr std::wstring_view StreamPrefix = L"Stream #0:";

// Splits the text at the first colon.
std::pair<XStr, XStr> SplitField(const XStr &text)
{
    // Further colons stay in the second part, so "Duration: 00:03:25.04" gives "Duration" and
    // "00:03:25.04".
    const size_t colon = text.Text().find(L':');
    if (colon == std::wstring::npos)
        return {Trimmed(text), {}};
    return {Trimmed(text.Text().substr(0, colon)), Trimmed(text.Text().substr(colon + 1))};
}

int64_t StreamNumber(const XStr &line)
{
    // wcstol stops at the first character that is no digit, so "Stream #0:1(eng): Audio" gives 1.
    // The line must start with the prefix, which the callers check first.
    return wcstol(line.c_str() + StreamPrefix.size(), nullptr, 10);
}

// "00:03:25.04"
int64_t ParseClockTime(const XStr &text)
{
    constexpr double maxSeconds = 1e9;
    double seconds = 0;
    // Each field moves the earlier ones up by a factor of 60: 0, then 3, then 3 * 60 + 25.04 =
    // 205.04 seconds, which gives 205040 ms.
    for (const XStr &field : XStrList(text, L":"))
        seconds = seconds * 60 + ParseDouble(field);
    // A time of zero, below zero or beyond the limit counts as unknown and gives 0. The limit also
    // keeps the rounded number within range.
    return seconds > 0 && seconds < maxSeconds ? std::llround(seconds * 1000) : 0;
}

// Whether ffmpeg prints this line in every conversion.
bool IsRoutine(const XStr &line)
{
    // The single space covers all indented lines, such as the details below "Output #".
    constexpr const wchar_t *starts[] = {L" ", L"Press [q]", L"Output #", L"size=", L"video:"};
    constexpr const wchar_t *parts[] = {
        L"] Opening '", L"] Skip ('", L"] video:",
        L"] Non-monotonous DTS in output stream"};   // a pipe has no time stamps
    return std::ranges::any_of(starts, [&](const wchar_t *start) { return line.StartsWith(start); }) ||
           std::ranges::any_of(parts, [&](const wchar_t *part) { return line.Contains(part); });
}

// Whether the line reports a frame that can't be decoded or has a wrong checksum.
bool IsDamage(const XStr &line)
{
    constexpr const wchar_t *parts[] = {L"Error while decoding stream", L"CRC error", L"checksum failed",
                                        L"check failed"};
    return std::ranges::any_of(parts, [&](const wchar_t *part) { return line.Contains(part); });
}

bool IsTransferError(const XStr &line)
{
    // A line with a component's name in brackets is judged by its message alone.
    if (line.StartsWith(L"["))
        return line.Contains(L"] Stream ends prematurely at ") || line.Contains(L"] Failed to open segment ");
    return line.StartsWith(L"http://") ||
           line.StartsWith(L"https://");   // an address and the reason why it can't be read
}

}   // namespace

// Only known lines end the description of the input, since the file's name may contain line feeds.
void ffmpegInputParser::parse(const XStr &line)
{
    // The first failure is kept, and later ones don't replace it.
    if (transferFailure.IsEmpty() && IsTransferError(line))
        transferFailure = line;
    isDurationEstimated |= line.StartsWith(L"[") && line.Contains(L"] Estimating duration from bitrate");
    if (section_ == Section::Decoding)
        parseDecodingLine(line);
    else if (line.StartsWith(L"[") && line.EndsWith(L"File ended prematurely"))
        addComplaint(line);   // ffmpeg reads short files completely before it describes them
    else if (section_ == Section::Start)
        section_ = line.StartsWith(L"Input #0,") ? Section::Input : Section::Start;
    else if (line == L"Stream mapping:" || line.StartsWith(L"Output #"))
        section_ = Section::Decoding;
    else if (line.StartsWith(L"  "))
        parseInputLine(line.Text().substr(2));
}

void ffmpegInputParser::parseInputLine(const XStr &line)
{
    // Entries are indented two spaces deeper than the headings. An entry that is itself called
    // "Duration" therefore still goes to the metadata and does not end it.
    if (section_ == Section::Metadata && line.StartsWith(L"  ")) {
        parseMetadata(line.Text().substr(2));
    } else if (section_ == Section::Streams) {
        parseStream(Trimmed(line));
    } else if (line == L"Metadata:") {
        section_ = Section::Metadata;
    } else if (line.StartsWith(L"Duration: ")) {
        // From here on all lines of the description go to parseStream, so metadata of single
        // streams does not mix with that of the container.
        section_ = Section::Streams;
        parseDuration(line);
    }
}

// "title           : text". Further lines of the same text have an empty key.
void ffmpegInputParser::parseMetadata(const XStr &line)
{
    const std::wstring &text = line.Text();
    // The first ": " ends the key, as in "a:b : text" with the key "a:b". If the text is empty and
    // no space follows, the last colon is taken instead.
    const size_t colon = std::min(text.find(L": "), text.rfind(L':'));   // a key may contain colons
    if (colon == text.npos)
        return;
    XStr key = text.substr(0, colon);
    key.TrimRight();
    // If the colon is the last character, text[colon + 1] is the terminating null, and the value
    // becomes empty.
    const XStr value = text.substr(colon + (text[colon + 1] == L' ' ? 2 : 1));
    if (!key.IsEmpty())
        metadata.emplace_back(key, value);
    else if (!metadata.empty())
        metadata.back().second += L"\n" + value;
}

// "Duration: 00:03:25.04, start: 0.000000, bitrate: 1017 kb/s"
void ffmpegInputParser::parseDuration(const XStr &line)
{
    for (const XStr &field : XStrList(line, L",")) {
        const auto [key, value] = SplitField(field);
        if (key == L"Duration") {
            durationMs = ParseClockTime(value);
        } else if (key == L"start") {
            startMs = std::llround(ParseDouble(value) * 1000);
        } else if (key == L"bitrate") {
            // The comparison with " b/s" yields 1 or 0, so a value without a known unit gives a
            // bit rate of 0.
            const int64_t unit = value.EndsWith(L" kb/s", true) ? 1000 : value.EndsWith(L" b/s", true);
            const int64_t number = wcstol(value.c_str(), nullptr, 10);
            // Clamping before the multiplication keeps the product within 32 bits: at most 2147483
            // * 1000.
            bitRate = static_cast<int32_t>(std::clamp<int64_t>(number, 0, INT32_MAX / 1000) * unit);
        }
    }
}

// "Stream #0:1(eng): Audio: flac, 48000 Hz, stereo, s32 (24 bit)"
void ffmpegInputParser::parseStream(const XStr &line)
{
    chapterCount += line.StartsWith(L"Chapter #0:");
    // Covers are attachments, too, if ffmpeg doesn't know their format.
    if (line.StartsWith(L"mimetype ") && line.Contains(L": image/") && !streams.empty() &&
        streams.back().type == L"Attachment")
        streams.pop_back();
    if (!line.StartsWith(StreamPrefix))
        return;
    // The first colon after the prefix ends the number and language: "1(eng): Audio: flac, 48000
    // Hz" leaves "Audio: flac, 48000 Hz", whose first piece holds type and codec.
    const XStrList pieces(SplitField(line.Text().substr(StreamPrefix.size())).second, L",");
    if (pieces.IsEmpty())
        return;
    const auto [type, codec] = SplitField(pieces[0]);
    Stream stream = {StreamNumber(line), type, codec, {}};
    for (size_t i = 1; i < pieces.Count(); ++i)
        stream.parameters.Add(Trimmed(pieces[i]));
    streams.push_back(std::move(stream));
}

void ffmpegInputParser::parseDecodingLine(const XStr &line)
{
    // The mapping "Stream #0:1 -> #0:0" tells that input stream 1 is decoded. Only the first such
    // line counts.
    if (decodedNumber_ < 0 && Trimmed(line).StartsWith(StreamPrefix) && line.Contains(L" -> #0:0")) {
        decodedNumber_ = StreamNumber(Trimmed(line));
    } else if (line.StartsWith(L"[Parsed_ashowinfo_")) {
        parseFrame(line);
    } else if (!IsRoutine(line)) {
        addComplaint(line);
        // This must be set before the next line asks whether an error belongs to the truncated
        // packet.
        isPacketTruncated_ = isPacketTruncated_ || line.Contains(L"corrupt input packet in stream");
        // IsDamage is asked first, so that other warnings are not remembered as errors of the
        // truncated packet.
        hasDamage = hasDamage || (IsDamage(line) && !isAboutTruncatedPacket(line));
    }
}

// "[Parsed_ashowinfo_2 @ 0x5a] n:0 pts:0 … channels:2 chlayout:stereo rate:48000 …", the first frame of a
// format. Lines about its metadata can follow.
void ffmpegInputParser::parseFrame(const XStr &line)
{
    // Gives 0 if the name is missing. The names are passed with a leading space so that they don't
    // match the end of a longer name.
    const auto numberAfter = [&](std::wstring_view name) -> int64_t {
        const size_t place = line.Text().find(name);
        return place == std::wstring::npos ? 0 : wcstol(line.c_str() + place + name.size(), nullptr, 10);
    };
    const std::pair format(numberAfter(L" channels:"), numberAfter(L" rate:"));
    if (format.first == 0 || format.second == 0)
        return;
    // The first format has nothing to be compared with. After that, going from 2 channels to 1 at
    // 48000 Hz is a change, and it stays noted until forgetComplaints.
    changesFormat = changesFormat || (frameFormat_.first > 0 && format != frameFormat_);
    frameFormat_ = format;
}

// Decoding the truncated packet causes one error. Since ffmpeg decodes packets in parallel, it may report
// errors in earlier packets after that, too.
bool ffmpegInputParser::isAboutTruncatedPacket(const XStr &line)
{
    if (!isPacketTruncated_)
        return false;
    const size_t decoder = line.Text().find(L"] ");   // "[tta @ 0x5583960c77c0] CRC error"
    // The address in the brackets differs between decoders, so only the text from "] " on is
    // compared.
    const XStr message = decoder == std::wstring::npos ? line : XStr(line.Text().substr(decoder));
    // Each message is excused once. If "CRC error" comes a second time, it must concern another
    // packet and counts as damage.
    if (truncatedPacketErrors_.Find(message))
        return false;
    truncatedPacketErrors_.Add(message);
    return true;
}

void ffmpegInputParser::addComplaint(const XStr &line)
{
    constexpr size_t maxLines = 20;
    constexpr int64_t maxLineLength = 1000;
    // The oldest line makes room, so the list holds the latest 20.
    if (complaints.Count() == maxLines)
        complaints.RemoveAt(0);
    complaints.Add(line.Left(maxLineLength));
}

// The description of the input, the last frame format and the transfer failure are kept, so a
// later change of format is still noticed.
void ffmpegInputParser::forgetComplaints()
{
    complaints = {};
    hasDamage = false;
    changesFormat = false;
}

bool ffmpegInputParser::isLossless() const
{
    constexpr const wchar_t *codecs[] = {L"flac", L"tta",     L"tak",    L"wavpack", L"alac",       L"ape",
                                         L"mlp",  L"shorten", L"truehd", L"mp4als",  L"wmalossless"};
    const Stream *const stream = decodedStream();
    // Compares only the start, since details may follow the codec's name. Without an audio stream
    // the answer is false.
    return stream &&
           std::ranges::any_of(codecs, [&](const wchar_t *codec) { return stream->codec.StartsWith(codec); });
}

bool ffmpegInputParser::hasFilm() const
{
    return std::ranges::any_of(streams, [](const Stream &stream) {
        // The mark of a cover stands at the end of the last parameter.
        return stream.type == L"Video" && !stream.parameters.Join(L",").EndsWith(L"(attached pic)");
    });
}

bool ffmpegInputParser::hasFurtherAudio() const
{
    return std::ranges::count(streams, L"Audio", &Stream::type) > 1;
}

bool ffmpegInputParser::hasAttachments() const
{
    return std::ranges::count(streams, L"Attachment", &Stream::type) > 0;
}

// Until the stream mapping has been read, this is the first audio stream. The pointer leads into
// the list of streams and must not be kept while further lines are parsed.
const ffmpegInputParser::Stream *ffmpegInputParser::decodedStream() const
{
    const auto found = std::ranges::find_if(streams, [this](const Stream &stream) {
        return stream.type == L"Audio" && (decodedNumber_ < 0 || stream.number == decodedNumber_);
    });
    return found == streams.end() ? nullptr : &*found;
}
