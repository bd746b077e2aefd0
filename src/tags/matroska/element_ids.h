/*
 * Names element IDs as compile-time constants, with their length markers kept. They can therefore
 * be compared directly with the Id of an element that Reader returns, and AppendHeader can write
 * them unchanged, deriving the byte count from the value.
 */
#pragma once

#include "tags/matroska/ebml.h"

// The element IDs that are needed for tags and to find damage (RFC 8794 11.2, RFC 9559 5.1).
namespace Matroska::Id
{

constexpr EBML::ID Header = 0x1A45DFA3;
constexpr EBML::ID EBMLReadVersion = 0x42F7;
constexpr EBML::ID DocType = 0x4282;
constexpr EBML::ID DocTypeReadVersion = 0x4285;

// The four-byte IDs start with the hex digit 1, whose three zero bits announce that length.
constexpr EBML::ID Segment = 0x18538067;
constexpr EBML::ID Info = 0x1549A966;
constexpr EBML::ID Tracks = 0x1654AE6B;
constexpr EBML::ID Cues = 0x1C53BB6B;

constexpr EBML::ID Cluster = 0x1F43B675;
constexpr EBML::ID Timestamp = 0xE7;
constexpr EBML::ID SilentTracks = 0x5854;
constexpr EBML::ID Position = 0xA7;
constexpr EBML::ID PrevSize = 0xAB;
constexpr EBML::ID SimpleBlock = 0xA3;
constexpr EBML::ID BlockGroup = 0xA0;
constexpr EBML::ID EncryptedBlock = 0xAF;

// These sit at different depths: Title is in Info, TrackEntry in Tracks, and Channels in the Audio
// element of a TrackEntry. FindChild searches one level, so each level needs its own call.
constexpr EBML::ID Title = 0x7BA9;
constexpr EBML::ID MuxingApp = 0x4D80;
constexpr EBML::ID TrackEntry = 0xAE;
constexpr EBML::ID TrackName = 0x536E;
constexpr EBML::ID CodecID = 0x86;
constexpr EBML::ID Audio = 0xE1;
constexpr EBML::ID BitDepth = 0x6264;
constexpr EBML::ID Channels = 0x9F;
constexpr EBML::ID SamplingFrequency = 0xB5;
constexpr EBML::ID TimestampScale = 0x2AD7B1;
constexpr EBML::ID Duration = 0x4489;

constexpr EBML::ID SeekHead = 0x114D9B74;
constexpr EBML::ID Seek = 0x4DBB;
constexpr EBML::ID SeekID = 0x53AB;
constexpr EBML::ID SeekPosition = 0x53AC;

constexpr EBML::ID Attachments = 0x1941A469;
constexpr EBML::ID AttachedFile = 0x61A7;
constexpr EBML::ID FileName = 0x466E;
constexpr EBML::ID FileMimeType = 0x4660;
// ReadBinary throws if this data exceeds MaxReadSize.
constexpr EBML::ID FileData = 0x465C;
constexpr EBML::ID FileUID = 0x46AE;

constexpr EBML::ID Tags = 0x1254C367;
constexpr EBML::ID Tag = 0x7373;
constexpr EBML::ID Targets = 0x63C0;
constexpr EBML::ID TargetTypeValue = 0x68CA;
constexpr EBML::ID TargetType = 0x63CA;
constexpr EBML::ID TagTrackUID = 0x63C5;
constexpr EBML::ID TagEditionUID = 0x63C9;
constexpr EBML::ID TagChapterUID = 0x63C4;
constexpr EBML::ID TagAttachmentUID = 0x63C6;
// Can contain further SimpleTag elements, which ForEachChild does not enter by itself.
constexpr EBML::ID SimpleTag = 0x67C8;
constexpr EBML::ID TagName = 0x45A3;
constexpr EBML::ID TagLanguage = 0x447A;
constexpr EBML::ID TagDefault = 0x4484;
constexpr EBML::ID TagString = 0x4487;

}   // namespace Matroska::Id
