"""Stands between a client and a server on the loopback address, and prints its port.

    relay.py tls CERTIFICATE PORT    ends TLS, and passes the bytes on to the port
    relay.py proxy CREDENTIALS       opens tunnels for those who know the credentials
"""
import asyncio
import base64
import ssl
import sys


async def pump(reader, writer):
    try:
        while data := await reader.read(65536):
            writer.write(data)
            await writer.drain()
    except OSError:
        pass
    writer.close()


async def connect(reader, writer, port):
    server_reader, server_writer = await asyncio.open_connection("127.0.0.1", port)
    await asyncio.gather(pump(reader, server_writer), pump(server_reader, writer))


async def tunnel(reader, writer):
    head = await reader.readuntil(b"\r\n\r\n")
    if b"\r\nProxy-Authorization: Basic " + base64.b64encode(sys.argv[2].encode()) + b"\r\n" in head:
        writer.write(b"HTTP/1.0 200 Connected\r\n\r\n")
        await connect(reader, writer, int(head.split()[1].split(b":")[1]))
    else:
        writer.write(b'HTTP/1.0 407 Who are you\r\nProxy-Authenticate: Basic realm="r"\r\n\r\n')
        writer.close()


async def main():
    if sys.argv[1] == "tls":
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain(sys.argv[2])
        server = await asyncio.start_server(lambda r, w: connect(r, w, int(sys.argv[3])), "127.0.0.1", ssl=context)
    else:
        server = await asyncio.start_server(tunnel, "127.0.0.1")
    print("%5d" % server.sockets[0].getsockname()[1], end="", flush=True)
    await server.serve_forever()


asyncio.run(main())
