#pragma once

#include <string_view>

// The names of the properties of modules, for Get and Set. Comments name the members of STModuleValue that
// hold arguments and results; for a flag, Get's return value is the result.
namespace Property
{

using Name = std::wstring_view;

// Encoders and effects: the files that a conversion will write besides its destination, or instead of a
// destination that ends with ".IGNORE". Text1 is the option string, Data points to an STPlannedOutputs.
constexpr Name PlannedOutputs = L"PlannedOutputs";

// All modules
constexpr Name Options = L"Options";       // list of the module's settings, by Index
constexpr Name BatchID = L"BatchID";       // set: Number
constexpr Name EventQuit = L"EventQuit";   // set: Text1 names the event that ends the run
constexpr Name SendOverReplayGainTags = L"SendOverReplayGainTags";   // flag

// Decoders
constexpr Name Decodes = L"Decodes";   // list of extensions (Text1) and descriptions (Text2)
constexpr Name StreamingDecodes = L"StreamingDecodes";   // list of content types
constexpr Name DecoderDescription = L"Decoder Description";
constexpr Name PropertyElements = L"Property Elements";
constexpr Name DefaultPropertyElements = L"Default Property Elements";
constexpr Name IDTagOptions = L"ID Tag Options";
constexpr Name Unlisted = L"Unlisted";             // flag: file dialogs don't list its types
constexpr Name CanStreamHTTP = L"CanStreamHTTP";   // flag
constexpr Name CanWriteIDTags = L"CanWriteIDTags";
constexpr Name IDTags = L"IDTags";                     // set: writes the tag blob in Data to the file Text1
constexpr Name SetDecodeRange = L"Set Decode Range";   // set: frames from InValue to OutValue
constexpr Name DecodeAs = L"Decode As";
constexpr Name OutputRate = L"OutputRate";
constexpr Name IgnoreRegistrySettings = L"IgnoreRegistrySettings";
constexpr Name TemporaryFile =
    L"Temporary File";   // set: the file is temporary, so that tag edits needn't survive a crash
constexpr Name ScanningReplayGain = L"ScanningReplayGain";   // also a flag of the encoder that measures it
constexpr Name Checksumming = L"Checksumming";

// Encoders; Text1 is the option string where the result depends on it
constexpr Name Extension = L"Extension";
constexpr Name ComponentVersion = L"Component Version";
constexpr Name GetEstimatedFileSize = L"GetEstimatedFileSize";
constexpr Name RequiresDSP = L"RequiresDSP";                         // Text2: "effect=options"
constexpr Name IsLossless = L"IsLossless";                           // flag
constexpr Name NeedHQAudio = L"NeedHQAudio";                         // flag
constexpr Name NoMultiCPU = L"NoMultiCPU";                           // flag
constexpr Name SendRawUnCompressed = L"SendRawUnCompressed";         // flag
constexpr Name DisableSameFolder = L"DisableSameFolder";             // flag
constexpr Name DisableConvertToFolder = L"DisableConvertToFolder";   // flag
constexpr Name CallingApplication = L"CallingApplication";
constexpr Name Priority = L"Priority";

// Effects; Text1 is the option string
constexpr Name PlugIn = L"PlugIn";       // set: Text1 is its path; returns false if it is not installed
constexpr Name IsLive = L"IsLive";       // flag: processes the audio block by block
constexpr Name RunsLast = L"RunsLast";   // flag: is moved to the end of the chain
// Flag: the effect is live, but if the audio is rendered, it gets both PassNonLive and the blocks for the
// encoder.
constexpr Name StaysInBlockLoop = L"StaysInBlockLoop";
// Effects that a batch replaces by a further pass over its outputs; Text2 returns the encoder of that pass.
constexpr Name MeasuringPass = L"MeasuringPass";
constexpr Name VerifyingPass = L"VerifyingPass";
constexpr Name DeletesSource = L"DeletesSource";   // flag: a batch may delay it until its end
constexpr Name BatchEndConversion =
    L"BatchEndConversion";   // set: called with the files of a batch after the last conversion

}   // namespace Property
