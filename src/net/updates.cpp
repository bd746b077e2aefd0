/*
 * Asks an update service for the newest version, downloads an installer in numbered chunks and
 * opens it once its signature matches. DownloadAndOpenUpdate goes through ProvideInstaller, which
 * either accepts a kept installer that still verifies or has FetchLatestInstall fill a temporary
 * file by means of Download. IsAuthentic decides in both cases, and a download reaches its target
 * path only after that check. Failures travel up as false or as a message for the user.
 */
#include "net/updates.h"

#include "core/application.h"
#include "core/desktop.h"
#include "core/files/file.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/threads/waits.h"
#include "net/http/clients.h"
#include "net/http/request.h"
#include "net/protocol_text.h"
#include "net/tls_module.h"

namespace
{

constexpr std::string_view ProductId = "vellumsong";
constexpr size_t MaxVersionLength = 64;
constexpr size_t MaxChunkSize = 64 << 20;
constexpr uint64_t MaxInstallerSize = 1 << 30;   // verified in memory
// An installer of the maximum size fits only if its chunks average at least 26,844 bytes.
constexpr unsigned MaxChunks = 40000;
constexpr int AttemptsPerChunk = 5;

// The version becomes part of a file name, and must therefore contain no other characters.
bool IsVersion(std::string_view text)
{
    // Lower-casing a copy lets capital letters pass as well: "2.1-RC1" is accepted, "2/1" and "2
    // 1" are not.
    return !text.empty() && text.size() <= MaxVersionLength &&
           KL::lowerCase(text).find_first_not_of("0123456789abcdefghijklmnopqrstuvwxyz.-") == text.npos;
}

void Prepare(KL::httpRequest &request)
{
    request.requireTLS = true;
    XProxySettings::Load().ApplyTo(request);
    request.addHeaderLine("user-agent: " + XStr(DefaultUserAgent).ToUTF8());
}

// Downloads all chunks of the installer once.
class Download
{
public:
    // StartAgain means that the bytes collected so far are useless but a new pass may succeed.
    // Failed ends the download.
    enum class Result { Complete, Failed, StartAgain };

    // TryChunk hands this to the request after each response, so read it only after Into has
    // returned.
    std::string Signature;

    explicit Download(const UpdateService &service) : host_(service.Host)
    {
        Prepare(request_);
        request_.keepAlive = true;
    }

    // Appends the chunks in order until the size declared by the server is reached. With a total
    // of 250 bytes and chunks of 100, 100 and 50, percent becomes 40, 80 and 100.
    Result Into(XFile &file, std::atomic<unsigned> &percent)
    {
        uint64_t total = 0, received = 0;
        for (unsigned number = 0; number < MaxChunks; ++number) {
            XMem chunk;
            // Rejecting a size of 0 here also protects the division below.
            if (!FetchChunk(number, chunk) || size_ == 0 || size_ > MaxInstallerSize)
                return Result::Failed;
            if (number > 0 && size_ != total)
                return Result::StartAgain;   // a newer installer was released during the download
            total = size_;
            received += chunk.size();
            if (!file.Write(chunk.data(), chunk.size()))
                return Result::Failed;
            // The last chunk may exceed the declared size; the minimum keeps the result at 100 or
            // less.
            percent = static_cast<unsigned>(std::min(received, total) * 100 / total);
            if (received >= total)
                return Result::Complete;
        }
        return Result::StartAgain;
    }

private:
    // Pauses after each failed attempt, so a chunk that can't be fetched costs 2.5 seconds in
    // addition to its five requests.
    bool FetchChunk(unsigned number, XMem &chunk)
    {
        for (int attempt = 0; attempt < AttemptsPerChunk; ++attempt) {
            if (TryChunk(number, chunk))
                return true;
            KL::abortableSleep(0.5);
        }
        return false;
    }

    // Returns false if the request can be repeated.
    bool TryChunk(unsigned number, XMem &chunk)
    try {
        request_.open("https://" + host_ + "/automated-download.aspx?prodictid=" + std::string(ProductId) +
                      "&platform=linux&chunknumber=" + std::to_string(number) +
                      "&osversionx100=" + std::to_string(GetOSVersionNumber()));
        chunk = KL::readAll(request_, MaxChunkSize);
        size_ = KL::parseDecimal(request_.headerValue("download-size"));
        request_.header("signature", Signature);
        // A declared size of 0 counts as an answer: FetchChunk stops repeating the request, and
        // Into fails. A body that reaches MaxChunkSize is refused, since it may have been cut off
        // there.
        return size_ == 0 ||
               (request_.headerValue("result") == "3" && !chunk.empty() && chunk.size() < MaxChunkSize);
    } catch (const std::exception &) {
        // An abort must end the download and not count as one more failed attempt.
        KL::checkAbort();
        return false;
    }

