/*
 * Builds the lists from which the program gets its built-in decoders, encoders, tasks, effects and
 * plug-in hosts. The Decoder, Encoder and Effect templates turn a module class and a name into a
 * list entry, so the class must be declared at this point, which is why the headers of the modules
 * are included. SharedModules takes no input and keeps no state: it fills five lists in source
 * order and returns them by value. Which modules exist, how they are named and in which order they
 * stand is decided here, while their behaviour stays in their own classes.
 */
#include "apps/shared/modules.h"

#include "effects/actions/conditional_encoding.h"
#include "effects/actions/cpu_throttle.h"
#include "effects/actions/delete_source.h"
#include "effects/actions/failed_output.h"
#include "effects/actions/folder_images.h"
#include "effects/actions/play_sound.h"
#include "effects/actions/playlist_writer.h"
#include "effects/actions/run_external.h"
#include "effects/actions/source_attributes.h"
#include "effects/actions/verify_output.h"
#include "effects/filter/deemphasis.h"
#include "effects/filter/equalizer.h"
#include "effects/filter/karaoke.h"
#include "effects/filter/pass_filters.h"
#include "effects/format/bit_depth.h"
#include "effects/format/channel_count.h"
#include "effects/format/channel_mapper.h"
#include "effects/format/force_non_live.h"
#include "effects/format/hdcd.h"
#include "effects/format/resample.h"
#include "effects/level/compression.h"
#include "effects/level/fade.h"
#include "effects/level/replay_gain.h"
#include "effects/level/replay_gain_apply.h"
#include "effects/level/replay_gain_pass.h"
#include "effects/level/volume_normalize.h"
#include "effects/plugins/lv2/adapter.h"
#include "effects/plugins/vst/adapter.h"
#include "effects/tags/id_tag_processing.h"
#include "effects/time/cuts.h"
#include "effects/time/hidden_track_silence.h"
#include "effects/time/insert_audio.h"
#include "effects/time/loop.h"
#include "effects/time/minimum_length.h"
#include "effects/time/reverse.h"
#include "effects/time/silence_track_deletion.h"
#include "effects/time/speed.h"
#include "effects/time/trim_silence.h"
#include "effects/time/write_silence.h"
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

// All modules that both applications have. To add a module, add its folder and a line here. The order
// matters: a file is opened by the first decoder that lists its extension.

