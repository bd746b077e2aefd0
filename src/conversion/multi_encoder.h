#pragma once

#include "engine/effect_chain.h"
#include "engine/queries/encoder_descriptor.h"
#include "naming/file_naming.h"

// One kind of output: its encoder with the settings, the effects before it, and the names.
struct ZKTMultiEncEntry {
    XStr encoder;
    QXEncoderArgs encoderArgsV2;
    ZKTFileNaming fileNaming;
    DSPChain dspEffects;

    // Null for an encoder that this program does not have.
    const QXEncoderDesc *encoderDesc() const { return QXEncoderDesc::findEncoder(encoder); }
    XStr outputExtension() const;   // with its dot
    void updateNamingVariables();   // what the names may say about the encoder and the effects
};

// Several outputs of one source, kept in one option string.
class ZKTMultiEncConfig
{
public:
    std::vector<ZKTMultiEncEntry> entries;

    static ZKTMultiEncConfig fromString(const XStr &text);
    XStr toString() const;

private:
    struct StoredEntry {
        XStr Encoder;
        XStr Options;
        XStr Effects;
    };
    static StoredEntry Store(const ZKTMultiEncEntry &entry);
    static ZKTMultiEncEntry Restore(const XStr &encoder, const StoredEntry &stored);

    std::vector<StoredEntry> notOffered_;   // of hidden and unknown encoders: they stay in the text
};
