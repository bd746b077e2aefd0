/*
 * Finds decoders, encoders and effects in the tables of BuiltInModules and creates them, for the
 * handle classes and the free functions around them. A handle first chooses a table record, then
 * creates the module, and only then reads its properties. For a file type, decoders are created
 * one after the other and asked what they list; the type that matched is remembered for the next
 * file. Encoders and effects are found by name. The queries at the end use short-lived handles
 * with an empty report.
 */
#include "engine/module_lookup.h"

#include "core/files/paths.h"
#include "engine/listed_types.h"
#include "engine/trace.h"
#include "net/media_file.h"
#include "net/media_types.h"

#include <map>

namespace
{

// The records may differ in type from table to table; they only need a Name. Sorting follows the
// last table, so that encoders and tasks end up in one order.
template <class... Tables>
XStrList SortedNames(const Tables &...tables)
{
    XStrList names;
    const auto add = [&](const auto &records) {
        for (const auto &record : records)
            names.Add(record.Name);
    };
    (add(tables), ...);
    names.Sort();
    return names;
}

// Encoders come before tasks, so an encoder wins if both have the name. Only the record's name
// loses its apostrophes: "LEncoder" finds "L'Encoder" in this mode, but a name passed with an
// apostrophe finds nothing.
const STEncoderModule *FindEncoder(std::wstring_view name, bool withoutApostrophes)
{
    const ModuleTables &tables = BuiltInModules();
    for (const auto *records : {&tables.Encoders, &tables.Tasks}) {
        for (const STEncoderModule &record : *records) {
            XStr known = record.Name;
            if (withoutApostrophes)
                known.Replace(L"'", L"");
            if (known.Equals(name, true))
                return &record;
        }
    }
    return nullptr;
}

XStr JoinPatterns(const XStrList &extensions, const wchar_t *separator)
{
    XStrList patterns;
    for (const XStr &extension : extensions)
        patterns.Add(L"*" + extension);
    return patterns.Join(separator);
}

// Compares without case first, so that users see a sorted list.
struct ByDescription {
    bool operator()(const XStr &a, const XStr &b) const
    {
        // Descriptions that are equal without case go on to the second comparison. Otherwise the
        // map in ListDecodableTypes would merge them under one key.
        const int order = XStr::Compare(a, b, 0, true);
        return order ? order < 0 : a < b;
    }
};

}   // namespace

bool clQxDecoder::LoadByName(std::wstring_view name, const XStr &extension)
{
    // Clearing both first means that a failed search leaves neither a module nor a type that
    // CreateForType would take for a match.
    Choose(nullptr);
    extension_.Clear();
    for (const STDecoderModule &record : BuiltInModules().Decoders) {
        if (name == record.Name) {
            Choose(&record);
            extension_ = extension;
            return true;
        }
    }
    return false;
}

bool clQxDecoder::CreateForFile(const XStr &path, const STNStdReport &report, bool isContentType)
{
    if (XMediaFile::IsURL(path))
        return CreateForAddress(path, report);
    return CreateForType(isContentType ? path : GetFileExtension(path), report, isContentType);
}

bool clQxDecoder::CreateForAddress(const XStr &url, const STNStdReport &report)
{
    // The MPEG audio decoder also reads playlists of streams.
    const auto createForPlaylist = [&](const XStr &contentType) {
        // The decoder is looked up by content type here, so "audio/mpeg" is also what
        // GetMatchedExtension returns for a playlist.
        return GetPlaylistKind(url, contentType) != PlaylistKind::None &&
               CreateForType(L"audio/mpeg", report, true);
    };
    // Both attempts need only the text of the URL. The connection below is opened only if they
    // fail.
    if (createForPlaylist({}) || CreateForType(GetURLExtension(url), report, false))
        return true;
    XMediaFile file;
    if (!file.Open(url)) {
        StdReportError(file.DescribeOpenFailure(), report, "LoadDecoderForFile");
        return false;
    }
    return createForPlaylist(file.ContentType()) || CreateForType(file.ContentType(), report, true);
}

bool clQxDecoder::CreateForType(const XStr &type, const STNStdReport &report, bool isContentType)
{
    Destroy();
    // An empty type must not get here, since it would equal the empty extension_ of a handle
    // without a match. If Create fails for a remembered type, no other decoder is tried.
    if (!type.IsEmpty() && type.Equals(extension_, true))
        return Create(report);
    for (const STDecoderModule &record : BuiltInModules().Decoders) {
        Choose(&record);
        // A decoder can be asked for its types only once it is created. The first match in table
        // order wins.
        if (Create(report) && Lists(type, isContentType)) {
            extension_ = type;
            return true;
        }
    }
    Choose(nullptr);
    extension_.Clear();
    return false;
}

bool clQxDecoder::Lists(const XStr &type, bool isContentType)
{
    // The list has no count: it ends at the first index for which Get fails or returns an empty
    // text. An empty type therefore never matches.
    for (uint32_t index = 0;; ++index) {
        STModuleValue value;
        value.Index = index;
        if (!Get(isContentType ? Property::StreamingDecodes : Property::Decodes, value) ||
            value.Text1.IsEmpty())
            return false;
        if (value.Text1.Equals(type, true))
            return true;
    }
}

std::optional<NTag> clQxDecoder::ReadTags(const XStr &path)
{
    STDecoderOpenRequest request;
    request.FileName = path;
    request.Flags = STDecoderOpenRequest::IDTags;
    // The tags count only if closing succeeds, too. Close isn't called after a failed Open.
    if (!Open(request) || !Close())
        return std::nullopt;
    NTag tags;
    tags.FromRaw(request.TagData);
    return tags;
}