// clang-format off
ModuleTables SharedModules()
{
    // Each module is named here directly instead of registering itself. If a module's folder is
    // removed but its line stays, the build stops, and a module without a line is simply absent
    // from these tables.
    ModuleTables tables;

    // If two entries list the same extension, the lower one is passed over for it. A new decoder
    // at the end therefore leaves the choice for the extensions already covered as it is, while
    // one further up may take files away from the entries below it. The list is not in
    // alphabetical order, so sorting it could change which decoder opens a file.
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

    // The names need not match those of the decoders: the decoder is "MP3-mpeg123" but the encoder
    // "mp3 (Lame)", and "DSD-sacd" stands beside "DSD". Before changing a name, look for text that
    // repeats it. The example command that RunEntry prints in start_up.cpp has -convert_to=FLAC,
    // which is the spelling used here.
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

    // Tasks are made with the same Encoder template as the real output formats, so their classes
    // have to meet the same requirements. What sets them apart is the list they are in, not the
    // brackets in the name: "[Multi Encoder]" has brackets too but belongs to the encoders.
    tables.Tasks = {
        Encoder<clEncoder_ArrangeAudio>(L"[Arrange Audio]"),
        Encoder<clEncoder_AudioInfo>(L"[Audio Info]"),
        Encoder<clEncoder_CalcAudioCRC>(L"[Calculate Audio CRC]"),
        Encoder<clEncoder_ChannelSplit>(L"[Channel Split]"),
        Encoder<clEncoder_IDTagUpdate>(L"[ID Tag Update]"),
        Encoder<clEncoder_LengthSplit>(L"[Length Split]"),
        Encoder<clEncoder_ReplayGainBatch>(L"[ReplayGain]"),
        Encoder<clEncoder_TagFromFilename>(L"[Tag From Filename]"),
        Encoder<clEncoder_CUEImage>(L"[CUE Single File Image]"),
    };

    // The blank lines split the effects along the folders of their headers: format, level, filter,
    // time, tags and actions, and finally the effects that belong to tasks. Within the first six
    // groups the names are in alphabetical order, so a new effect goes to its place in the group
    // of its folder. The names in the last group start with an underscore, and three of them
    // repeat the name of a task class above, such as clDSP_ArrangeAudio and
    // clEncoder_ArrangeAudio.
    tables.Effects = {
        Effect<clDSP_BitDepth>(L"Bit Depth"),
        Effect<clDSP_ChannelCount>(L"Channel Count"),
        Effect<clDSP_ChannelMapper>(L"Channel Mapper"),
        Effect<clDSP_ForceNonLive>(L"Force Non-Live"),
        Effect<clDSP_HDCD>(L"HDCD"),
        Effect<clDSP_Resample>(L"Resample"),

        Effect<clDSP_DynamicRangeCompression>(L"Dynamic Range Compression"),
        Effect<clDSP_Fade>(L"Fade"),
        Effect<clDSP_ReplayGain>(L"ReplayGain"),
        Effect<clDSP_ReplayGainApply>(L"ReplayGain (Apply)"),
        Effect<clDSP_VolumeNormalize>(L"Volume Normalize"),

        Effect<clDSP_Deemphasis>(L"Audio CD - De-emphasis"),
        Effect<clDSP_Bandpass>(L"Bandpass Filter"),
        Effect<clDSP_GraphicEqualizer>(L"Graphic Equalizer"),
        Effect<clDSP_Highpass>(L"Highpass"),
        Effect<clDSP_Karaoke>(L"Karaoke (Voice, Instrument Removal)"),
        Effect<clDSP_Lowpass>(L"Lowpass"),

        Effect<clDSP_HiddenTrackSilence>(L"Audio CD - Hidden Track Silence Removal"),
        Effect<clDSP_RemoveGaps>(L"Audio CD - Remove Gaps"),
        Effect<clDSP_SilenceTrackDeletion>(L"Audio CD - Silence Track Deletion"),
        Effect<clDSP_Grabber>(L"Grabber"),
        Effect<clDSP_InsertAudio>(L"Insert Audio"),
        Effect<clDSP_Loop>(L"Loop"),
        Effect<clDSP_MaximumLength>(L"Maximum Length"),
        Effect<clDSP_MinimumLength>(L"Minimum Length"),
        Effect<clDSP_Reverse>(L"Reverse"),
        Effect<clDSP_Speed>(L"Speed"),
        Effect<clDSP_Trim>(L"Trim"),
        Effect<clDSP_TrimSilence>(L"Trim Silence"),
        Effect<clDSP_WriteSilence>(L"Write Silence"),

        Effect<clDSP_IDTagProcessing>(L"ID Tag Processing"),

        Effect<clDSP_CPUThrottle>(L"CPU Throttle"),
        Effect<clDSP_ConditionalEncoding>(L"Conditional Encoding"),
        Effect<clDSP_DeleteDestOnError>(L"Delete Destination File on Error"),
        Effect<clDSP_DeleteSourceFile>(L"Delete Source File"),
        Effect<clDSP_FolderJpgPreserve>(L"Folder.jpg Preserve"),
        Effect<clDSP_MoveDestOnError>(L"Move Destination File on Error"),
        Effect<clDSP_PlaySoundAfterConversion>(L"Play Sound After Conversion"),
        Effect<clDSP_PlaylistWriter>(L"Playlist Writer"),
        Effect<clDSP_PreserveSourceAttributes>(L"Preserve Source Attributes"),
        Effect<clDSP_RunExternal>(L"Run External"),
        Effect<clDSP_VerifyOutputIntegrity>(L"Verify Output Integrity"),

        Effect<clDSP_AudioInfoShowResults>(L"_AudioInfoShowResults"),
        Effect<clDSP_CUEEncoder>(L"_CUEEncoder"),
        Effect<clDSP_CalcAudioCRCShowResults>(L"_CalcAudioCRCShowResults"),
        Effect<clDSP_ArrangeAudio>(L"_ArrangeAudio"),
    };

    // An entry here stands for a whole plug-in standard, not for a single effect. Besides its
    // other duties a host supplies Kind and SelfTest, which InternalTests in start_up.cpp reads to
    // add a test for each host.
    tables.PlugInHosts = {LV2Host(), VSTHost()};

    // The caller gets its own object, so it can add modules to the lists without changing what a
    // later call returns.
    return tables;
}
// clang-format on
