/*
 * Puts TLS on top of another stream. The session object, made by a function from a loaded module,
 * only converts between plain text and records; this class carries the records to and from the
 * transport. Whatever the session produces must therefore be sent with sendRecords() before
 * waiting for the peer.
 */
#include "net/tls_stream.h"

#include "core/threads/abort.h"
#include "net/tls_module.h"
#include "net/url.h"

namespace KL
{

using Status = TlsSession::Status;

constexpr size_t RecordBufferSize = 32768;

tlsStream::tlsStream(std::unique_ptr<netStreamBase> transport) : transport_(std::move(transport)) {}

tlsStream::~tlsStream()
{
    close();
}

void tlsStream::connect(const std::string &host, const std::string &port, connectMode)
{
    transport_->connect(host, port, Plain);
    handshake(host);
}

void tlsStream::handshake(const std::string &host)
{
    const auto makeSession = TlsModule().Find<decltype(MakeTlsSession)>("MakeTlsSession");
    session_.reset(makeSession(std::string(withoutBrackets(host)).c_str()));
    // The last message of the handshake and the request are two small writes. Without this, the second one
    // would be delayed (Nagle's algorithm).
    setNoDelay(true);
    Status status = session_ ? session_->Handshake() : Status::Failed;
    for (; status == Status::NeedsRecords; status = session_->Handshake()) {
        // The server answers only after it has received these records, so they are sent before the
        // wait.
        sendRecords();
        if (!receiveRecords())
            throw network_error();
    }
    if (status != Status::Done)
        throw exception_network_authentication();
    // The step that completed the handshake may have produced records too.
    sendRecords();
}

void tlsStream::close()
{
    if (session_ && isOpen()) {
        session_->Close();
        // Closing, which the destructor does too, must not wait for a peer that no longer reads.
        setTimeout(0);
        try {
            sendRecords();
        } catch (const std::exception &) {
            // The close_notify alert is sent without waiting for the answer.
        }
    }
    session_.reset();
    transport_->close();
}

// Throws if there is no session, as before connect() or after close().
TlsSession &tlsStream::session()
{
    if (!session_)
        throw network_error();
    return *session_;
}

void tlsStream::sendRecords()
{
    char records[RecordBufferSize];
    while (const size_t count = session().TakeRecords(records, sizeof records))
        transport_->write(records, count);
}

// Returns false if the peer has closed the connection.
bool tlsStream::receiveRecords()
{
    char records[RecordBufferSize];
    const size_t count = transport_->readSome(records, sizeof records);
    if (count > 0 && !session().PutRecords(records, count))
        throw std::bad_alloc();
    return count > 0;
}

// Loops because received records may be incomplete or contain no data for the caller. Returns 0 at
// the end of the stream.
size_t tlsStream::readSome(void *buffer, size_t length)
{
    checkAbort();
    for (size_t count = 0; length > 0;) {
        const Status status = session().Read(buffer, length, count);
        if (status == Status::Done)
            return count;
        if (status == Status::Failed)
            throw network_error();
        if (status == Status::Closed)
            break;
        if (!receiveRecords()) {
            // Many servers close the connection without an alert. Only the end within a record is an error
            // for certain.
            if (session_->HasUnreadData())
                throw network_error();
            break;
        }
    }
    return 0;
}

bool tlsStream::canReadNow()
{
    // Bytes that the session has already taken are no longer visible in the transport, so both are
    // asked.
    return session().HasUnreadData() || transport_->canReadNow();
}

void tlsStream::write(const void *buffer, size_t length)
{
    if (length > 0 && session().Write(buffer, length) != Status::Done)
        throw network_error();
    sendRecords();
}

}   // namespace KL
