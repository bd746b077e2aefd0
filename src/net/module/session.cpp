/*
 * Runs TLS over two memory BIOs instead of a socket. PutRecords fills the one OpenSSL reads from,
 * and TakeRecords empties the one it writes to. When a handshake or read lacks input, it returns
 * NeedsRecords; the caller then exchanges records and repeats the call. MakeTlsSession takes a
 * connection from the shared context, attaches the BIOs and sets the expected host before the
 * session exists.
 */
#include "net/module/entries.h"

#include <cstdlib>
#include <memory>
#include <mutex>
#include <string>

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

namespace
{

using Connection = std::unique_ptr<SSL, decltype(&SSL_free)>;

class OpenSslSession final : public TlsSession
{
public:
    explicit OpenSslSession(Connection ssl) : ssl_(std::move(ssl)) {}

    Status Handshake() override
    {
        // SSL_get_error also looks at the thread's error queue, so an old entry could turn a mere
        // lack of records into Failed. Read and Write clear it for the same reason.
        ERR_clear_error();
        return StatusOf(SSL_connect(ssl_.get()));
    }
    Status Read(void *buffer, size_t length, size_t &count) override
    {
        ERR_clear_error();
        return StatusOf(SSL_read_ex(ssl_.get(), buffer, length, &count));
    }
    Status Write(const void *buffer, size_t length) override
    {
        ERR_clear_error();
        size_t count = 0;
        // Partial writes aren't enabled, so success means that all bytes were taken and count
        // needn't be returned.
        return StatusOf(SSL_write_ex(ssl_.get(), buffer, length, &count));
    }
    // This only puts the closing alert into the write BIO. The caller still has to fetch it with
    // TakeRecords and send it.
    void Close() override { SSL_shutdown(ssl_.get()); }
    bool HasUnreadData() const override
    {
        // The first test covers bytes that OpenSSL has already taken in, the second those still
        // waiting in the read BIO.
        return SSL_has_pending(ssl_.get()) || BIO_ctrl_pending(SSL_get_rbio(ssl_.get())) > 0;
    }
    bool PutRecords(const void *bytes, size_t count) override
    {
        size_t written = 0;
        return BIO_write_ex(SSL_get_rbio(ssl_.get()), bytes, count, &written) == 1;
    }
    size_t TakeRecords(void *buffer, size_t length) override
    {
        size_t count = 0;
        // Reading an empty BIO fails, so 0 means that there is nothing to send.
        return BIO_read_ex(SSL_get_wbio(ssl_.get()), buffer, length, &count) == 1 ? count : 0;
    }

private:
    Status StatusOf(int result) const
    {
        switch (SSL_get_error(ssl_.get(), result)) {
        case SSL_ERROR_NONE:
            return Status::Done;
        // An empty memory BIO asks for a retry instead of reporting the end, so missing records
        // arrive here.
        case SSL_ERROR_WANT_READ:
            return Status::NeedsRecords;
        case SSL_ERROR_ZERO_RETURN:
            return Status::Closed;
        default:
            return Status::Failed;
        }
    }

    Connection ssl_;
};

SSL_CTX *MakeContext()
{
    // Threads may still use OpenSSL when the process ends.
    OPENSSL_init_ssl(OPENSSL_INIT_NO_ATEXIT, nullptr);
    SSL_CTX *const context = SSL_CTX_new(TLS_client_method());
    if (!context || !SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION) ||
        !SSL_CTX_set_default_verify_paths(context)) {
        // SSL_CTX_free accepts null, so one branch serves all three failures.
        SSL_CTX_free(context);
        return nullptr;
    }
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
    SSL_CTX_set_options(context, SSL_OP_NO_RENEGOTIATION);
    return context;
}

// Loading the trusted certificates takes longer than a handshake. Connections therefore share them, unless
// SSL_CERT_FILE changes.
Connection MakeConnection()
{
    static std::mutex mutex;
    static SSL_CTX *context = nullptr;
    static std::string loadedFrom;

    const std::lock_guard lock(mutex);
    const char *const variable = getenv(X509_get_default_cert_file_env());
    const std::string_view file = variable ? variable : "";
    if (!context || file != loadedFrom) {
        // Existing connections hold their own reference to the old context and keep working. If
        // MakeContext fails, context stays null and the next call tries again.
        SSL_CTX_free(context);
        context = MakeContext();
        loadedFrom = file;
    }
    return Connection(context ? SSL_new(context) : nullptr, SSL_free);
}

bool ExpectHost(SSL *ssl, const char *host)
{
    // IP addresses must not be sent as the server name (RFC 6066 3).
    if (X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(ssl), host))
        return true;
    // Reached only if the host isn't an IP address. The flag rejects wildcards within a label,
    // such as "w*.example.com".
    SSL_set_hostflags(ssl, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
    // OpenSSL would accept any certificate for an empty name, and any subdomain for a name with a leading
    // dot.
    return *host != 0 && *host != '.' && SSL_set_tlsext_host_name(ssl, host) && SSL_set1_host(ssl, host);
}

}   // namespace

TlsSession *MakeTlsSession(const char *host)
{
    Connection ssl = MakeConnection();
    if (!ssl)
        return nullptr;
    // The connection now owns both BIOs and frees them on the early return below.
    SSL_set_bio(ssl.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    if (!SSL_get_rbio(ssl.get()) || !SSL_get_wbio(ssl.get()) || !ExpectHost(ssl.get(), host))
        return nullptr;
    return new OpenSslSession(std::move(ssl));
}
