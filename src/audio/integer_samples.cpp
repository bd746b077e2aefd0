#include "audio/integer_samples.h"

#include "audio/sample_types.h"

void UnpackSamples(const uint8_t *packed, size_t count, uint32_t bits, int32_t *values)
{
    WithSampleType(bits, false, [=]<class Type> {
        if constexpr (!IsFloatSample<Type>)
            for (size_t i = 0; i < count; ++i)
                values[i] = Type::Load(packed + i * SampleBytes<Type>) >> (32 - Type::Bits);
    });
}

void PackSamples(const int32_t *values, size_t count, uint32_t bits, uint8_t *packed)
{
    WithSampleType(bits, false, [=]<class Type> {
        if constexpr (!IsFloatSample<Type>)
            for (size_t i = 0; i < count; ++i)
                Type::Store(packed + i * SampleBytes<Type>, values[i] << (32 - Type::Bits));
    });
}
