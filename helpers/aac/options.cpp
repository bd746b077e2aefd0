/*
 * Translates a command line into AACOptions, accepting the spellings of several encoders, so that
 * one program can stand in for them. Words are taken one after another, and an option that needs a
 * value takes the next word. Anything unknown or incomplete throws. Afterwards, BitRateFor reduces
 * quality, mode and plain bit rate to a single number for either encoder.
 */
#include "options.h"

#include "audio/aac_bit_rates.h"

#include <charconv>
#include <stdexcept>
#include <vector>

static int64_t ParseNumber(const std::string &text)
{
    int64_t number = 0;
    const char *const end = text.data() + text.size();
    // The number must reach the end of the text, so "12x" is refused. Empty text needs its own
    // check, since there the start is already the end.
    if (const auto result = std::from_chars(text.data(), end, number); result.ptr != end || text.empty())
        throw std::runtime_error("\"" + text + "\" is no number.");
    return number;
}

static void Require(bool isPossible, const char *problem)
{
    if (!isPossible)
        throw std::runtime_error(problem);
}

static AACProfile ParseProfile(const std::string &name)
{
    constexpr struct {
        std::string_view Number, Name;
        AACProfile Profile;
    } profiles[] = {
        {"2", "aac", AACProfile::LC}, {"5", "aach", AACProfile::HE}, {"29", "aacp", AACProfile::HEv2}};
    for (const auto &known : profiles)
        if (name == known.Number || name == known.Name)
            return known.Profile;
    throw std::runtime_error("Unknown profile " + name);
}

AACOptions ParseOptions(int count, char **arguments)
{
    AACOptions options;
    std::vector<std::string> files;
    int index = 1;
    // Returns the next word and moves on. Options call it for their values, so a command line that
    // ends with "-b" throws instead of reading beyond the arguments.
    const auto next = [&]() -> std::string {
        Require(index < count, "The command line ends in the middle of an option.");
        return arguments[index++];
    };
    while (index < count) {
        const std::string word = next();
        if (word == "-b")
            options.BitRate = ParseNumber(next());
        else if (word == "-m")
            options.Mode = ParseNumber(next());
        else if (word == "-w")
            options.Bandwidth = ParseNumber(next());
        else if (word == "-p" || word == "-d")
            options.Profile = ParseProfile(next());
        else if (word == "-f")
            Require(next() == "m4af", "This encoder makes M4A files only.");
        else if (word == "-q")
            options.IsThorough = ParseNumber(next()) >= 31;
        else if (word == "-s")
            ParseNumber(next());   // the bit rate mode; a quality sets a bit rate, too
        else if (word == "-u" || word == "-ue") {
            Require(next() == "vbrq", "The only property that can be set is vbrq.");
            options.Quality = ParseNumber(next());
        } else if (word == "--ignorelength")
            options.IgnoresLength = true;
        else if (word == "--soundcheck-generate")
            options.WritesSoundCheck = true;
        else if (word == "-o")
            options.Output = next();
        else if (word == "-" || !word.starts_with("-"))
            files.push_back(word);
        else if (word != "-S")   // -S is the silent mode, which is the default
            throw std::runtime_error("Unknown option " + word);
    }
    // Without -o, the second of two files is the output, as in "-b 128000 in.wav out.m4a". With
    // -o, a second file is an error.
    if (options.Output.empty() && files.size() == 2) {
        options.Output = files.back();
        files.pop_back();
    }
    Require(files.size() == 1 && !options.Output.empty(), "One input and one output are needed.");
    options.Input = files.front();
    return options;
}

int64_t AACOptions::BitRateFor(uint32_t channels) const
{
    const AACFormat format = Profile == AACProfile::LC   ? AACFormat::LC
                             : Profile == AACProfile::HE ? AACFormat::HE
                                                         : AACFormat::HEv2;
    // The quality comes first, then the mode, then the plain bit rate. The table's value counts
    // units of 500 bits per second for each channel: 128 with two channels means 128 * 500 * 2 =
    // 128,000. The value for a mode is in thousands and already includes the channels.
    if (Quality >= 0)
        return AACQualityBitRate(static_cast<uint32_t>(Quality), format) * int64_t(500) * channels;
    if (Mode > 0)
        return AACModeBitRate(static_cast<int>(Profile), Mode, channels) * int64_t(1000);
    return BitRate;
}
