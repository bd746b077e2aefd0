/*
 * Fills a set with the variables that naming patterns can use. The base is a filtered copy of a
 * file's tags, and separate functions add dates, audio format, length, encoder and source file to
 * it. NamingVariablesToMoveFile calls them in turn for a file that already exists.
 * NamingApplyTagEffects can then run the tag processing effects of a chain over such a set, so
 * that names reflect the changed tags. Values that aren't known are mostly left out instead of
 * being added as zero.
 */
#include "naming/variables.h"

#include "core/clock.h"
#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/settings/settings.h"
#include "core/text/number_format.h"
#include "core/text/options.h"
#include "core/text/text_tools.h"
#include "engine/effect_chain.h"
#include "engine/module_lookup.h"
#include "naming/replacement.h"
#include "tags/cd_toc.h"

#include <algorithm>

// Files from a CD may contain the id itself, or the table of contents in one of two forms.
static XStr FindCDDBDiscId(const NTag &tags)
{
    const XStr id = tags.GetValue(L"CDDB Disc ID"), text = tags.GetValue(L"CDTOC");
    const STInternalTag *const toc = tags.Find(L"_cdtoc");
    // An id in the tags is used unchanged. Without id and table of contents, this returns the
    // empty id, which tells the caller to add nothing.
    if (!id.IsEmpty() || (text.IsEmpty() && !toc))
        return id;
    // The binary table is preferred to the text if the tags contain both.
    return XStr::Hex32(ComputeCDDBDiscId(toc ? TOCFromBytes(toc->Data) : ParseCDTOCString(text)));
}

// Copies the text fields of the tags. Binary elements and names that begin with "[" are left out,
// and so are the variables that the program sets itself, as a tag called "origpath" must not pose
// as the real folder.
NTag NamingVariablesFromTags(const NTag &tags)
{
    constexpr std::wstring_view setByTheProgram[] = {L"origdrive", L"origpath",  L"subpath", L"origfilename",
                                                     L"origext",   L"extension", L"unique",  L"discunique"};
    NTag set;
    for (const STInternalTag &element : tags.Tags) {
        const auto isElement = [&](std::wstring_view name) { return WStrEqualNoCase(element.Name, name); };
        if (element.Data.empty() && !element.Name.StartsWith(L"[") &&
            std::ranges::none_of(setByTheProgram, isElement))
            set.Add(element.Name, Trimmed(element.Value));   // "Artist " gets no folder beside "Artist"
    }
    // Searches the original tags, because the copy lacks elements with binary data, such as
    // "_cdtoc". A "cddb_id" from the tags is kept.
    if (const XStr id = FindCDDBDiscId(tags); !id.IsEmpty() && !set.Contains(L"cddb_id"))
        set.Add(L"cddb_id", id);
    return set;
}

void NamingAddNowVariables(NTag &set)
{
    const std::tm now = LocalTimeNow();
    set.Add(L"date", FormatDate(now));
    set.Add(L"time", FormatTime(now));
    // Counts from 0 for Sunday to 6 for Saturday.
    set.Add(L"day_of_week", XStr::FromInt64(now.tm_wday));
    // tm_year counts from 1900, so 124 stands for 2024.
    set.Add(L"now_year", XStr::FromInt64(now.tm_year + 1900));
}

void NamingAddDateVariables(NTag &set, const XStr &sourcePath)
{
    NamingAddNowVariables(set);
    // An empty path or "-" names no file to take a date from, so only the current date and time
    // are added.
    if (!sourcePath.IsEmpty() && sourcePath != L"-")
        NamingAddFileDate(set, sourcePath);
}

void NamingAddFileDate(NTag &set, const XStr &path)
{
    bool missing = false;
    uint64_t time = GetFileCreationTime(path, &missing);
    if (missing)   // some file systems don't store the creation time
        time = GetFileModificationTime(path, &missing);
    // If neither time is available, "source_date" is not added at all.
    if (!missing)
        NamingAddSourceDate(set, FileTimeToLocalTm(time));
}

void NamingAddSourceDate(NTag &set, const std::tm &localTime)
{
    // The parts aren't padded, and tm_mon counts from 0. 5 March 2024, 14:07:09 gives
    // "2024,3,5,14,7,9,0".
    set.Add(L"source_date",
            XStr::Printf(L"%d,%d,%d,%d,%d,%d,0", localTime.tm_year + 1900, localTime.tm_mon + 1,
                         localTime.tm_mday, localTime.tm_hour, localTime.tm_min, localTime.tm_sec));
}

void NamingAddAudioFormatVariables(NTag &set, const STQxAudioInfo &info)
{
    const WAVEFORMATEXTENSIBLE &format = info.WFXEx;
    set.Add(L"frequency", XStr::FromInt64(format.nSamplesPerSec));
    // Without this check, an unknown channel count would give -1 for "channels_subone".
    if (format.nChannels) {
        set.Add(L"channels", XStr::FromInt64(format.nChannels));
        set.Add(L"channels_subone", XStr::FromInt64(format.nChannels - 1));
    }
    set.Add(L"bits_per_sample", XStr::FromInt64(format.wBitsPerSample));
    // Whole bytes only: 24 bits give 3, and 20 bits give 2.
    set.Add(L"bytes_per_sample", XStr::FromInt64(format.wBitsPerSample / 8));
}

void NamingAddAudioInfoVariables(NTag &set, const STQxAudioInfo &info)
{
    NamingAddAudioFormatVariables(set, info);
    if (info.bps <= 0)
        return;
    set.Add(L"bitrate", XStr::FromInt64(info.bps));
    // Rounds down, so 320000 gives 320 and 127999 gives 127.
    set.Add(L"k_bitrate", XStr::FromInt64(info.bps / 1000));
}

