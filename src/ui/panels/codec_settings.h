#pragma once

#include "ui/toolkit/options_window.h"

class ZKTCodecOptions;

struct CodecPanelParts {
    bool showEncoders = true;
    bool showDecodingOptions = true;   // and the list of decoders
    bool showTaggingOptions = true;
    bool showCodecList = true;
};

// Shows the options that codecs publish, followed by the lists of installed encoders and decoders.
class ZKTConfigPanelCodecs : public QXPanelCommit
{
public:
    explicit ZKTConfigPanelCodecs(CodecPanelParts parts = {});
    void panelCommit() override;

private:
    ZKTCodecOptions *options_;
};