bool clQxDecoder::WriteTags(const XStr &path, const XMem &blob)
{
    STModuleValue value;
    value.Text1 = path;
    value.Data = const_cast<uint8_t *>(blob.data());   // modules only read it
    value.Number = static_cast<uint32_t>(blob.size());
    // For this property, the result of Set does tell whether the tags were written.
    return Set(Property::IDTags, value);
}

bool clQxEncoder::Load(std::wstring_view name)
{
    const STEncoderModule *record = FindEncoder(name, false);
    // The exact spelling has priority over the one without apostrophes. If both searches fail,
    // this chooses null, and the empty name below reports it.
    Choose(record ? record : FindEncoder(name, true));
    return !GetName().IsEmpty();
}

bool clQxDSP::LoadByName(std::wstring_view name)
{
    Choose(nullptr);
    plugIn_.Clear();
    for (const PlugInHost &host : BuiltInModules().PlugInHosts) {
        // A prefix is enough here, so the result is true even for a plug-in that isn't installed;
        // Create finds that out. Prefixes are compared with case, the names of effects below
        // without.
        if (name.starts_with(host.Prefix)) {
            Choose(&host.Adapter);
            plugIn_ = name;
            return true;
        }
    }
    for (const STDSPModule &record : BuiltInModules().Effects) {
        if (WStrEqualNoCase(name, record.Name)) {
            Choose(&record);
            return true;
        }
    }
    return false;
}

bool clQxDSP::Create(const STNStdReport &report)
{
    // The adapter alone is no usable effect. If it rejects the plug-in, it is destroyed, so that
    // IsCreated returns false.
    if (ModuleHandle::Create(report) && !plugIn_.IsEmpty() && !Set(Property::PlugIn, plugIn_))
        Destroy();
    return IsCreated();
}

bool LoadDecoderForFile(const XStr &path, clQxDecoder &decoder, const STNStdReport &report,
                        bool isContentType)
{
    return decoder.CreateForFile(path, report, isContentType);
}

bool LoadEncoder(std::wstring_view name, clQxEncoder &encoder, const STNStdReport &report)
{
    // The trace needs a name: a temporary would end before the encoder is loaded and created.
    const EntryTrace trace(report, "LoadEncoder");
    return encoder.Load(name) && encoder.Create(report);
}

bool LoadDSP(std::wstring_view name, clQxDSP &effect, const STNStdReport &report)
{
    const EntryTrace trace(report, "LoadDSP");
    return effect.LoadByName(name) && effect.Create(report);
}

std::optional<XStr> GetEffectProperty(const ChainEffect &effect, std::wstring_view property)
{
    clQxDSP module;
    STModuleValue value;
    value.Text1 = effect.Options;
    // The options go in through Text1 and the answer comes back in Text2. An empty answer is still
    // a value, unlike a failure.
    if (module.LoadByName(effect.Path) && module.Create({}) && module.Get(property, value))
        return value.Text2;
    return std::nullopt;
}

bool LoadDecoderForOutput(const XStr &path, std::wstring_view encoder, clQxDecoder &decoder)
{
    // For "song.v2" and an encoder with ".flac", the second attempt looks for a decoder for
    // "song.v2.flac". Only the extension matters here; the file isn't opened.
    return LoadDecoderForFile(path, decoder, {}) ||
           LoadDecoderForFile(path + GetEncoderExtension(encoder), decoder, {});
}

XStr GetEncoderExtension(std::wstring_view name)
{
    clQxEncoder encoder;
    return LoadEncoder(name, encoder, {}) ? encoder.GetText(Property::Extension) : XStr();
}

XStr GetComponentVersion(std::wstring_view name)
{
    clQxEncoder encoder;
    // Load also accepts another case or missing apostrophes, so the comparison is what makes the
    // name exact.
    return LoadEncoder(name, encoder, {}) && encoder.GetName() == name
               ? encoder.GetText(Property::ComponentVersion)
               : XStr();
}

XStrList ListDecoderNames()
{
    return SortedNames(BuiltInModules().Decoders);
}
XStrList ListEncoderNames()
{
    return SortedNames(BuiltInModules().Encoders, BuiltInModules().Tasks);
}
XStrList ListDSPNames()
{
    return SortedNames(BuiltInModules().Effects);
}

DecodableTypes ListDecodableTypes(bool allFilesFilter)
{
    DecodableTypes types;
    // Collects the extensions of all decoders by description, so that a type which several of them
    // list gets one filter. The order of the map is the order of the filters.
    std::map<XStr, XStrList, ByDescription> extensionsOf;
    for (const STDecoderModule &record : BuiltInModules().Decoders) {
        clQxDecoder decoder;
        if (!decoder.LoadByName(record.Name) || !decoder.Create({}) || decoder.Has(Property::Unlisted))
            continue;
        for (const ListedType &type : ListTypes(decoder)) {
            types.Extensions.Add(type.Extension);
            types.Descriptions.Add(type.Description);
            extensionsOf[type.Description].Add(type.Extension);
        }
    }
    // Added before the others, so that it is the first filter.
    if (allFilesFilter)
        types.Filters.Add(L"All Audio Files\r" + JoinPatterns(types.Extensions, L";"));
    // A description "Wave" with ".wav" and ".wave" becomes "Wave  (*.wav; *.wave)", a carriage
    // return and "*.wav;*.wave".
    for (const auto &[description, extensions] : extensionsOf)
        types.Filters.Add(description + L"  (" + JoinPatterns(extensions, L"; ") + L")\r" +
                          JoinPatterns(extensions, L";"));
    return types;
}
