/*
 * Translates between one option string and a list of outputs, and answers questions about a single
 * output, such as its extension or estimated size. Reading goes through storedEntries, which
 * splits the text into numbered entries, and then restore, which undoes one level of quoting and
 * fills the settings. Writing goes the opposite way through store and toString. Entries without a
 * usable encoder stay in their stored form, still escaped, and are written back as they were.
 */
#include "conversion/output_settings.h"

#include "core/files/files.h"
#include "tagging/rules.h"

#include <algorithm>

namespace
{

// Option strings are nested: at each level, a different mark replaces the double quotes within values.
constexpr std::wstring_view QuoteMark = L"{mqt}";
// Stands before each frontendData key in the stored options. store adds it and restore cuts it
// off, so both must use the same text.
constexpr std::wstring_view FrontendPrefix = L"encoder-private-";

XStr EscapeQuotes(XStr text)
{
    return HideQuotes(std::move(text), QuoteMark);
}

XStr UnescapeQuotes(XStr text)
{
    return ShowQuotes(std::move(text), QuoteMark);
}

// An encoder is stored as "name=settings".
XStr SettingsOf(const XStr &encoder)
{
    // Positions count from 1. In "abc=-V2" the mark is at 4, so the settings start at 5 and
    // fromString takes the 3 characters before it as the name. The cut comes before the quotes are
    // restored.
    return UnescapeQuotes(encoder.Mid(encoder.FindChar(L'=') + 1));
}

void StoreNaming(const ZKTFileNaming &naming, XListElementValue &options)
{
    if (naming.fileNamingType == ZKTFileNaming::Parent)
        options.Add(L"parentnaming");
    // Neither kind has a folder of its own. SameFolder leaves no option at all, and RestoreNaming
    // turns that into a default ZKTFileNaming.
    if (naming.fileNamingType == ZKTFileNaming::Parent || naming.fileNamingType == ZKTFileNaming::SameFolder)
        return;
    if (naming.destination) {
        options.Add(L"tofolder", naming.destination->url());
        // The URL is stored in any case. The bookmark and the readable name are added only where
        // the URL alone can't bring the location back.
        if (!naming.destination->canStoreAsURL()) {
            options.AddBinary(L"tofolderbookmark", naming.destination->bookmark());
            options.Add(L"tofolderfriendly", naming.destination->friendlyName());
        }
    }
    // The pattern is stored in addition to the folder. RestoreNaming reads it only after it has
    // found a folder or a bookmark.
    if (naming.fileNamingType == ZKTFileNaming::Dynamic)
        options.Add(L"dynamic", naming.dynamicFormat);
}

ZKTFileNaming RestoreNaming(const XListElementValue &options)
{
    // This mark wins over any folder options in the same text.
    if (options.Contains(L"parentnaming")) {
        ZKTFileNaming naming = ZKTFileNaming::namingSameFolder();
        naming.fileNamingType = ZKTFileNaming::Parent;
        return naming;
    }
    ZKTFileNaming naming;
    const XStr folder = options.Value(L"tofolder");
    XMem bookmark;
    options.BinaryValue(L"tofolderbookmark", bookmark);
    // Either of the two is enough to describe a destination.
    if (folder.IsEmpty() && bookmark.empty())
        return naming;
    naming.destination =
        ZKTLocationDescriptor::withBookmark(bookmark, options.Value(L"tofolderfriendly"), folder);
    // With a folder, the presence of a pattern alone tells Dynamic from SingleFolder, so no
    // separate type is stored.
    naming.fileNamingType = ZKTFileNaming::SingleFolder;
    if (options.GetValue(L"dynamic", naming.dynamicFormat))
        naming.fileNamingType = ZKTFileNaming::Dynamic;
    return naming;
}

}   // namespace

XStr ZKTMultiEncEntry::outputExtension() const
{
    // An extension in the settings takes precedence over that of the encoder. Either may lack the
    // dot: "mp3" becomes ".mp3", while ".mp3" and an empty text stay as they are.
    XStr extension = encoderArgsV2.customFormatExt;
    if (extension.IsEmpty() && encoderDesc())
        extension = encoderDesc()->formatExtension;
    return extension.IsEmpty() || extension.StartsWith(L".") ? extension : L"." + extension;
}

