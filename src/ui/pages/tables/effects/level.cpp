/*
 * Describes the option pages of three effects that change the volume: normalizing, applying
 * ReplayGain tags and compressing the dynamic range. Each page is a PageTable built afresh on
 * request, and most of its behavior is data: defaults, ranges and conditions that tie a field to
 * the value of another. Read and write hooks are added only where the option string and the page
 * express a setting differently. levelEffectTables hands the finished tables to the caller.
 */
#include "ui/pages/tables/common_fields.h"
#include "ui/pages/tables/effects/effects.h"

#include <algorithm>

namespace
{

// The slider covers -40 to 10 with two decimals, while typed values may go from -99 to 99. The
// unit is left to the caller, because one use is in dB and the other in LUFS.
Field volumeSlider(XStr id, XStr label, int initial)
{
    return Field{std::move(id), FieldKind::Slider, StoredAs::Number, std::move(label), initial}
        .withRange(-40, 10, 2)
        .withTypedRange(-99, 99);
}

// Starts at 0, which leaves the volume unchanged, so an untouched slider has no effect on the
// audio.
Field gainSlider(XStr id, XStr label)
{
    return Field{std::move(id), FieldKind::Slider, StoredAs::Number, std::move(label), 0}
        .withRange(-20, 20, 2)
        .withTypedRange(-99, 99)
        .withUnit(L"dB");
}

// The second text of each row is the stored value of "mode". The shownWhen lists in
// volumeNormalizeTable repeat these texts, so a changed or added value must be carried over there.
const Choices NormalizeModes = {
    {L"Peak to Peak", L"peak", L"Brings the highest peak of each track to the desired volume."},
    {L"ReplayGain (track gain)", L"rg", L"Makes all tracks equally loud, as ReplayGain measures it."},
    {L"EBU R128 (track gain)", L"ebu", L"Brings each track to the target loudness, without clipping."},
    {L"Adaptive (EBU R128)", L"adaptebu", L"Evens out the loudness within each track."},
    {L"Adaptive (Peak to Peak)", L"adapt", L"Evens out the peaks within each track."},
    {L"Fixed Amplification", L"fixed", L"Changes the volume of all tracks by the same amount."},
    {L"Reduce if Above", L"reduce", L"Lowers the tracks whose peak is above the desired volume."}};

XStr describeNormalizing(const Values &values)
{
    // The search compares the stored value, not the title. A mode that is not in the list yields
    // an empty note instead of reading past the end.
    const auto mode = std::ranges::find(NormalizeModes, values[L"mode"], &Choice::value);
    return mode == NormalizeModes.end() ? XStr() : mode->note;
}

PageTable volumeNormalizeTable()
{
    // The mode decides which fields appear. With "ebu" these are the LUFS target and the largest
    // amplification; "adapt" shows the desired volume, the largest amplification and the window;
    // "fixed" shows only its own gain slider.
    return {.name = L"Volume Normalize",
            .fields = {{L"mode", FieldKind::Popup, StoredAs::Text, L"&Method", L"peak", NormalizeModes},
                       noteField(describeNormalizing),
                       noteField(L"On live albums, the volume can then jump between tracks. Use the effect "
                                 L"ReplayGain for them.")
                           .shownWhen(L"mode", {L"peak", L"rg", L"ebu"}),
                       volumeSlider(L"desiredb", L"Desired &Volume", 0)
                           .withUnit(L"dB")
                           .shownWhen(L"mode", {L"peak", L"rg", L"adapt", L"reduce"}),
                       volumeSlider(L"eburefdb", L"&LUFS Target", -18)
                           .withUnit(L"LUFS")
                           .shownWhen(L"mode", {L"ebu", L"adaptebu"}),
                       Field{L"maxamp", FieldKind::Number, StoredAs::Number, L"Largest &amplification", 8}
                           .withRange(0.01, 1000, 5)
                           .withUnit(L"×")
                           .shownWhen(L"mode", {L"peak", L"rg", L"ebu", L"adaptebu", L"adapt", L"reduce"}),
                       millisecondsField(L"adapt_wnd", L"&Window", 6000)
                           .withRange(3000, 600'000)
                           .shownWhen(L"mode", {L"adapt", L"adaptebu"}),
                       gainSlider(L"fixed", L"&Amplification").shownWhen(L"mode", {L"fixed"})},
            .read = [](const XListElementValue &options, Values &values) {
                // Without a stored loudness target, one is derived from the desired volume, so
                // that a louder or quieter setting carries over. A volume of 0 gives -18, the
                // field's own default, and a volume of -3 gives -21.
                if (!options.Contains(L"eburefdb"))
                    values.set(L"eburefdb", values[L"desiredb"].real() - 18);
            }};
}

PageTable applyReplayGainTable()
{
    // The check box "limits" has no element of its own. It is expressed by the presence of
    // "peaklimit", which is omitted while the box is off and looked up again when the options are
    // read.
    return {.name = L"ReplayGain (Apply)",
            .fields = {noteField(L"Changes the volume by the ReplayGain tags that the source has. For "
                                 L"songs without them, use Volume Normalize."),
                       {L"mode", FieldKind::Popup, StoredAs::Number, L"&Apply", 0,
                        indexedChoices({L"Track Gain", L"Album Gain"})},
                       gainSlider(L"activedb", L"&Extra gain with tags"),
                       gainSlider(L"nonactivedb", L"Gain wi&thout tags"),
                       {L"failconversion", FieldKind::Check, StoredAs::Flag,
                        L"&Fail the conversion when the tags are missing"},
                       {L"limits", FieldKind::Check, StoredAs::None, L"&Limit the peak"},
                       Field{L"peaklimit", FieldKind::Number, StoredAs::Number, L"Highest &peak", 0}
                           .withRange(-60, 20, 3)
                           .withUnit(L"dB")
                           .enabledWhen(L"limits")
                           .omitInactive()},
            .read =
                [](const XListElementValue &options, Values &values) {
                    // Reduces any non-zero number to 1, so the value always matches one of the two
                    // choices. A stored 2 selects "Album Gain".
                    values.set(L"mode", options.IntValue(L"mode") != 0);
                    // Tests for presence and not for the value, since a peak limit of 0 dB is
                    // valid and is also the default.
                    values.set(L"limits", options.Contains(L"peaklimit"));
                },
            // Without this flag, the module reports for every file that it no longer supports scanning.
            .write = [](const Values &, XListElementValue &options) { options.Add(L"noclac"); },
            .isIncomplete = [](const XListElementValue &options) { return !options.Contains(L"noclac"); },
            .writtenLast = {L"activedb", L"nonactivedb", L"failconversion", L"peaklimit"}};
}

PageTable compressionTable()
{
    // No hooks are needed, since each setting is stored as a number under its field's id. The
    // ratio is the left side of the proportion: the default 2 reads as "2 : 1".
    return {L"Dynamic Range Compression",
            {noteField(L"Makes the loud passages quieter."),
             {L"urt", FieldKind::Check, StoredAs::Number, L"Threshold is relative to the average &level", 1},
             Field{L"threshold", FieldKind::Number, StoredAs::Number, L"&Threshold", -3}
                 .withRange(-96, 24)
                 .withUnit(L"dB"),
             Field{L"ratio", FieldKind::Number, StoredAs::Number, L"&Ratio", 2}.withRange(1, 100).withUnit(
                 L": 1"),
             millisecondsField(L"attack", L"&Attack", 3).withRange(1, 10'000),
             millisecondsField(L"release", L"R&elease", 500).withRange(1, 60'000)}};
}

}   // namespace

std::vector<PageTable> levelEffectTables()
{
    return {volumeNormalizeTable(), applyReplayGainTable(), compressionTable()};
}