void NamingAddSourceFileVariables(NTag &set, const XStr &path)
{
    if (!path.IsEmpty())
        set.Add(L"origpath", GetParentFolder(path));
    set.Add(L"origfilename", GetFileTitle(path));
    // Positions count from 1, so Mid(2) drops the dot: ".flac" becomes "flac".
    set.Add(L"origext", GetFileExtension(path).Mid(2));
}

// With usesUp, the stored counter is increased. Otherwise the set gets the number after the stored
// one without saving it, for example 42 for 41, so repeated calls can return the same number.
void NamingAddUniqueVariable(NTag &set, bool usesUp)
{
    set.Add(L"unique",
            XStr::FromInt64(usesUp ? XRegistry::Increment(L"Unique") : XRegistry::GetDWORD(L"Unique") + 1));
}

void NamingAddLengthVariables(NTag &set, int64_t lengthMs)
{
    // A length of zero or less counts as unknown, and none of the variables is added.
    if (lengthMs <= 0)
        return;
    const auto clockTime = [lengthMs](int style) {
        XStr text = FormatDuration(lengthMs, style);
        // The usual separator ":" isn't allowed in file names on Windows, and "/" isn't on any
        // system.
        text.Replace(LocaleNumberFormat().TimeSeparator, L".");
        return text;
    };
    set.Add(L"length", XStr::FromInt64(lengthMs));
    // Rounds down: 225999 ms are 225 seconds.
    set.Add(L"length_seconds", XStr::FromInt64(lengthMs / 1000));
    set.Add(L"length_mmss", clockTime(1));
    set.Add(L"length_hhmmss", clockTime(2));
}

void NamingAddEncoderVariables(NTag &set, const NTag &properties)
{
    constexpr struct {
        const wchar_t *Property;
        const wchar_t *Variable;
        // Used if the property is missing or empty. If this is empty as well, the variable isn't
        // added.
        const wchar_t *Otherwise;
    } variables[] = {
        {L"Encoder", L"encoder", L""},
        {L"Encoder Settings", L"encoder+", L""},
        {L"protected", L"protected", L"No"},
        {L"ID Tag", L"id_tag", L""},
        {L"Audio Quality", L"audio_quality", L""},
        {L"gapless", L"gapless", L"No"},
    };
    for (const auto &[property, variable, otherwise] : variables) {
        XStr value = properties.GetValue(property);
        if (value.IsEmpty())
            value = otherwise;
        if (!value.IsEmpty())
            set.Add(variable, value);
    }
}

// Returns the options of the tag processing effect, without those that delete fields, read or write pictures,
// or run a program.
static XStr HarmlessTagOptions(const XStr &options)
{
    // These are compared with the beginning of each option name, so "del" covers every option that
    // starts with it.
    constexpr std::wstring_view others[] = {L"del",      L"importart", L"exportart",
                                            L"arttojpg", L"maxart",    L"scripttags"};
    XListElementValue harmless;
    for (const auto &[name, value] : XListElementValue(options))
        if (std::ranges::none_of(
                others, [&name = name](std::wstring_view other) { return name.StartsWith(other, true); }))
            harmless.Add(name, value);
    return harmless.ToCommandLine();
}

// Names and extension are taken from path, but the file date from sourcePath, which may be another
// file or empty. Pass false for usesUpNumber if the name is only shown, or each call takes a
// number from the counter.
NTag NamingVariablesToMoveFile(const XStr &path, const XStr &sourcePath, const NTag &tags,
                               const NTag &properties, const STQxAudioInfo &info, bool usesUpNumber)
{
    NTag set = NamingVariablesFromTags(tags);
    NamingAddUniqueVariable(set, usesUpNumber);
    NamingAddLengthVariables(set, info.Lengthmsec);
    set.Add(L"extension", GetFileExtension(path).Mid(2));
    NamingAddSourceFileVariables(set, path);
    NamingAddDateVariables(set, sourcePath);
    NamingAddAudioInfoVariables(set, info);
    NamingAddEncoderVariables(set, properties);
    // Compares the title in the form it would have in a file name. If only "_" is left of it, the
    // title of the file takes its place.
    if (MakeSafeName(set.GetValue(L"title"), FileNameReplacement()) == L"_")   // it would make no name
        set.SetValue(L"title", GetFileTitle(path));
    return set;
}

// Runs the effects in the order of the chain. Each one gets the set as its predecessors left it,
// because the tags are converted anew in every pass.
void NamingApplyTagEffects(NTag &set, const XStr &effectChain, const XStr &source)
{
    // Asking each effect for Property::ChangesOnlyTags would load plug-ins, which takes long.
    constexpr std::wstring_view tagProcessing = L"ID Tag Processing";
    for (const ChainEffect &effect : ParseDSPChain(effectChain)) {
        clQxDSP module;
        // The path is compared first, so no other effect is loaded. An effect that can't be loaded
        // is passed over.
        if (!effect.Path.Equals(tagProcessing, true) || !LoadDSP(effect.Path, module, {}))
            continue;
        // The conversion only points to this, so it has to exist until BeginConversion has
        // returned.
        STQxAudioInfo info;
        STQxEncoderFluid conversion;
        conversion.Info = &info;
        conversion.Source = source;
        conversion.TagData = set.ToRaw();
        // Only the start of the conversion is needed, as no audio is passed on. The options are
        // filtered because finding a name must not write pictures or run programs. If the effect
        // fails or returns no tags, the set stays as it was.
        if (module.BeginConversion(conversion, HarmlessTagOptions(effect.Options)) &&
            !conversion.TagData.empty())
            set.FromRaw(conversion.TagData);
    }
}
