#include "apps/shared/modules.h"

#include "effects/format/resample.h"
#include "effects/tags/id_tag_processing.h"
#include "formats/aiff/decoder.h"
#include "formats/aiff/encoder.h"
#include "formats/ape/decoder.h"
#include "formats/ape/encoder.h"
#include "formats/cli/aac_encoders.h"
#include "formats/cli/dsd_encoder.h"
#include "formats/dsd/decoder.h"
#include "formats/flac/decoder.h"
#include "formats/flac/encoder.h"
#include "formats/m4a/decoder.h"
#include "formats/m4a/encoder.h"
#include "formats/mp3/decoder.h"
#include "formats/mp3/encoder.h"
#include "formats/musepack/decoder.h"
#include "formats/opus/decoder.h"
#include "formats/opus/encoder.h"
#include "formats/vorbis/decoder.h"
#include "formats/vorbis/encoder.h"
#include "formats/wave/decoder.h"
#include "formats/wave/encoder.h"
#include "formats/wave64/decoder.h"
#include "formats/wave64/encoder.h"
#include "formats/wavpack/decoder.h"
#include "formats/wavpack/encoder.h"
#include "tasks/arrange_audio.h"
#include "tasks/channel_split.h"
#include "tasks/cue/cue_encoder.h"
#include "tasks/cue/cue_image.h"
#include "tasks/id_tag_update.h"
#include "tasks/length_split.h"
#include "tasks/multi_encoder.h"
#include "tasks/reports/audio_info.h"
#include "tasks/reports/calculate_crc.h"
#include "tasks/reports/show_results.h"
#include "tasks/tag_from_filename.h"
#include "tasks/test_conversion.h"

// Everything that both programs can read, write and do, on one page. To add a module, add its folder and a
// line here. The order counts: a file goes to the first decoder that lists its extension.

// clang-format off
ModuleTables SharedModules()
{
    ModuleTables tables;

    tables.Decoders = {
        Decoder<clDecoder_AIFF>(L"AIFF"),
        Decoder<clDecoder_FLAC>(L"FLAC"),
        Decoder<clDecoder_M4A>(L"M4A"),
        Decoder<clDecoder_MP3>(L"MP3-mpeg123"),
        Decoder<clDecoder_MPC>(L"Musepack"),
        Decoder<clDecoder_Vorbis>(L"Ogg Vorbis"),
        Decoder<clDecoder_Opus>(L"Opus"),
        Decoder<clDecoder_Wave>(L"Wave"),
        Decoder<clDecoder_Wave64>(L"Wave64"),
        Decoder<clDecoder_WavPack>(L"WavPack"),
        Decoder<clDecoder_DSD>(L"DSD-sacd"),
        Decoder<clDecoder_APE>(L"Monkey's Audio"),
    };

    tables.Encoders = {
        Encoder<clEncoder_LAME>(L"mp3 (Lame)"),
        Encoder<clEncoder_AIFF>(L"AIFF"),
        Encoder<clEncoder_ALAC>(L"Apple Lossless"),
        Encoder<clEncoder_FLAC>(L"FLAC"),
        Encoder<clEncoder_APE>(L"Monkey's Audio"),
        Encoder<clEncoder_Vorbis>(L"Ogg Vorbis"),
        Encoder<clEncoder_Opus>(L"Opus"),
        Encoder<clEncoder_Wave>(L"Wave"),
        Encoder<clEncoder_WavPack>(L"WavPack"),
        Encoder<clEncoder_MultiEncoder>(L"[Multi Encoder]"),
        Encoder<clEncoder_TestConversion>(L"Test Conversion"),
        Encoder<clEncoder_FDKAAC>(L"m4a FDK (AAC)"),
        Encoder<clEncoder_AppleAAC>(L"Apple AAC"),
        Encoder<clEncoder_DSD>(L"DSD"),
        Encoder<clEncoder_Wave64>(L"Wave64"),
    };

    tables.PseudoEncoders = {
        Encoder<clEncoder_ArrangeAudio>(L"[Arrange Audio]"),
        Encoder<clEncoder_AudioInfo>(L"[Audio Info]"),
        Encoder<clEncoder_CalcAudioCRC>(L"[Calculate Audio CRC]"),
        Encoder<clEncoder_ChannelSplit>(L"[Channel Split]"),
        Encoder<clEncoder_IDTagUpdate>(L"[ID Tag Update]"),
        Encoder<clEncoder_LengthSplit>(L"[Length Split]"),
        Encoder<clEncoder_TagFromFilename>(L"[Tag From Filename]"),
        Encoder<clEncoder_CUEImage>(L"[CUE Single File Image]"),
    };

    tables.Effects = {
        Effect<clDSP_IDTagProcessing>(L"ID Tag Processing"),
        Effect<clDSP_Resample>(L"Resample"),
        Effect<clDSP_AudioInfoShowResults>(L"_AudioInfoShowResults"),
        Effect<clDSP_CUEEncoder>(L"_CUEEncoder"),
        Effect<clDSP_CalcAudioCRCShowResults>(L"_CalcAudioCRCShowResults"),
    };

    return tables;
}
// clang-format on
