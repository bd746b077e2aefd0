/*
 * Rewrites the tags at the start of a conversion and can add checksums of the audio at its end.
 * The blocks pass through unchanged and only feed the sums, which BeginConversion resets and
 * EndConversion stores under the configured field names.
 */
#include "effects/tags/id_tag_processing.h"

#include "effects/bases/output_files.h"
#include "engine/join_list.h"
#include "engine/trace.h"
#include "tagging/field_rules.h"
#include "tagging/rules.h"

#include <zlib.h>

void clDSP_IDTagProcessing::PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) const
{
    NTag tags;
    tags.FromRaw(planned.Conversion.TagData);
    // An empty path means that there is no picture file to announce.
    if (const XStr art = GetExportedArtPath(tags, options, planned.Conversion.FinalDestination);
        !art.IsEmpty())
        planned.Files.Add(art);
}

bool clDSP_IDTagProcessing::BeginConversion(STQxEncoderFluid &conversion, const XStr &options)
{
    const EntryTrace trace(report_, "BeginConversion");
    const XListElementValue rules(options);
    crcField_ = rules.Value(L"crcemb");
    md5Field_ = rules.Value(L"md5emb");
    crc_ = 0;
    MD5Init(md5_);

    NTag tags;
    tags.FromRaw(conversion.TagData);
    if (!ApplyTagRules(tags, rules, FirstSourceFile(conversion.Source), GetFinalOutputPath(conversion),
                       report_, conversion.Replaceable))
        return false;
    // If the rules leave no tags, the data becomes empty instead of a serialized empty set.
    conversion.TagData = tags.Tags.empty() ? XMem() : tags.ToRaw();
    return true;
}

bool clDSP_IDTagProcessing::PassAudioBlock(STQxAudioBlock &block)
{
    // For a null pointer crc32_z returns its initial value 0, so an empty block without data would
    // wipe out the sum so far.
    if (!block.Length)
        return true;
    if (!crcField_.IsEmpty())
        crc_ = static_cast<uint32_t>(crc32_z(crc_, block.Data, block.Length));
    if (!md5Field_.IsEmpty())
        MD5Update(md5_, block.Data, block.Length);
    return true;
}

bool clDSP_IDTagProcessing::EndConversion(STQxEncoderFluid &conversion)
{
    const EntryTrace trace(report_, "EndConversion");
    if (crcField_.IsEmpty() && md5Field_.IsEmpty())
        return true;
    NTag tags;
    // The tags are parsed anew, so changes made to them since BeginConversion are kept.
    tags.FromRaw(conversion.TagData);
    if (!crcField_.IsEmpty())
        ReplaceField(tags, crcField_, XStr::Hex32(crc_));
    if (!md5Field_.IsEmpty()) {
        uint8_t digest[16];
        MD5Final(digest, md5_);
        ReplaceField(tags, md5Field_, XStr::FromBytesHex(digest, sizeof digest));
    }
    conversion.TagData = tags.ToRaw();
    return true;
}