void ZKTMultiEncEntry::updateNamingVariables()
{
    // These are copies. After a change to the encoder, its settings or the effects, they are
    // outdated until this method runs again.
    fileNaming.encoderName = encoder;
    fileNaming.encoderExtra = encoderArgsV2.strArgs;
    fileNaming.encoderExtension = outputExtension();
    fileNaming.dspEffectsString = WriteDSPChain(dspEffects);
}

XStr ZKTMultiEncEntry::namingPattern() const
{
    // An encoder that doesn't write into a folder has its pattern in its own settings, so its
    // module is asked: the settings go in as Text1, the pattern comes back in Text2.
    if (writesIntoFolder())
        return fileNaming.fileNamingType == ZKTFileNaming::Dynamic ? fileNaming.dynamicFormat : XStr();
    clQxEncoder module;
    STModuleValue value;
    value.Text1 = encoderArgsV2.strArgs;
    return LoadEncoder(encoder, module, {}) && module.Get(Property::NewPathPattern, value) ? value.Text2
                                                                                           : XStr();
}

bool WritesNamedPlaylist(const ChainEffect &effect)
{
    // A "[" marks a name that can differ between albums. "mix.m3u" counts as one named playlist,
    // "[album].m3u" doesn't.
    const XStr name = XListElementValue(effect.Options).Value(L"filename");
    return GetEffectProperty(effect, Property::WritesForWholeBatch) && !name.IsEmpty() &&
           !name.Contains(L"[");
}

bool ZKTMultiEncEntry::writesNamedPlaylist() const
{
    return std::ranges::any_of(dspEffects, WritesNamedPlaylist);
}

bool ZKTMultiEncEntry::hasEffect(std::wstring_view property) const
{
    return std::ranges::any_of(dspEffects, [&](const ChainEffect &effect) {
        // An empty answer counts too; what matters is that the effect answers at all.
        return GetEffectProperty(effect, property).has_value();
    });
}

XStr ZKTMultiEncEntry::explainMissingPlaylistFolder() const
{
    if (!encoderDesc() || !writesIntoFolder())   // without new songs, there is no playlist
        return {};
    for (const ChainEffect &effect : dspEffects)
        if (const std::optional<XStr> reason = GetEffectProperty(effect, Property::LacksPlaylistFolder))
            return *reason;
    return {};
}

// Pictures can be larger than the audio.
int64_t ZKTMultiEncEntry::estimateSize(QXEncoderInstance &instance, const QXMediaFileInfo &info) const
{
    const int64_t size = instance.estimateOutputSizeFor(info, encoderArgsV2.strArgs);
    int64_t pictureSize = info.pictureSize;
    // The effects are followed in their order, each starting from the picture size that the
    // previous one left. An imported picture replaces that size, but only if its file has
    // contents.
    for (const ChainEffect &effect : dspEffects)
        if (effect.Path == L"ID Tag Processing") {
            const XListElementValue rules(effect.Options);
            const int64_t importedSize = GetFileSize(GetImportedArtPath(info.IDTags, rules, info.url));
            pictureSize = EstimateArtworkSize(importedSize > 0 ? importedSize : pictureSize, rules);
        }
    // 0 means unknown and must stay 0. Otherwise a picture of 500000 bytes would pass for the size
    // of the whole file.
    return size ? size + pictureSize : size;
}

std::vector<ZKTMultiEncConfig::StoredEntry> ZKTMultiEncConfig::storedEntries(const XListElementValue &options)
{
    std::vector<StoredEntry> entries;
    StoredEntry entry;
    // Numbers start at 1 and the first gap ends the list: of enc1, enc2 and enc4, only two entries
    // are read. Options and Effects are assigned anew in each round, so nothing is left over from
    // the entry before.
    for (int number = 1; options.GetValue(XStr::Printf(L"enc%d", number), entry.Encoder); ++number) {
        entry.Options = options.Value(XStr::Printf(L"encMopt%d", number));
        entry.Effects = options.Value(XStr::Printf(L"encDSP%d", number));
        entries.push_back(entry);
    }
    return entries;
}

