/*
 * Checks a decoder against itself: it records what one full opening of a file gives and requires
 * later openings, seeks and tag changes to agree with that. TestFile makes a TaggingTest for a
 * file, whose Run first builds the reference and then starts the single tests, and TestFolder
 * repeats this for the files of a folder. A failed check throws a runtime_error; the functions on
 * the way up add their context to its text, and TestFile prints it and goes on. The tests use a
 * new TestedDecoder for nearly every step, so that a result can't come from what an earlier step
 * left in memory.
 */
#include "apps/shared/selftest/tagging_test.h"

#include "core/files/file.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/md5.h"
#include "core/self_test.h"
#include "core/text/text_tools.h"
#include "engine/module_lookup.h"
#include "engine/queries/report_recorder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <stdexcept>
#include <thread>

namespace
{

// How a format stores pictures: with a type such as "Front Album Cover", with a number only, or not at all.
enum class Pictures { Typed, Numbered, None };

// An extension that isn't listed counts as Typed, so a new format with numbered pictures or none
// must be added here, or MakeTags gives it picture names that it can't return.
Pictures PicturesOf(const XStr &path)
{
    const XStr extension = GetFileExtension(path);
    if (IsOneOfNoCase(extension, {L".w64", L".caf", L".spx"}))
        return Pictures::None;
    return IsOneOfNoCase(extension, {L".m4a", L".m4b", L".mp4", L".3gp"}) ? Pictures::Numbered
                                                                          : Pictures::Typed;
}

// For these formats TestManyTags repeats the round trips on a copy whose extension says nothing
// about the format.
bool AllowsAnyExtension(const XStr &path)
{
    constexpr std::wstring_view formats[] = {L".m4a", L".ogg",  L".opus", L".mp3", L".flac",
                                             L".wav", L".aiff", L".ape",  L".wv"};
    return std::ranges::any_of(formats,
                               [&](auto format) { return GetFileExtension(path).Equals(format, true); });
}

// A fingerprint of the decoded audio. The comparison covers all four fields, so equal bytes with a
// different frame size or byte rate still count as a change.
struct DecodedAudio {
    std::array<uint8_t, 16> MD5;
    int64_t Bytes = 0;
    uint32_t BytesPerSecond = 0;
    uint32_t BytesPerFrame = 0;

