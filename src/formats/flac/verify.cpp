#include "formats/flac/verify.h"

#include "core/files/paths.h"

#include <FLAC++/decoder.h>

namespace
{

class clVerify : public FLAC::Decoder::File
{
public:
    bool FoundDamage = false;

private:
    FLAC__StreamDecoderWriteStatus write_callback(const FLAC__Frame *, const FLAC__int32 *const *) override
    {
        return FLAC__STREAM_DECODER_WRITE_STATUS_CONTINUE;
    }
    void error_callback(FLAC__StreamDecoderErrorStatus status) override
    {
        // Data that is not audio also causes a loss of synchronisation. The MD5 sum shows if audio is lost.
        FoundDamage = FoundDamage || status != FLAC__STREAM_DECODER_ERROR_STATUS_LOST_SYNC;
    }
};

}   // namespace

bool VerifyFLACFile(const XStr &path)
{
    clVerify verifier;
    verifier.set_md5_checking(true);
    if (verifier.init(PathToOS(path)) != FLAC__STREAM_DECODER_INIT_STATUS_OK)
        return false;
    const bool isRead = verifier.process_until_end_of_stream();
    return verifier.finish() && isRead && !verifier.FoundDamage;
}
