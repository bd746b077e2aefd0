#pragma once

#include <string_view>

// The names of the properties of modules, for Get and Set. Comments name the members of STModuleValue that
// hold arguments and results; for a flag, Get's return value is the result. What Set returns counts only
// where the comment says so: for many properties it is false although they were applied.
namespace Property
{

using Name = std::wstring_view;

// Encoders and effects: the files that a conversion will write besides its destination. Encoders with
// NoFileExtension have no destination, and list all of their files. Text1 is the option string, Data points
// to an STPlannedOutputs.
constexpr Name PlannedOutputs = L"PlannedOutputs";

// All modules
constexpr Name Options = L"Options";       // list of the module's settings, by Index
constexpr Name BatchID = L"BatchID";       // set: Number
constexpr Name EventQuit = L"EventQuit";   // set: Text1 names the event that ends the run
// Set, for modules that start workers: Text1 names the event that is set while these may run.
constexpr Name EventPause = L"EventPause";
// Flag: the module gets the source's ReplayGain tags, which are removed otherwise.
constexpr Name SendOverReplayGainTags = L"SendOverReplayGainTags";

// Decoders
constexpr Name Decodes = L"Decodes";   // list of extensions (Text1) and descriptions (Text2)
constexpr Name StreamingDecodes = L"StreamingDecodes";   // list of content types
constexpr Name DecoderDescription = L"Decoder Description";
// Text1: the names of the file properties that the decoder reports, and of those that are shown by default.
// They are separated by "\r".
constexpr Name PropertyElements = L"Property Elements";
constexpr Name DefaultPropertyElements = L"Default Property Elements";
constexpr Name IDTagOptions = L"ID Tag Options";   // as Options, for the settings of tags
constexpr Name Unlisted = L"Unlisted";             // flag: file dialogs don't list its types
constexpr Name CanStreamHTTP = L"CanStreamHTTP";   // flag
// Number returns whether the tags of the file Text1 can be written. Without this property, they can.
constexpr Name CanWriteIDTags = L"CanWriteIDTags";
constexpr Name HasChapterComments = L"HasChapterComments";   // flag: players find chapters in the tags
// Set: writes the tag blob in Data to the file Text1, and returns false if that fails.
constexpr Name IDTags = L"IDTags";
// Set: applies the TagChanges that Data points to to the file Text1. On failure the file is unchanged.
constexpr Name ChangeIDTags = L"ChangeIDTags";
// Set: decode only the frames from InValue to before OutValue; -1 is the end of the file.
constexpr Name SetDecodeRange = L"Set Decode Range";
// Set: with the Text1 "Highest Quality", lossy decoders return floating-point samples.
constexpr Name DecodeAs = L"Decode As";
constexpr Name ForceNoneDOP = L"ForceNoneDOP";   // set: convert DSD to PCM, whatever the settings are
constexpr Name OutputRate = L"OutputRate";       // set: Number is the sample rate to which DSD is converted
constexpr Name IgnoreRegistrySettings = L"IgnoreRegistrySettings";   // set: ignore the user's settings
constexpr Name TemporaryFile =
    L"Temporary File";   // set: the file is temporary, so that tag edits needn't survive a crash
// Set: the loudness is being measured, so the decoder must not apply a gain. Also a flag of the encoder that
// measures it.
constexpr Name ScanningReplayGain = L"ScanningReplayGain";
// Text1, after Open: what the file contains besides its tags and the audio that is decoded, such as
// "chapters". The parts are separated by "\r".
constexpr Name FurtherContents = L"FurtherContents";
constexpr Name Checksumming = L"Checksumming";   // set: return the same samples whatever the settings are

// Encoders; Text1 is the option string where the result depends on it
constexpr Name Extension = L"Extension";   // Text1; may be NoFileExtension
constexpr Name ComponentVersion = L"Component Version";
// Data points to the STQxAudioInfo of the source, InValue is its length in ms. OutValue returns the bytes.
constexpr Name GetEstimatedFileSize = L"GetEstimatedFileSize";
// Of encoders that mix the audio: InValue and OutValue return the smallest and the largest number of channels
// that they write. If another encoder mixes, Text1 returns its options. Set: the same numbers for effects
// that set or measure the level.
constexpr Name EncodedChannels = L"EncodedChannels";
constexpr Name RequiresDSP = L"RequiresDSP";   // Text2: "effect=options"
// Of tasks that move the source file: Text2 returns the naming pattern of its new path. PlannedOutputs tells
// that path.
constexpr Name NewPathPattern = L"NewPathPattern";
constexpr Name IsLossless = L"IsLossless";     // flag
constexpr Name NeedHQAudio = L"NeedHQAudio";   // flag: the decoder gets DecodeAs
constexpr Name NoMultiCPU = L"NoMultiCPU";     // flag: should run alone; the engine doesn't ask for it
// Flag: the encoder reads the source file itself, so nothing is decoded and no effect runs.
constexpr Name SendRawUnCompressed = L"SendRawUnCompressed";
// Flags: users can't choose the folder of the source, or another folder, for the output.
constexpr Name DisableSameFolder = L"DisableSameFolder";
constexpr Name DisableConvertToFolder = L"DisableConvertToFolder";
constexpr Name CallingApplication =
    L"CallingApplication";               // set: Text1 is the worker's option "application"
constexpr Name Priority = L"Priority";   // set: Text1 is the worker's option "priority"

// Set after BeginConversion. Returns true if the encoder only stores the audio, and encodes it in
// EndConversion. There it calls the ProgressCallback that Data points to, which must be valid until then, and
// pauses while the descriptor in Number is not readable.
constexpr Name EncodesAtEnd = L"EncodesAtEnd";

// Effects; Text1 is the option string
constexpr Name PlugIn = L"PlugIn";   // set: Text1 is its path; returns false if it is not installed
constexpr Name IsLive = L"IsLive";   // flag: processes the audio block by block
constexpr Name CountsFromEnd = L"CountsFromEnd";   // flag of live effects that need the exact length
// Flag of effects and tasks that move the audio or may do so, even if its length stays the same. Markers and
// cue sheets of the source are then dropped. Effects are asked after BeginConversion, tasks before it.
constexpr Name MovesAudio = L"MovesAudio";
// Flag of an effect that moves the audio by less than half a second. Chapters and lyrics still fit then.
constexpr Name MovesAudioSlightly = L"MovesAudioSlightly";
// Flag of live effects whose output has a length that is known only after the last block.
constexpr Name HasUnknownLength = L"HasUnknownLength";
constexpr Name RunsLast = L"RunsLast";   // flag: is moved to the end of the chain
// Flag of effects that use positions in the source. They are moved to the start of the chain, since others
// may move the audio.
constexpr Name RunsFirst = L"RunsFirst";
// Flag of live effects. If the audio is rendered for another effect, this one gets PassNonLive, and later
// also the blocks on their way to the encoder.
constexpr Name StaysInBlockLoop = L"StaysInBlockLoop";
// Flag of effects that change neither the audio nor the tags. They also run for files that are copied: then
// they get no audio, only BeginConversion and AfterConversion.
constexpr Name KeepsContents = L"KeepsContents";
constexpr Name ChangesOnlyTags = L"ChangesOnlyTags";   // flag of effects that leave the audio as it is
// Flag of effects that change only the format or the level of the audio, or the tags: a comparison of the
// audio still recognises the song.
constexpr Name KeepsSound = L"KeepsSound";
// Flag, also of encoders, after the last block: the module may have raised the level. Before the conversion:
// it is an effect that usually changes the level.
constexpr Name ChangesLevel = L"ChangesLevel";
// Flag of effects that set or limit the level. They need all peaks, also those above full scale.
constexpr Name SetsLevel = L"SetsLevel";
// Flag of effects that treat the channels differently, so that none may be mixed before them.
constexpr Name NeedsAllChannels = L"NeedsAllChannels";
// Flag of effects that look for codes in integer samples. Any change of the level destroys these.
constexpr Name NeedsIntegers = L"NeedsIntegers";
// Set before PassNonLive: Data points to a ProgressCallback that is valid during that call.
constexpr Name Progress = L"ProgressCallback";
// Effects that a batch replaces by a further pass over its outputs; Text2 returns the encoder of that pass.
constexpr Name MeasuringPass = L"MeasuringPass";
constexpr Name VerifyingPass = L"VerifyingPass";
constexpr Name MeasuresAlbums = L"MeasuresAlbums";   // flag, for the options in Text1
// Also of the encoder of a measuring pass: for its options in Text1 and the file in Text2, Text2 returns a
// key that all files of the same album have.
constexpr Name AlbumKey = L"AlbumKey";
// Flag, after the last block: the effect has left out audio that is more than silence.
constexpr Name HasCutAudio = L"HasCutAudio";
// Flag, also of encoders, after the last block: samples beyond full scale were cut off, since integers can't
// hold them. The source may have had them, or the module has raised them.
constexpr Name HasClipped = L"HasClipped";
// Flag, after the last block: samples were rounded. Lossless encoders round those of 64 bits if the format
// holds 32, and effects may round, too.
constexpr Name HasRounded = L"HasRounded";
constexpr Name KeepsSourceTimes = L"KeepsSourceTimes";   // flag: outputs get the times of their sources
constexpr Name DeletesSource = L"DeletesSource";         // flag: a batch may delay it until its end
// Flag: the effect gives the path of the output to other programs, so the ripper must start the worker with
// the final name instead of a temporary one.
constexpr Name NeedsFinalName = L"NeedsFinalName";
// Flag: at the end of a batch, the effect also writes the PlannedOutputs of files that were skipped.
constexpr Name WritesForWholeBatch = L"WritesForWholeBatch";
// Of such effects: whether a planned file will be "List.m3u", "List (2).m3u" and so on, which depends on the
// existing files. Data points to an STBatchFileName.
constexpr Name BatchFileName = L"BatchFileName";
// Flag, for the options in Text1: the disk for the effect's playlist is missing. Text2 explains it.
constexpr Name LacksPlaylistFolder = L"LacksPlaylistFolder";
// Flag: at the end of a batch, the effect also writes the PlannedOutputs of each skipped file whose output
// exists. These don't depend on tags.
constexpr Name WritesBesideSkipped = L"WritesBesideSkipped";
// Flag, for the options in Text1: at the end of a batch, the effect moves files that are beside the sources.
constexpr Name MovesFilesAtEnd = L"MovesFilesAtEnd";
// Set before BatchEndConversion, for effects that move files from the folders of the sources. Data points to
// an STMovedFiles: they only copy the files and add them there, because other outputs may need them. If it is
// null, they move them.
constexpr Name MovedFiles = L"MovedFiles";
// Set after the last conversion, with the files of the batch: FinishedBatch (batch_files.h) reads the value.
// OutValue returns what the effect has written (BatchOutput).
constexpr Name BatchEndConversion = L"BatchEndConversion";
// Set instead, with the same value, if the run was cancelled after workers had deleted or moved sources.
// Effects then finish what a repeated run could not, unless it takes long.
constexpr Name BatchCancelled = L"BatchCancelled";

}   // namespace Property
