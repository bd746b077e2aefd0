/*
 * Adds silence to the first or last block, or overwrites a stretch of the stream block by block.
 * Begin turns the times into bytes and announces a longer stream only where silence is added; a
 * length of 0 stays 0.
 */
#include "effects/time/write_silence.h"

#include "effects/bases/option_values.h"

bool clDSP_WriteSilence::Begin(STQxEncoderFluid &conversion, const XListElementValue &options)
{
    const int64_t milliseconds = LengthOption(options, L"lengthms", 10000);
    place_ = options.Contains(L"end")                 ? Place::End
             : options.Value(L"positionms").IsEmpty() ? Place::Start
                                                      : Place::Inside;
    start_ = input_.MSToBytes(LengthOption(options, L"positionms"));
    length_ = input_.MSToBytes(milliseconds);
    if (place_ == Place::Inside)
        return true;
    if (length_ > INT32_MAX)   // the silence must fit into one block
        return Fail(L"Error allocating silence buffer");
    if (conversion.Info->Lengthmsec > 0)
        ChangeLength(conversion, conversion.Info->Lengthmsec + milliseconds);
    return true;
}

bool clDSP_WriteSilence::Process(STQxAudioBlock &block)
{
    const uint8_t silence = SilenceByte(input_);
    if (place_ == Place::Inside) {
        // Clamping leaves each block only its share: for silence from 1200 to 1700, a block at
        // 1000 with 400 bytes is filled from 200 on, the next one up to 300.
        const auto at = [&](int64_t byte) {
            return block.Data + std::clamp<int64_t>(byte - position_, 0, block.Length);
        };
        std::fill(at(start_), at(start_ + length_), silence);
    } else if (place_ == Place::Start ? position_ == 0 : block.Last) {
        changed_.assign(static_cast<size_t>(length_) + block.Length, silence);
        std::copy_n(block.Data, block.Length, changed_.begin() + (place_ == Place::Start ? length_ : 0));
        // The block now points into changed_, which must stay as it is while the block is in use.
        block.Data = changed_.data();
        block.Length = static_cast<uint32_t>(changed_.size());
    }
    return true;
}
