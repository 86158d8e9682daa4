#!/usr/bin/python3
"""An SSH server in Python for what OpenSSH does not do. Logs in "me" with a password and forwards connections.

    ssh_peer.py [OPTION=VALUE...]

prints its port and runs until its input ends. Options:
  login=METHOD                how it takes the password
  password=HEX                the UTF-8 bytes of another one than "secret"
  window=N, packet=N          what it says it takes on a channel
  ciphers=, macs=             the only ones it speaks
  answer=HEX                  a message that it sends before anything that a channel answers
  late=SECONDS                how long it thinks before it listens on a port

Users of other names are asked for the methods that they are called after, such as "publickey,password", one after the
other. It takes any key, and refuses all commands but two. At "flood" it stops reading, and asks for answers without end; at
"cut" it closes the channel in the middle of the output.
"""
import asyncio
import os
import signal
import socket
import sys
import warnings

warnings.simplefilter("ignore")  # Debian's ciphers complain about their age.
import asyncssh  # noqa: E402


class Server(asyncssh.SSHServer):
    def __init__(self, options):
        self.options = options
        self.password = bytes.fromhex(options.get("password", b"secret".hex())).decode()

    def connection_made(self, conn):
        self.connection = conn
        succeed = conn.send_userauth_success

        def take_step():
            del self.steps[0]
            if self.steps:
                conn.send_userauth_failure(True)
            else:
                succeed()
        conn.send_userauth_success = take_step

    def begin_auth(self, username):
        self.steps = [self.options.get("login", "password")] if username == "me" else username.split(",")
        return True

    def public_key_auth_supported(self):
        return self.steps[0] == "publickey"

    def validate_public_key(self, username, key):
        return True

    def password_auth_supported(self):
        return self.steps[0] == "password"

    def validate_password(self, username, password):
        return password == self.password

    def kbdint_auth_supported(self):
        return self.steps[0] == "keyboard-interactive"

    def get_kbdint_challenge(self, username, lang, submethods):
        return "Login", "Say the word.", "", [("Word: ", False)]

    def validate_kbdint_response(self, username, responses):
        if list(responses) == [self.password]:
            return "", "", "", []  # Nothing more to ask, as servers with PAM say it.
        return not responses

    def session_requested(self):
        return Session(self.connection)

    async def server_requested(self, listen_host, listen_port):
        await asyncio.sleep(float(self.options.get("late", 0)))
        return True

    def connection_requested(self, dest_host, dest_port, orig_host, orig_port):
        channel = self.connection.create_tcp_channel()
        channel._recv_window = channel._init_recv_window = int(self.options.get("window", 2097152))
        channel._recv_pktsize = int(self.options.get("packet", 32768))
        if "answer" in self.options:
            message = bytes.fromhex(self.options["answer"])
            accept = channel._accept_data

            def answer_first(data, datatype=None):
                self.connection.send_packet(message[0], message[1:])
                accept(data, datatype)
            channel._accept_data = answer_first
        return channel, self.connection.forward_connection(dest_host, dest_port)


class Session(asyncssh.SSHServerSession):
    def __init__(self, connection):
        self.connection = connection

    def connection_made(self, channel):
        self.channel = channel

    def exec_requested(self, command):
        self.command = command
        return command in ("flood", "cut")

    def session_started(self):
        if self.command == "flood":
            self.flood = asyncio.ensure_future(self.ask())
        else:
            self.channel.write("half of the out")
            self.channel.close()

    async def ask(self):
        transport = self.connection._transport
        transport.pause_reading()
        while not transport.is_closing():
            self.connection.send_packet(80, asyncssh.packet.String(b"x" * 100), asyncssh.packet.Boolean(True))
            await asyncio.sleep(0.001 if transport.get_write_buffer_size() > 1 << 20 else 0)


async def main(options):
    algorithms = {"encryption_algs": options.get("ciphers"), "mac_algs": options.get("macs")}
    listener = await asyncssh.listen("127.0.0.1", 0, server_factory=lambda: Server(options),
                                     server_host_keys=[asyncssh.generate_private_key("ssh-rsa")],
                                     **{name: value.split(",") for name, value in algorithms.items() if value})
    listener.sockets[0].setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4096)  # The system takes no flood, either.
    print(listener.sockets[0].getsockname()[1], flush=True)
    await asyncio.get_running_loop().run_in_executor(None, sys.stdin.read)


if __name__ == "__main__":
    signal.signal(signal.SIGTERM, lambda *_: os._exit(0))
    asyncio.run(main(dict(argument.split("=", 1) for argument in sys.argv[1:])))