    std::string host_;
    KL::httpRequest request_;
    uint64_t size_ = 0;   // size of the installer in the last response
};

// Makes a second pass only after StartAgain, with a new Download and a newly created file, so that
// chunks of two releases never mix.
bool FetchLatestInstall(const UpdateService &service, const XStr &path, std::atomic<unsigned> &percent,
                        std::string &signature)
{
    Download::Result result = Download::Result::StartAgain;
    for (int pass = 0; pass < 2 && result == Download::Result::StartAgain; ++pass) {
        percent = 0;
        XFile file;
        Download download(service);
        if (!file.Create(path))
            return false;
        result = download.Into(file, percent);
        signature = download.Signature;
        // A failed close can mean lost data, so it outweighs even a complete download.
        if (!file.Close())
            return false;
    }
    return result == Download::Result::Complete;
}

// The version is part of the signed message: for "1.2", the text "1.2" and a line feed precede the
// installer's bytes. A genuine installer of version 1.1 therefore doesn't pass as 1.2.
bool IsAuthentic(const UpdateService &service, const std::string &version, const XStr &path,
                 std::string_view signatureText)
try {
    std::string key, signature;
    XMem message;
    if (!Base64Decode(service.PublicKey, key) || !Base64Decode(signatureText, signature) ||
        !XFile::LoadExistingFile(path, message))
        return false;
    const std::string line = version + '\n';
    message.insert(message.begin(), line.begin(), line.end());
    return TlsModule().Find<decltype(VerifyEd25519)>("VerifyEd25519")(key, signature, message);
} catch (const std::exception &) {
    return false;
}

// Stores the verified installer at the target, and its signature beside it. Returns an error message on
// failure.
XStr ProvideInstaller(const UpdateService &service, const std::string &version, const XStr &target,
                      std::atomic<unsigned> &percent)
{
    const XStr signaturePath = target + L".sig";
    // A kept installer is verified again on each call, and percent stays unchanged if it is used.
    if (XMem kept; XFile::LoadExistingFile(signaturePath, kept) &&
                   IsAuthentic(service, version, target, std::string(kept.begin(), kept.end())))
        return {};
    DeleteFile(target);
    DeleteFile(signaturePath);

    const XTempFile download;
    std::string signature;
    if (!FetchLatestInstall(service, download, percent, signature) ||
        !IsAuthentic(service, version, download, signature))
        return L"Could not download update";
    // Last chance to abort before the new files are put in place.
    KL::checkAbort();
    // The signature is written first. If the move then fails, the signature has no installer
    // beside it, and the next call downloads again.
    if (!CreateFolderPath(GetParentFolder(target)) ||
        !XFile::WriteFileAtomic(signaturePath, signature.data(), signature.size()) ||
        !MoveFile(download, target))
        return L"Could not move downloaded update";
    return {};
}

}   // namespace

UpdateService UpdateService::OfBuild()
{
    return {UPDATE_HOST, UPDATE_KEY};
}

std::optional<XStr> FetchLatestVersion(const UpdateService &service)
try {
    if (!service.IsConfigured())
        return std::nullopt;
    KL::httpRequest request;
    Prepare(request);
    request.open("https://" + service.Host + "/latest-version");
    // Twice the maximum length leaves room for a line break and blanks around the version.
    const XMem body = KL::readAll(request, 2 * MaxVersionLength);
    const std::string line(body.begin(), body.end());
    // Checking the text keeps an unexpected page, such as an HTML error message, from being
    // reported as a version.
    return IsVersion(KL::trimmed(line)) ? std::optional(XStr::FromUTF8(KL::trimmed(line))) : std::nullopt;
} catch (const std::exception &) {
    return std::nullopt;
}

XStr DownloadAndOpenUpdate(std::wstring_view versionText, std::atomic<unsigned> &percent,
                           const UpdateService &service)
{
    const std::string version = XStr(versionText).ToUTF8();
    // The version comes from the caller and goes into a path, so it is checked here too. "1.2"
    // leads to "Updates/vellumsong-1.2.deb".
    if (!service.IsConfigured() || !IsVersion(version))
        return L"Could not download update";
    const XStr target =
        GetAppFolderPath(XStr::FromUTF8("Updates/" + std::string(ProductId) + '-' + version + ".deb"));
    if (XStr failure = ProvideInstaller(service, version, target, percent); !failure.IsEmpty())
        return failure;
    KL::checkAbort();
    return OpenURL(target) ? L"" : L"Could not execute downloaded update";
}
