#pragma once

#include "engine/bases/encoder.h"

// The base of the tasks that work on the source file itself. All is done when the conversion begins; no audio
// is decoded for them.
class clEncoder_TagOnly : public clEncoder
{
protected:
    const EncoderDescription &Describe() const override
    {
        static constexpr std::wstring_view flags[] = {
            Property::SendRawUnCompressed, Property::DisableSameFolder, Property::DisableConvertToFolder};
        static constexpr EncoderDescription about = {.Extension = L".IGNORE", .Flags = flags};
        return about;
    }
    bool Encode(XAudioBlock &, STQxAudioBlock &) override { return true; }
    bool End(STQxEncoderFluid &) override { return true; }
};