XStrList ZKTMultiEncConfig::nestedOptions(const XListElementValue &stored)
{
    XStrList texts;
    // Adds two texts for each entry, first the settings, then the effects. The encoder isn't
    // looked up.
    for (const StoredEntry &entry : storedEntries(stored)) {
        texts.Add(SettingsOf(entry.Encoder));
        texts.Add(UnescapeQuotes(entry.Effects));
    }
    return texts;
}

ZKTMultiEncConfig ZKTMultiEncConfig::fromString(const XStr &text)
{
    ZKTMultiEncConfig config;
    for (const StoredEntry &stored : storedEntries(XListElementValue(text))) {
        // The name ends before the first "=". It is needed in plain form for the lookup, while the
        // stored entry itself stays escaped for unavailable_.
        const XStr name = UnescapeQuotes(stored.Encoder.Left(stored.Encoder.FindChar(L'=') - 1));
        // One that the user has hidden from the lists is still used.
        if (const QXEncoderDesc *const encoder = QXEncoderDesc::findEncoder(name);
            encoder && !encoder->isSpecialPurpose)
            config.entries.push_back(restore(name, stored));
        else
            config.unavailable_.push_back(stored);
    }
    return config;
}

ZKTMultiEncEntry ZKTMultiEncConfig::restore(const XStr &encoder, const StoredEntry &stored)
{
    const XListElementValue options(UnescapeQuotes(stored.Options));
    ZKTMultiEncEntry entry;
    entry.encoder = encoder;
    entry.encoderArgsV2.strArgs = SettingsOf(stored.Encoder);
    entry.encoderArgsV2.customFormatExt = options.Value(L"customFormatExt");
    // The prefix has 16 characters and positions count from 1, so the key starts at 17.
    for (const auto &[name, value] : options)
        if (name.StartsWith(FrontendPrefix))
            entry.encoderArgsV2.frontendData[name.Mid(static_cast<int64_t>(FrontendPrefix.size()) + 1)] =
                value;
    entry.fileNaming = RestoreNaming(options);
    entry.dspEffects = ParseDSPChain(UnescapeQuotes(stored.Effects));
    // This must come last, since it copies the encoder, settings, extension and effects set above.
    entry.updateNamingVariables();
    return entry;
}

ZKTMultiEncConfig::StoredEntry ZKTMultiEncConfig::store(const ZKTMultiEncEntry &entry)
{
    XListElementValue options;
    if (!entry.encoderArgsV2.customFormatExt.IsEmpty())
        options.Add(L"customFormatExt", entry.encoderArgsV2.customFormatExt);
    for (const auto &[key, value] : entry.encoderArgsV2.frontendData)
        options.Add(XStr(FrontendPrefix) + key, value);
    StoreNaming(entry.fileNaming, options);
    // Each part is escaped once as a whole, because toString puts it into quotes again. A plain
    // quote inside would end the outer value too early.
    return {EscapeQuotes(entry.encoder + L"=" + entry.encoderArgsV2.strArgs),
            EscapeQuotes(options.ToCommandLine()), EscapeQuotes(WriteDSPChain(entry.dspEffects))};
}

XStr ZKTMultiEncConfig::toString() const
{
    XListElementValue options;
    // Entries are numbered anew without gaps, as storedEntries stops at the first one. Unavailable
    // entries move behind the others: if enc1 is unknown and enc2 is known, they swap numbers.
    int number = 0;
    const auto add = [&](const StoredEntry &entry) {
        options.Add(XStr::Printf(L"enc%d", ++number), entry.Encoder);
        if (!entry.Options.IsEmpty())
            options.Add(XStr::Printf(L"encMopt%d", number), entry.Options);
        if (!entry.Effects.IsEmpty())
            options.Add(XStr::Printf(L"encDSP%d", number), entry.Effects);
    };
    for (const ZKTMultiEncEntry &entry : entries)
        add(store(entry));
    for (const StoredEntry &entry : unavailable_)
        add(entry);
    return options.ToCommandLine();
}
