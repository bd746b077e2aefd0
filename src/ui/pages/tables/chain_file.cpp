#include "ui/pages/tables/chain_file.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/placement.h"

bool isChainFileName(const XStr &path)
{
    return GetFileExtension(path).Equals(L".dspeffect", true);
}

std::optional<DSPChain> readChainFile(const XStr &path)
{
    XMem bytes;
    if (!XFile::LoadExistingFile(path, bytes))
        return {};
    std::u16string units;
    for (size_t at = 0; at + 1 < bytes.size(); at += 2)
        units += static_cast<char16_t>(bytes[at] | bytes[at + 1] << 8);
    if (units.starts_with(u'\uFEFF'))
        units.erase(0, 1);
    return ParseDSPChain(XStr::FromUTF16(units));
}

bool writeChainFile(const XStr &path, const DSPChain &chain)
{
    const std::u16string units = WriteDSPChain(chain).ToUTF16();
    return ReplaceFile(path, [&](XFile &file) { return file.Write(units.data(), units.size() * 2); });
}
