/*
 * Adapts a file's layout and frames to the input of the codec library: one configuration for the
 * decoder, then one packet per frame.
 */
#include "formats/ape/old_frames.h"

#include "core/byte_order.h"

std::unique_ptr<FrameDecoder> OpenOldApeDecoder(const ApeFileLayout &layout)
{
    XMem configuration;
    for (const int value : {layout.Version, layout.Format.Level, int(layout.Flags)})
        AppendLittleEndian(configuration, value, 2);
    const ApeFormat &format = layout.Format;
    return OpenFrameDecoder(FrameCodec::MonkeysAudio, configuration,
                            {int(format.SampleRate), format.Channels, format.BitsPerSample});
}

XMem MakeOldApePacket(const ApeFileLayout &layout, size_t frame, const ApeFrameGroups &groups,
                      const XMem &bytes)
{
    const bool countsBits = !layout.FirstBits.empty();
    XMem packet;
    AppendLittleEndian(packet, layout.BlocksOf(frame));
    // The library gets the start of the frame in bits if the layout has FirstBits, otherwise in
    // bytes. Skip 2 and first bit 5 give 21.
    AppendLittleEndian(packet, countsBits ? 8 * groups.Skip + layout.FirstBits[frame] : groups.Skip);
    packet.insert(packet.end(), bytes.begin(), bytes.end());
    return packet;
}