    bool operator==(const DecodedAudio &) const = default;
};

// The text is stored as UTF-8, because runtime_error holds narrow characters. Code that catches it
// converts it back with FromUTF8 before adding a line.
[[noreturn]] void Fail(const XStr &message)
{
    throw std::runtime_error(message.ToUTF8());
}

// The message is built even if the condition holds. Where it needs the decoder's log, the callers
// use "if" and Fail instead: the order in which arguments are evaluated isn't fixed, so the log
// could be read before the action that writes to it.
void Require(bool condition, const XStr &message)
{
    if (!condition)
        Fail(message);
}

// Tries several times, since another program, such as a file indexer, may have the file open.
bool RetryUntilSuccess(const std::function<bool()> &change)
{
    // Five attempts have four pauses between them, so a change that keeps failing adds about 400
    // ms of waiting. There is no pause after the last attempt.
    constexpr int maxAttempts = 5;
    for (int attempt = 1; !change(); ++attempt) {
        if (attempt == maxAttempts)
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    return true;
}

// A decoder for the format of the tested file. It records the messages of the decoder.
class TestedDecoder
{
public:
    explicit TestedDecoder(const XStr &path)
    {
        // The path only selects the decoder here. Open takes its own path, which lets a decoder
        // chosen by the original file open a copy with another extension.
        Require(LoadDecoderForFile(path, decoder_, recorder_.Report()),
                L"Codec not found for '" + path + L"'");
    }
    clQxDecoder *operator->() { return &decoder_; }

    bool Open(const XStr &path, uint32_t flags, STDecoderOpenRequest &request)
    {
        STModuleValue on;
        on.Number = 1;
        decoder_.Set(Property::Checksumming, on);   // makes the decoded audio the same each time
        request.FileName = path;
        request.Flags = flags;
        return decoder_.Open(request);
    }
    DecodedAudio Decode();
    XStr Log() { return recorder_.GetErrors().Join(L"\n"); }

private:
    // Declared before the decoder, which receives its Report, so that it is created earlier and
    // destroyed later than the decoder.
    StdReportRecorder recorder_;
    clQxDecoder decoder_;
};

// Reads from the current position to the block marked as last, so after SetPosition the result
// covers only the rest of the audio.
DecodedAudio TestedDecoder::Decode()
{
    DecodedAudio audio;
    MD5Context md5;
    MD5Init(md5);
    for (bool last = false; !last;) {
        STQxAudioBlock block;
        if (!decoder_.DecodeBlock(block))
            Fail(L"Error decoding file; log ----\n" + Log() + L"\n---- end log");
        const WAVEFORMATEXTENSIBLE &format = block.Info.WFXEx;
        // The first block has nothing to be compared with, which shows in Bytes still being 0.
        // From then on the format must stay the same, since the byte rate and frame size stored
        // here are used for the whole file.
        Require(!audio.Bytes || (format.nAvgBytesPerSec == audio.BytesPerSecond &&
                                 format.nBlockAlign == audio.BytesPerFrame),
                L"Format change in mid-file");
        audio.BytesPerSecond = format.nAvgBytesPerSec;
        audio.BytesPerFrame = format.nBlockAlign;
        audio.Bytes += block.Length;
        MD5Update(md5, block.Data, block.Length);
        // Read after the data is counted, because the last block may contain audio too.
        last = block.Last;
    }
    uint8_t digest[16];
    MD5Final(digest, md5);
    std::ranges::copy(digest, audio.MD5.begin());
    return audio;
}

// Holds the reference that the tests share. MakeReference has to run first, since it fills
// reference_ and audio_; the other methods only read them. Methods that take a path work on that
// file, which may be a copy, but still choose the decoder by path_.
class TaggingTest
{
public:
    explicit TaggingTest(const XStr &path) : path_(path) {}
    void Run();

private:
    using PrepareDecoder = std::function<void(TestedDecoder &decoder, const XStr &path)>;

    void MakeReference();
    void TestRewinding();
    void TestFlags();
    void TestReplayGain();
    void TestComments();
    void TestManyTags();
    void TestRoundTrips(const std::vector<NTag> &tags, const char *extension);
    std::vector<NTag> MakeTags() const;

    int64_t ReadLength(const XStr &path) const;
    NTag ReadTags(const XStr &path) const;
    // The optional prepare function runs on the same decoder instance before it writes, to bring
    // it into a state that a new decoder doesn't have.
    void WriteTags(const XStr &path, const NTag &tags, const PrepareDecoder &prepare = {}) const;
    void RemoveTags(const XStr &path, const XStrList &names) const;
    void RequireSameAudio(const XStr &path, const wchar_t *decodeProblem, const wchar_t *changeProblem) const;
    void Copy(const XStr &copy, const wchar_t *problem) const
    {
        Require(CopyFile(path_, copy, false), problem);
    }

    const XStr path_;
    // The result of opening the file with all four flags, with which TestFlags compares the
    // smaller combinations.
    STDecoderOpenRequest reference_;
    DecodedAudio audio_;
};

constexpr uint32_t DecodeFlag = STDecoderOpenRequest::PrepareDecode,
                   InfoFlag = STDecoderOpenRequest::AudioInfo, TagsFlag = STDecoderOpenRequest::IDTags,
                   PropertiesFlag = STDecoderOpenRequest::AudioProps;

// The tests that leave the file alone come first, and TestReplayGain works on a copy. TestComments
// then changes the file and removes its tags, so the copies that TestManyTags makes start without
// them.
void TaggingTest::Run()
{
    MakeReference();
    TestRewinding();
    TestFlags();
    STModuleValue canWrite;
    canWrite.Text1 = path_;
    // Writing is skipped only if the decoder answers and the answer is 0. A decoder that doesn't
    // know this property is tested as if it could write tags.
    if (TestedDecoder(path_)->Get(Property::CanWriteIDTags, canWrite) && !canWrite.Number) {
        PrintLine(L"Test suppressed, tagging not available for this format.");
        return;
    }
    if (!GetFileExtension(path_).Equals(L".w64", true))
        TestReplayGain();
    TestComments();
    TestManyTags();
}

void TaggingTest::MakeReference()
{
    TestedDecoder decoder(path_);
    Require(ReadLength(path_) >= 0, L"Could not determine media length.");
    Require(decoder.Open(path_, DecodeFlag | InfoFlag | TagsFlag | PropertiesFlag, reference_),
            L"Could not generate reference data.");
    audio_ = decoder.Decode();
    const int64_t length = reference_.Info.Lengthmsec;
    // These two checks also protect later divisions: by the byte rate below and by the frame size
    // in TestRewinding.
    Require(audio_.BytesPerSecond, L"bytesPerSecond not set");
    Require(audio_.BytesPerFrame, L"bytesPerSample not set");
    Require(length >= 0, L"Negative info.Lengthmsec");
    // A length of 0 is accepted as no statement about the length, so there is nothing to compare.
    if (!length)
        return;
    // For example, 1,764,000 bytes at 176,400 bytes per second are 10,000 ms, and any reported
    // length from 9,000 to 11,000 ms passes.
    const int64_t decoded = audio_.Bytes * 1000 / audio_.BytesPerSecond;
    PrintLine(XStr::Printf(L"Lengthms reported %lli decoded %lli", length, decoded));
    Require(std::abs(length - decoded) <= 1000, L"Invalid reported length");
}

void TaggingTest::TestRewinding()
try {
    TestedDecoder decoder(path_);
    STDecoderOpenRequest request;
    Require(decoder.Open(path_, DecodeFlag, request), L"Decoder open failed");
    // The first round seeks in a decoder that has just been opened, the second in one that has
    // reached the end. Both must give the full number of bytes.
    for (int attempt = 1; attempt <= 2; ++attempt) {
        Require(decoder->SetPosition(0), XStr::Printf(L"SetPosition(0) try %d failed", attempt));
        const int64_t bytes = decoder.Decode().Bytes;
        Require(bytes == audio_.Bytes, XStr::Printf(L"decode try %d mismatch: got %lld, expected %lld bytes",
                                                    attempt, bytes, audio_.Bytes));
    }
    // The seek to the middle is tried only with more than five seconds of audio.
    if (audio_.Bytes <= 5 * int64_t{audio_.BytesPerSecond})
        return;
    // SetPosition counts frames, not bytes: 1,764,000 bytes with 4 bytes per frame give position
    // 220,500. The check after it asks only for some audio but less than the whole, so a decoder
    // needn't hit the exact frame.
    Require(decoder->SetPosition(audio_.Bytes / audio_.BytesPerFrame / 2), L"SetPosition() try 3 failed");
    const int64_t bytes = decoder.Decode().Bytes;
    Require(bytes > 0 && bytes < audio_.Bytes, L"decode try 3 bad output");
} catch (const std::runtime_error &error) {
    Fail(XStr::FromUTF8(error.what()) + L"\nRewind test failed");
}

// The tags, properties and audio must not depend on which of them are requested when the file is opened.
void TaggingTest::TestFlags()
{
    // The raw data decides whether the two are equal. They are parsed only to give a readable
    // message, so a different order of the same tags fails as well.
    const auto compare = [](const XMem &expected, const XMem &actual, const wchar_t *problem) {
        NTag reference, tags;
        reference.FromRaw(expected);
        tags.FromRaw(actual);
        Require(expected == actual, XStr::Printf(L"%s\nREFERENCE:\n%s\n\nACTUAL:\n%s\n", problem,
                                                 reference.ToDebugText(), tags.ToDebugText()));
    };
    // Combinations of the bits 0x1, 0x4, 0x8 and 0x10: each alone, the six pairs, and the three
    // groups of three that contain 0x1. What is compared afterwards depends on the flags, as data
    // that wasn't requested can't be expected.
    for (const uint32_t flags : {0x1, 0x8, 0x4, 0x10, 0x9, 0x5, 0x11, 0xD, 0x15, 0x19, 0xC, 0x14, 0x18}) {
        try {
            TestedDecoder decoder(path_);
            STDecoderOpenRequest request;
            Require(decoder.Open(path_, flags, request), L"Decoder open failed");
            if (flags & TagsFlag)
                compare(reference_.TagData, request.TagData, L"ID tags mismatch");
            if (flags & InfoFlag)
                Require(request.Info == reference_.Info, L"Audio info mismatch");
            if (flags & PropertiesFlag)
                compare(reference_.PropsData, request.PropsData, L"Audio props mismatch");
            if (flags & DecodeFlag)
                Require(decoder.Decode() == audio_, L"Audio MD5 mismatch");
        } catch (const std::runtime_error &error) {
            Fail(XStr::Printf(L"%s\nTest vs reference failed with flags: 0x%x", XStr::FromUTF8(error.what()),
                              flags));
        }
    }
}

void TaggingTest::TestReplayGain()
{
    constexpr const wchar_t *trackGain = L"replaygain_track_gain";
    const std::string extension = PathToOS(GetFileExtension(path_));
    const XTempFile copy("tag", extension.c_str());
    Copy(copy, L"Couldn't create temp file");
    if (ReadTags(copy).Contains(trackGain))
        RemoveTags(copy, {trackGain});
    // A gain that is still reported does not come from a tag: some encoders write one into the audio data,
    // and decoders report it if there is no tag.
    const XStr measured = ReadTags(copy).GetValue(trackGain);
    NTag tags;
    // The new value has to differ from the measured one, or the next check couldn't tell whether
    // it was written. If "-1 dB" is already reported, "-2 dB" is used; if nothing is reported, "-1
    // dB".
    tags.Add(trackGain, measured == L"-1 dB" ? L"-2 dB" : L"-1 dB");
    WriteTags(copy, tags);
    Require(ReadTags(copy).GetValue(trackGain) != measured, L"ReplayGain field was not written");
    RemoveTags(copy, {trackGain});
    // Compares with the measured value and not with an empty one, because a gain from the audio
    // data shows again once the tag is gone.
    Require(ReadTags(copy).GetValue(trackGain) == measured, L"ReplayGain field was present after removal");

    // Starts again from the tested file. The tags object still holds the track gain from above, so
    // four fields are written together.
    Copy(copy, L"Couldn't create temp file");
    tags.Add(L"replaygain_album_gain", L"-1.5 dB");
    tags.Add(L"replaygain_track_peak", L"0.8");
    tags.Add(L"replaygain_album_peak", L"0.9");
    WriteTags(copy, tags);
    const NTag readBack = ReadTags(copy);
    for (const auto &[name, value, data, hasSeveralValues] : tags.Tags) {
        // Formats may write the numbers differently, so they are compared as numbers: a peak of
        // 0.8 that comes back as 0.80 or 0.84 passes, 0.9 doesn't.
        const double written = ParseDouble(value), read = ParseDouble(readBack.GetValue(name));
        Require(readBack.Contains(name) && std::abs(written - read) <= 0.05,
                XStr::Printf(L"Mismatch of %s, %f vs %f", name, written, read));
    }
}

// This test changes the tested file itself, not a copy.
void TaggingTest::TestComments()
{
    const int64_t length = ReadLength(path_);
    NTag comment;
    comment.Add(L"Comment", L"None of them knew they were robots.");
    // Adds to the message which earlier use of the decoder came before the failed write.
    const auto write = [&](const wchar_t *problem, const PrepareDecoder &prepare) {
        try {
            WriteTags(path_, comment, prepare);
        } catch (const std::runtime_error &error) {
            Fail(XStr::FromUTF8(error.what()) + L"\n" + problem);
        }
    };
    // The plain case with a new decoder comes first, so that a failure in the next two points to
    // what the decoder did before writing.
    WriteTags(path_, comment);
    write(L"Failed writing tags after CanWriteIDTags on the same instance.",
          [](TestedDecoder &decoder, const XStr &path) {
              STModuleValue value;
              value.Text1 = path;
              decoder->Get(Property::CanWriteIDTags, value);
          });
    write(L"Failed writing tags after reading tags on the same instance.",
          [](TestedDecoder &decoder, const XStr &path) {
              STDecoderOpenRequest request;
              decoder.Open(path, TagsFlag, request);
          });
    // The length must be exactly the same here. The tolerance of MakeReference applies only
    // between the reported and the decoded length.
    Require(ReadLength(path_) == length, L"Tagging altered reported length.");
    RequireSameAudio(path_, L"Cannot decode after tagging.", L"Audio MD5 changed after tagging.");

    // An empty list of names stands for all tags, unlike in TestReplayGain, which names the one to
    // remove.
    RemoveTags(path_, {});
    Require(ReadLength(path_) == length, L"Tag removal altered reported length.");
    RequireSameAudio(path_, L"Cannot decode after tag removal.", L"Audio MD5 changed after tag removal.");
}

void TaggingTest::TestManyTags()
try {
    const std::vector<NTag> tags = MakeTags();
    // The temporary string exists until the call returns, so the pointer stays valid for the whole
    // round trip.
    TestRoundTrips(tags, PathToOS(GetFileExtension(path_)).c_str());
    if (!AllowsAnyExtension(path_))
        return;
    try {
        TestRoundTrips(tags, "._");
    } catch (const std::runtime_error &error) {
        Fail(XStr::FromUTF8(error.what()) + L"\nCouldn't tag with ._ extension.");
    }
} catch (const std::runtime_error &error) {
    Fail(XStr::FromUTF8(error.what()) + L"\nAdvanced tagging test failed");
}

// Gives six sets that TestRoundTrips writes one after another to the same copy. Artist and title
// change each time. The third set has two pictures, the fourth none, the fifth a JPEG and the
// sixth a PNG under the same name, so pictures are added, left out and replaced.
std::vector<NTag> TaggingTest::MakeTags() const
{
    std::vector<NTag> sets(6);
    for (size_t i = 0; i < sets.size(); ++i) {
        sets[i].Add(L"artist", XStr::Printf(L"test artist %d", i + 1));
        sets[i].Add(L"title", XStr::Printf(L"test title %d", i + 1));
    }
    const Pictures kind = PicturesOf(path_);
    if (kind == Pictures::None)
        return sets;
    const char *const vectors = getenv("QX_TEST_VECTORS");
    const XStr folder = AppendPathComponent(PathFromOS(vectors ? vectors : ""), L"images/");
    // Without the variable or the two pictures the test goes on with text only. Pictures that
    // exist but can't be loaded are a failure.
    if (!vectors || !FileExists(folder + L"JPEG.jpeg") || !FileExists(folder + L"PNG.png")) {
        PrintLine(vectors ? L"Could not acquire picture files, skipping album art test"
                          : L"QX_TEST_VECTORS not set");
        return sets;
    }
    XMem jpeg, png;
    Require(XFile::LoadFile(folder + L"JPEG.jpeg", jpeg) && XFile::LoadFile(folder + L"PNG.png", png),
            L"Could not load picture files");
    const XStr first = kind == Pictures::Typed ? L"_albumart_1_Front Album Cover" : L"_albumart_1";
    const XStr second = kind == Pictures::Typed ? L"_albumart_2_Back Album Cover" : L"_albumart_2";
    sets[2].AddData(first, jpeg);
    sets[2].AddData(second, png);
    sets[4].AddData(first, jpeg);
    sets[5].AddData(first, png);
    return sets;
}

// The copy isn't renewed between the sets, so each one is written over the tags of the one before.
// Everything written must be read back exactly, but tags that appear in addition don't fail the
// test. The audio is compared once, after the last set.
void TaggingTest::TestRoundTrips(const std::vector<NTag> &tags, const char *extension)
{
    const XTempFile copy("tag", extension);
    Copy(copy, L"Could not copy test vector to temp");
    for (const NTag &written : tags) {
        WriteTags(copy, written);
        const NTag read = ReadTags(copy);
        const XStr both =
            L"\n\nTAGS 1:\n" + written.ToDebugText() + L"\n\nTAGS 2:\n" + read.ToDebugText() + L"\n";
        for (const auto &[name, value, data, hasSeveralValues] : written.Tags) {
            const STInternalTag *const found = read.Find(name);
            Require(found, L"Tag not found: " + name + both);
            // The sizes are compared before the contents, so that a shortened picture is reported
            // with both sizes.
            Require(found->Data.size() == data.size(), XStr::Printf(L"%s has %llu bytes, not %llu%s", name,
                                                                    found->Data.size(), data.size(), both));
            Require(found->Data == data, L"Binary data content mismatch on " + name);
            Require(found->Value == value,
                    XStr::Printf(L"Expected %s=%s, got %s", name, value,
                                 found->Value.IsEmpty() ? XStr(L"[blank]") : found->Value));
        }
    }
    RequireSameAudio(copy, L"File cannot be decoded after tagging", L"Audio MD5 changed after tagging");
}

// Returns -1 if the file can't be opened, which MakeReference relies on to recognise a failure.
int64_t TaggingTest::ReadLength(const XStr &path) const
{
    STDecoderOpenRequest request;
    return TestedDecoder(path_).Open(path, InfoFlag, request) ? request.Info.Lengthmsec : -1;
}

NTag TaggingTest::ReadTags(const XStr &path) const
{
    STDecoderOpenRequest request;
    Require(TestedDecoder(path_).Open(path, TagsFlag, request), L"QxDecoder.Open failed");
    NTag tags;
    tags.FromRaw(request.TagData);
    return tags;
}

void TaggingTest::WriteTags(const XStr &path, const NTag &tags, const PrepareDecoder &prepare) const
{
    TestedDecoder decoder(path_);
    if (prepare)
        prepare(decoder, path);
    // Only the writing is repeated, not the preparation. The log is read after the last attempt
    // and so contains its messages.
    if (!RetryUntilSuccess([&] { return decoder->WriteTags(path, tags); }))
        Fail(L"Could not write tags to '" + path + L"'\n" + decoder.Log());
}

void TaggingTest::RemoveTags(const XStr &path, const XStrList &names) const
{
    TestedDecoder decoder(path_);
    if (!RetryUntilSuccess([&] { return decoder->DeleteATag(path, names); }))
        Fail(L"Could not remove tags from '" + path + L"'\n" + decoder.Log());
}

void TaggingTest::RequireSameAudio(const XStr &path, const wchar_t *decodeProblem,
                                   const wchar_t *changeProblem) const
{
    TestedDecoder decoder(path_);
    STDecoderOpenRequest request;
    Require(decoder.Open(path, DecodeFlag, request), decodeProblem);
    Require(decoder.Decode() == audio_, changeProblem);
}

// Turns a failed check into a result, so that TestFolder can continue with the next file.
bool TestFile(const XStr &path)
{
    try {
        TaggingTest(path).Run();
        return true;
    } catch (const std::runtime_error &error) {
        PrintLine(XStr::FromUTF8(error.what()));
        return false;
    }
}

int TestFolder(const XStr &folder)
{
    XStrList files, failed;
    clQxDecoder decoder;
    // Subfolders aren't searched. A file without a matching decoder is left out and doesn't count
    // as a failure; the decoder loaded here serves only for this question.
    for (XFindFile entry(L"*.*", folder); entry.FindNext();)
        if (!entry.IsDirectory() && !IsHiddenFile(entry) && !GetFileName(entry).Contains(L".untaggable.") &&
            LoadDecoderForFile(entry, decoder, {}))
            files.Add(entry);
    files.Sort();
    for (const XStr &file : files) {
        PrintLine(L" >> " + GetFileName(file));
        if (!TestFile(file))
            failed.Add(L"  " + file);
    }
    // A folder without files to test is a failure, so that a wrong path doesn't look like a passed
    // test.
    if (files.IsEmpty()) {
        PrintLine(L"No content found in specified folder:\n" + folder);
        return -1;
    }
    PrintLine(failed.IsEmpty() ? XStr(L"All OK")
                               : XStr::Printf(L"Problems encountered in %u files:\n%s", failed.Count(),
                                              failed.Join(L"\n")));
    return failed.IsEmpty() ? 0 : -1;
}

}   // namespace

int QXTaggingTestMain(const XStr &path)
{
    return IsFolder(path) ? TestFolder(path) : TestFile(path) ? 0 : -1;
}
