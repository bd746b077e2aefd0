#pragma once

#include "engine/effect_chain.h"
#include "engine/module_handle.h"
#include "tags/tag.h"

#include <optional>

// LoadByName and Load select a module by its name, and Create then creates it. The functions
// LoadDecoderForFile, LoadEncoder and LoadDSP do both.

class clQxDecoder : public ModuleHandle<DecoderModule>
{
public:
    // With an extension or content type, a later CreateForFile for that type uses this decoder without a
    // search.
    bool LoadByName(std::wstring_view name, const XStr &extension = {});
    // Creates the first decoder that lists the file's extension. With isContentType, the path is a content
    // type instead, such as "audio/flac". If the handle already has a decoder for this type, that one is
    // created again without a search. For a URL whose extension no decoder lists, the server is asked for the
    // content type.
    bool CreateForFile(const XStr &path, const STNStdReport &report, bool isContentType = false);
    const XStr &GetMatchedExtension() const { return extension_; }

    bool Open(STDecoderOpenRequest &request) { return Call("Open", &DecoderModule::Open, request); }
    bool Close(STQxEncoderFluid *conversion = nullptr)
    {
        return Call("Close", &DecoderModule::Close, conversion);
    }
    bool DecodeBlock(STQxAudioBlock &block)
    {
        return Call("DecodeBlock", &DecoderModule::DecodeBlock, block);
    }
    bool SetPosition(int64_t frame) { return Call("SetPosition", &DecoderModule::SetPosition, frame); }
    bool DeleteATag(const XStr &path, const XStrList &names)
    {
        return Call("DeleteATag", &DecoderModule::DeleteATag, path, names);
    }
    std::optional<NTag> ReadTags(const XStr &path);   // nothing if the file can't be read
    // Writes tags to a file of the decoder's format, whatever its extension. Other tags of the file are kept.
    bool WriteTags(const XStr &path, const NTag &tags) { return WriteTags(path, tags.ToRaw()); }
    bool WriteTags(const XStr &path, const XMem &blob);

private:
    bool CreateForAddress(const XStr &url, const STNStdReport &report);
    bool CreateForType(const XStr &type, const STNStdReport &report, bool isContentType);
    bool Lists(const XStr &type, bool isContentType);

    XStr extension_;
};

class clQxEncoder : public ModuleHandle<EncoderModule>
{
public:
    bool Load(std::wstring_view name);   // ignores case and apostrophes

    bool BeginConversion(STQxEncoderFluid &conversion)
    {
        return Call("BeginConversion", &EncoderModule::BeginConversion, conversion);
    }
    bool EncodeBlock(STQxAudioBlock &block)
    {
        return Call("EncodeBlock", &EncoderModule::EncodeBlock, block);
    }
    bool EndConversion(STQxEncoderFluid &conversion, bool &writeTags)
    {
        return Call("EndConversion", &EncoderModule::EndConversion, conversion, writeTags);
    }
};

class clQxDSP : public ModuleHandle<DSPModule>
{
public:
    bool LoadByName(std::wstring_view name);   // or the path of a plug-in
    bool Create(const STNStdReport &report);

    bool BeginConversion(STQxEncoderFluid &conversion, const XStr &options)
    {
        return Call("BeginConversion", &DSPModule::BeginConversion, conversion, options);
    }
    bool PassAudioBlock(STQxAudioBlock &block)
    {
        return Call("PassAudioBlock", &DSPModule::PassAudioBlock, block);
    }
    bool EndConversion(STQxEncoderFluid &conversion)
    {
        return Call("EndConversion", &DSPModule::EndConversion, conversion);
    }
    bool AfterConversion(STQxEncoderFluid &conversion)
    {
        return Call("AfterConversion", &DSPModule::AfterConversion, conversion);
    }
    bool PassNonLive(const XStr &renderedFile, STQxAudioInfo &info, const XStr &options,
                     const XStr &quitEvent)
    {
        return Call("PassNonLive", &DSPModule::PassNonLive, renderedFile, info, options, quitEvent);
    }

private:
    XStr plugIn_;
};

bool LoadDecoderForFile(const XStr &path, clQxDecoder &decoder, const STNStdReport &report,
                        bool isContentType = false);
// As LoadDecoderForFile, for a file that this encoder has written. The user may have typed any extension.
bool LoadDecoderForOutput(const XStr &path, std::wstring_view encoder, clQxDecoder &decoder);
bool LoadEncoder(std::wstring_view name, clQxEncoder &encoder, const STNStdReport &report);
bool LoadDSP(std::wstring_view name, clQxDSP &effect, const STNStdReport &report);
// Gets a property of an effect with its options, and returns Text2 of the result. No value if the effect is
// not installed or doesn't have the property.
std::optional<XStr> GetEffectProperty(const ChainEffect &effect, std::wstring_view property);
XStr GetEncoderExtension(std::wstring_view name);
// The codec and version that an encoder uses, by its exact name. Empty if the encoder uses no codec.
XStr GetComponentVersion(std::wstring_view name);

// Sorted by code point.
XStrList ListDecoderNames();
XStrList ListEncoderNames();
XStrList ListDSPNames();

// The file types for file dialogs. A filter is the text to show, a carriage return, and the patterns
// separated by ";".
struct DecodableTypes {
    XStrList Extensions;
    XStrList Descriptions;
    XStrList Filters;
};
DecodableTypes ListDecodableTypes(bool allFilesFilter);
