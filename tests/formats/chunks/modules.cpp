/*
 * Supplies the module tables for these tests, with a fake MP3 encoder and decoder ahead of the
 * shared modules. Both pass their data through Scramble, so the decoder restores exactly what the
 * encoder was given, and tests can compare MP3 in Wave files byte by byte.
 */
#include "apps/shared/modules.h"
#include "engine/bases/decoder.h"
#include "engine/bases/encoder.h"

namespace
{

// Fakes of the MP3 encoder and decoder. Their data are not MPEG audio, so only this decoder can read the
// encoder's output.
void Scramble(const uint8_t *data, size_t size, XMem &out)
{
    // Applying the same XOR twice restores each byte: 0x0F becomes 0x5A and then 0x0F again. The
    // data must not lie within the output, which is overwritten first.
    out.assign(data, data + size);
    for (uint8_t &byte : out)
        byte ^= 0x55;
}

class PacketEncoder : public clEncoder
{
protected:
    const EncoderDescription &Describe() const override
    {
        static constexpr EncoderDescription about = {L".mp3"};
        return about;
    }
    bool CanEncodeToMemory() const override { return true; }
    bool Begin(STQxEncoderFluid &) override { return true; }
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override
    {
        Scramble(audio.Data(), audio.Used, packet_);
        // The block only points into packet_, so it is valid until the next call.
        block.Data = packet_.data();
        return true;
    }
    bool End(STQxEncoderFluid &) override { return true; }
    int64_t EstimateFileSize(const XListElementValue &, const STQxAudioInfo &, int64_t milliseconds) override
    {
        // 44100 frames of 4 bytes per second, whatever the options say.
        return 176400 * milliseconds / 1000;
    }

private:
    XMem packet_;
};

// Reads no files of its own, so opening, decoding and seeking all fail. It only converts packets
// that are handed to it.
class PacketDecoder : public clDecoder
{
protected:
    const DecoderDescription &Describe() const override
    {
        static constexpr FileType decodes[] = {{L".mp3", L"MP3"}};
        static constexpr DecoderDescription about = {L"", decodes, {}, nullptr, nullptr, {}, {}};
        return about;
    }
    bool ReadHeader() override { return false; }
    bool Decode(STQxAudioBlock &) override { return false; }
    bool Seek(int64_t) override { return false; }
    bool DecodesPackets() const override { return true; }
    // On entry the block holds a packet, on return the samples. The length stays, as scrambling
    // does not change it.
    bool DecodePacket(STQxAudioBlock &block) override
    {
        Scramble(block.Data, block.Length, samples_);
        block.Data = samples_.data();
        stream_.Format.SetPCM(2, 44100, 16);
        return true;
    }

private:
    XMem samples_;
};

}   // namespace

const ModuleTables &BuiltInModules()
{
    static const ModuleTables tables = [] {
        ModuleTables modules = SharedModules();
        // A search that takes the first match finds the fake before any shared module.
        modules.Decoders.insert(modules.Decoders.begin(), Decoder<PacketDecoder>(L"MP3"));
        modules.Encoders.insert(modules.Encoders.begin(), Encoder<PacketEncoder>(L"mp3 (Lame)"));
        return modules;
    }();
    return tables;
}
