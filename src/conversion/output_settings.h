#pragma once

#include "engine/effect_chain.h"
#include "engine/queries/encoder_descriptor.h"
#include "naming/file_naming.h"

// One kind of output: an encoder with its settings, the effects, and the naming of the files.
struct ZKTMultiEncEntry {
    XStr encoder;
    QXEncoderArgs encoderArgsV2;
    ZKTFileNaming fileNaming;
    DSPChain dspEffects;

    // Null for an encoder that this program does not have.
    const QXEncoderDesc *encoderDesc() const { return QXEncoderDesc::findEncoder(encoder); }
    bool writesIntoFolder() const { return !encoderDesc() || !encoderDesc()->disableConvertToFolder; }
    XStr outputExtension() const;   // with its dot
    void updateNamingVariables();   // copies the values that naming patterns can use
    // Returns the pattern that names the written files, or those that a task moves. Empty if none does.
    XStr namingPattern() const;
    bool hasEffect(std::wstring_view property) const;   // with this property
    bool writesNamedPlaylist() const;                   // as a user puts together, not one for each album
    // Explains why an effect can't reach the folder for its playlist. Empty if it can.
    XStr explainMissingPlaylistFolder() const;
    // Returns the size of the file with its pictures; 0: unknown.
    int64_t estimateSize(QXEncoderInstance &instance, const QXMediaFileInfo &info) const;
};

bool WritesNamedPlaylist(const ChainEffect &effect);

// Several outputs of one source, stored in one option string.
class ZKTMultiEncConfig
{
public:
    std::vector<ZKTMultiEncEntry> entries;

    static ZKTMultiEncConfig fromString(const XStr &text);
    XStr toString() const;
    // Returns the settings and the effects of all entries in a stored text, also those of unavailable
    // encoders.
    static XStrList nestedOptions(const XListElementValue &stored);

private:
    struct StoredEntry {
        XStr Encoder;
        XStr Options;
        XStr Effects;
    };
    static std::vector<StoredEntry> storedEntries(const XListElementValue &options);
    static StoredEntry store(const ZKTMultiEncEntry &entry);
    static ZKTMultiEncEntry restore(const XStr &encoder, const StoredEntry &stored);

    std::vector<StoredEntry> unavailable_;   // entries of unknown encoders; toString keeps them
};
