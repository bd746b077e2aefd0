/*
 * These tests send raw audio to a converter that encodes it in a child process. They follow its
 * protocol of Start, any number of calls of WriteAudio, and Finish, for the plain and the queued
 * class. The fixture prepares the audio, the settings of the conversion and a recorder for errors
 * that all converters of a test share. The tests check that the encoded audio is identical, that
 * unfinished outputs disappear and that errors of the child arrive here.
 */
#include "engine/child_converter.h"

#include "core/files/files.h"
#include "engine/queries/report_recorder.h"
#include "support/print_text.h"
#include "support/settings_folder.h"

#include <gmock/gmock.h>

namespace
{

class ChildConverter : public testing::Test
{
protected:
    // Creates 3 seconds of stereo noise in 32-bit float, and the same samples without a header.
    // That makes 3 * 44100 * 2 * 4 = 1,058,400 bytes, which must agree with the format and the
    // length set below.
    ChildConverter()
    {
        files.Run("sox -n -r 44100 -b 32 -e float -c 2 x.wav synth 3 pinknoise gain -6 && "
                  "ffmpeg -v error -i x.wav -f f32le raw");
        audio = files.Read("raw");
        conversion.Encoder = L"Wave";
        // Quotes, braces and a backslash in the name show whether it reaches the child process
        // unchanged.
        conversion.Output = PathFromOS(files / "a \"b\" {qt}\\.wav");
        conversion.Tags.Add(L"title", L"T");
        conversion.Format = XWaveFormat(2, 44100, 32);
        conversion.Format.SetFormatTag(FormatTag::Float);
        conversion.LengthMs = 3000;
    }

    // Lists what a test has left besides its inputs and settings. grep fails if no line remains,
    // hence the "true" at the end.
    std::string Outputs() const { return files.Run("ls | grep -v -e ^x.wav -e ^raw -e XReg -e data; true"); }
    // A template, so that the same code can feed both classes. The audio goes out in 11 pieces,
    // the last one with 58,400 bytes. Writing continues after a failed piece, and the result is
    // true only if all of them succeeded.
    template <class Converter>
    bool WriteInPieces(Converter &converter) const
    {
        constexpr size_t piece = 100000;
        bool written = true;
        for (size_t at = 0; at < audio.size(); at += piece)
            written = converter.WriteAudio(audio.data() + at, std::min(piece, audio.size() - at)) && written;
        return written;
    }

    // Declared first, so that the folder exists before the other members and is removed after
    // them.
    const SettingsFolder files;
    XMem audio;
    ChildConversion conversion;
    StdReportRecorder errors;
};

}   // namespace

TEST_F(ChildConverter, EncodesAudioFromTheParentProcess)
{
    clChildConverter plain;
    ASSERT_TRUE(plain.Start(conversion, errors.Report()));
    EXPECT_TRUE(WriteInPieces(plain));
    EXPECT_TRUE(plain.Finish());
    files.Run("mv a*.wav plain.wav");

    // All three are started before any gets audio, and all get their audio before the first is
    // finished, so they have to work side by side.
    clChildConverterQueued queued[3];
    for (clChildConverterQueued &converter : queued) {
        // The settings are changed between the calls of Start, so each converter must have taken
        // what it needs by then.
        conversion.Output = PathFromOS(files / "queued") + XStr::FromInt64(&converter - queued) + L".wav";
        ASSERT_TRUE(converter.Start(conversion, errors.Report()));
    }
    for (clChildConverterQueued &converter : queued)
        EXPECT_TRUE(WriteInPieces(converter));
    for (clChildConverterQueued &converter : queued)
        EXPECT_TRUE(converter.Finish());
    // cmp prints nothing if the decoded audio equals the input, so the output consists of the four
    // titles alone.
    EXPECT_EQ(
        files.Run(
            "for i in plain queued0 queued1 queued2; do ffmpeg -v error -i $i.wav -f f32le - | cmp - raw;"
            " ffprobe -v error -show_entries format_tags=title -of csv=p=0 $i.wav; done"),
        "T\nT\nT\nT\n");
    EXPECT_TRUE(errors.GetErrors().IsEmpty());
}

TEST_F(ChildConverter, RemovesIncompleteOutputs)
{
    {
        // Both converters are destroyed at the end of this block without a call of Finish, which
        // must delete what they have written.
        clChildConverter unfinished;
        ASSERT_TRUE(unfinished.Start(conversion, errors.Report()));
        EXPECT_TRUE(WriteInPieces(unfinished));
        clChildConverterQueued unfinishedQueued;
        conversion.Output += L"2";
        ASSERT_TRUE(unfinishedQueued.Start(conversion, errors.Report()));
        EXPECT_TRUE(WriteInPieces(unfinishedQueued));
    }
    EXPECT_EQ(Outputs(), "");
}

TEST_F(ChildConverter, ReportsErrorsOfTheChildProcess)
{
    conversion.Encoder = L"Nothing";
    clChildConverter converter;
    // The result is not checked here, since the loop below waits until writing fails, however late
    // the child reports the unknown encoder.
    converter.Start(conversion, errors.Report());
    while (converter.WriteAudio(audio.data(), audio.size())) {
    }
    EXPECT_FALSE(converter.Finish());
    ASSERT_FALSE(errors.GetErrors().IsEmpty());
    EXPECT_TRUE(errors.GetErrors()[0].StartsWith(L"Nothing: Error: Unable to load encoder 'Nothing'."))
        << errors.GetErrors()[0].ToUTF8();
}
