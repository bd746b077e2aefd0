#pragma once

#include <string_view>

// The names under which modules are asked (Get) and told (Set) things. Comments name the members of
// STModuleValue that carry the question and the answer; a flag is answered by Get's result alone.
namespace Property
{

using Name = std::wstring_view;

// Encoders and effects, before a conversion begins: which files it will write besides its destination, or in
// the place of one that ends with ".IGNORE". Text1 brings the option string, Data an STPlannedOutputs.
constexpr Name PlannedOutputs = L"PlannedOutputs";

// Every kind of module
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
constexpr Name Unlisted = L"Unlisted";             // flag: file dialogs don't offer its types
constexpr Name CanStreamHTTP = L"CanStreamHTTP";   // flag
constexpr Name CanWriteIDTags = L"CanWriteIDTags";
constexpr Name IDTags = L"IDTags";                     // set: writes the blob in Data into the file Text1
constexpr Name SetDecodeRange = L"Set Decode Range";   // set: frames from InValue to OutValue
constexpr Name DecodeAs = L"Decode As";
constexpr Name OutputRate = L"OutputRate";
constexpr Name IgnoreRegistrySettings = L"IgnoreRegistrySettings";
constexpr Name TemporaryFile = L"Temporary File";   // set: tags may be changed without regard to a crash
constexpr Name ScanningReplayGain = L"ScanningReplayGain";   // also a flag of the encoder that measures it
constexpr Name Checksumming = L"Checksumming";

// Encoders; Text1 brings the option string where the answer depends on it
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

// Effects; Text1 brings the option string
constexpr Name PlugIn = L"PlugIn";       // set: Text1 is its path; false when it is not installed
constexpr Name IsLive = L"IsLive";       // flag: works block by block
constexpr Name RunsLast = L"RunsLast";   // flag: moves to the end of the chain
// Flag: though live, it gets PassNonLive where the audio is rendered, and the blocks that go to the encoder.
constexpr Name StaysInBlockLoop = L"StaysInBlockLoop";
// For effects whose work a batch does in a further pass over its outputs; Text2 names the encoder of that
// pass.
constexpr Name MeasuringPass = L"MeasuringPass";
constexpr Name VerifyingPass = L"VerifyingPass";
constexpr Name DeletesSource = L"DeletesSource";             // flag: a batch may put it off until its end
constexpr Name BatchEndConversion = L"BatchEndConversion";   // set: the batch's files, when all are done

}   // namespace Property
