"""Joins a client on Windows to the brain in this distribution, and stores the pictures that are
pasted there. The client starts it with the brain's instance and the distribution's name.

Frames go both ways: u32 stream, u32 size, payload. Stream 1 is the brain's, stream 0 stores pictures:
the client sends bytes alone, and every path is chosen here. Exit codes: 0 the end, 41 a frame that
makes no sense, 42 there is no brain to be trusted.
"""
import errno, fcntl, hashlib, os, pwd, re, select, socket, stat, struct, sys, time

BLOCK = 65536
CLOSE = 0xFFFFFFFF
CONTROL, BRAIN = 0, 1
MOST_UNSENT = 1 << 20
START, DATA, STAGE, COMMIT, CANCEL = range(1, 6)
DONE, REFUSED, FULL = 0x80, 0x80, 0x85
PNG_START = b"\x89PNG\r\n\x1a\n"
PNG_END = b"\0\0\0\0IEND\xaeB`\x82"
FOLDER = ".ondrel-paste-v1"
LARGEST_PICTURE, MOST_FILES, MOST_BYTES = 5 << 20, 1024, 256 << 20
LIFETIME, PATIENCE = 7 * 86400, 30
FOLDER_FLAGS = os.O_RDONLY | os.O_DIRECTORY | os.O_NOFOLLOW | os.O_NONBLOCK | os.O_CLOEXEC
FILE_FLAGS = os.O_RDONLY | os.O_NOFOLLOW | os.O_NONBLOCK | os.O_CLOEXEC


class Refused(Exception):
    pass


class Full(Exception):
    pass


def need(condition):
    if not condition:
        raise Refused


def same(a, b):
    return (a.st_dev, a.st_ino) == (b.st_dev, b.st_ino)


# ---- The brain ----


def check(path, kind, others):
    found = os.lstat(path)
    need(kind(found.st_mode) and found.st_uid == os.getuid() and not found.st_mode & others)


def peer_uid(brain):
    pid, uid, _ = struct.unpack("3i", brain.getsockopt(socket.SOL_SOCKET, socket.SO_PEERCRED, 12))
    need(pid > 0)
    return uid


def reach_brain(instance, distribution):
    uid = os.getuid()
    account = pwd.getpwuid(uid)
    home = account.pw_dir
    need(sys.platform == "linux" and uid == os.geteuid())
    need(pwd.getpwnam(account.pw_name).pw_uid == uid)
    need(os.environ.get("WSL_DISTRO_NAME") == distribution)
    need(home.startswith("/") and home != "/" and home == os.environ.get("HOME"))
    need(os.path.realpath(home) == home)

    folders = [home]
    for name in (".local", "state", "ondrel", "mux"):
        folders.append(folders[-1] + "/" + name)
    run = folders[-1] + "/" + instance
    if len(os.fsencode(run)) + 1 + len("compat.sock.") + 10 > 107:
        folders = ["/tmp/ondrel-%d" % uid]
        run = folders[0] + "/" + instance
    for folder in folders:
        check(folder, stat.S_ISDIR, 0o077 if os.path.dirname(folder) == "/tmp" else 0o022)
    check(run, stat.S_ISDIR, 0o077)
    check(run + "/brain.sock", stat.S_ISSOCK, 0o077)
    brain = socket.socket(socket.AF_UNIX)
    brain.settimeout(3)
    brain.connect(run + "/brain.sock")
    need(peer_uid(brain) == uid)
    brain.setblocking(False)
    return brain


# ---- Where pictures lie ----


def private(file, links):
    return (stat.S_ISREG(file.st_mode) and file.st_uid == os.getuid()
            and stat.S_IMODE(file.st_mode) == 0o600 and file.st_nlink == links)


def open_folder(home, create):
    """No name on the way may be a link, or be swapped by somebody else."""
    uid = os.getuid()
    names = [name for name in home.split("/") if name]
    at = os.open("/", FOLDER_FLAGS)
    try:
        found = os.fstat(at)
        need(found.st_uid == 0 and not found.st_mode & 0o022)
        for left, name in zip(range(len(names) - 1, -1, -1), names):
            below = os.open(name, FOLDER_FLAGS, dir_fd=at)
            os.close(at)
            at, found = below, os.fstat(below)
            need(found.st_uid == uid or left and found.st_uid == 0)
            sticky = left and found.st_uid == 0 and found.st_mode & stat.S_ISVTX
            need(not found.st_mode & 0o022 or sticky)
        if create:
            try:
                os.mkdir(FOLDER, 0o700, dir_fd=at)
            except FileExistsError:
                pass
        folder = os.open(FOLDER, FOLDER_FLAGS, dir_fd=at)
        own = os.fstat(folder)
        if own.st_uid == uid and stat.S_IMODE(own.st_mode) == 0o700 and own.st_dev == found.st_dev:
            return folder
        os.close(folder)
        raise Refused
    finally:
        os.close(at)


def is_old(folder, name, seen):
    """A picture of ours that is a week old. Whatever else there is stays."""
    def changed(file):
        return max(file.st_mtime, file.st_ctime)
    if not re.fullmatch("[a-f0-9]{32}[.]png", name) or not private(seen, 1):
        return False
    if changed(seen) > time.time() - LIFETIME or not 45 <= seen.st_size <= LARGEST_PICTURE:
        return False
    file = os.open(name, FILE_FLAGS, dir_fd=folder)
    try:
        now = os.fstat(file)
        if not (same(now, seen) and private(now, 1) and now.st_size == seen.st_size
                and changed(now) == changed(seen)):
            return False
        if os.pread(file, 8, 0) != PNG_START or os.pread(file, 12, now.st_size - 12) != PNG_END:
            return False
        last = os.stat(name, dir_fd=folder, follow_symlinks=False)
        return same(last, now) and last.st_ctime_ns == now.st_ctime_ns
    finally:
        os.close(file)


def make_room(folder, size):
    names = os.listdir(folder)
    if len(names) > MOST_FILES:
        raise Full
    count = total = 0
    for name in names:
        seen = os.stat(name, dir_fd=folder, follow_symlinks=False)
        if is_old(folder, name, seen):
            os.unlink(name, dir_fd=folder)
        else:
            count, total = count + 1, total + seen.st_size
    if count >= MOST_FILES or total + size > MOST_BYTES:
        raise Full


class Ticket:
    """One picture on its way. It has no name before the end, and is gone when this is closed."""

    def __init__(self, key, size, digest, owner):
        self.key, self.size, self.digest, self.owner = key, size, digest, owner
        self.deadline = time.monotonic() + PATIENCE
        self.bytes = bytearray()
        self.folder = self.file = None

    def close(self):
        for descriptor in (self.file, self.folder):
            if descriptor is not None:
                os.close(descriptor)
        self.file = self.folder = None

    def stage(self):
        picture = bytes(self.bytes)
        need(self.file is None and len(picture) == self.size and picture.startswith(PNG_START)
             and picture.endswith(PNG_END) and hashlib.sha256(picture).digest() == self.digest)
        self.folder = open_folder(self.owner[1], True)
        fcntl.flock(self.folder, fcntl.LOCK_EX | fcntl.LOCK_NB)
        make_room(self.folder, self.size)
        file = os.open(".", os.O_TMPFILE | os.O_RDWR | os.O_CLOEXEC, 0o600, dir_fd=self.folder)
        try:
            os.fchmod(file, 0o600)
            need(private(os.fstat(file), 0))
            while picture:
                written = os.write(file, picture)
                need(written > 0)
                picture = picture[written:]
            os.fsync(file)
            self.file = os.open("/proc/self/fd/%d" % file, os.O_RDONLY | os.O_CLOEXEC)
            need(same(os.fstat(self.file), os.fstat(file)))
        finally:
            os.close(file)
        self.bytes = bytearray()

    def check_folder(self):
        again = open_folder(self.owner[1], False)
        try:
            need(same(os.fstat(again), os.fstat(self.folder)))
        finally:
            os.close(again)

    def publish(self, check_owner, check_peers):
        need(self.file is not None)
        self.check_folder()
        need(check_owner() == self.owner)
        staged = os.fstat(self.file)
        need(private(staged, 0) and staged.st_size == self.size)
        token = os.urandom(16)
        name = token.hex() + ".png"
        check_peers()
        os.link("/proc/self/fd/%d" % self.file, name, dst_dir_fd=self.folder, follow_symlinks=True)
        named = os.stat(name, dir_fd=self.folder, follow_symlinks=False)
        need(private(named, 1) and same(named, staged))
        self.check_folder()
        check_peers()
        return token


# ---- The client ----


def read_exactly(size):
    data = b""
    while len(data) < size:
        piece = os.read(0, size - len(data))
        if not piece:
            sys.exit(0)
        data += piece
    return data


def write(data):
    while data:
        data = data[os.write(1, data):]


class Relay:
    def __init__(self, brain):
        self.brain = brain
        self.is_open = False
        self.unsent = b""
        self.ticket = None

    def run(self):
        while True:
            ticket = self.ticket
            # A brain that is busy holds up the client, and loses nothing.
            readers = [0] if len(self.unsent) < MOST_UNSENT else []
            readers += [self.brain] if self.is_open else []
            writers = [self.brain] if self.unsent else []
            left = max(0, ticket.deadline - time.monotonic()) if ticket else None
            readable, writable, _ = select.select(readers, writers, [], left)
            self.drop_late_ticket()
            try:
                if writable:
                    self.unsent = self.unsent[self.brain.send(self.unsent):]
                if self.brain in readable:
                    data = self.brain.recv(BLOCK)
                    if not data:
                        self.end()
                    self.send(BRAIN, data)
            except BlockingIOError:
                pass
            except OSError:
                self.end()
            if 0 in readable:
                self.take_frame()

    def send(self, stream, data):
        write(struct.pack("<II", stream, len(data)) + data)

    def end(self):
        self.drop_ticket()
        write(struct.pack("<II", BRAIN, CLOSE))
        sys.exit(0)

    def take_frame(self):
        stream, size = struct.unpack("<II", read_exactly(8))
        if stream == CONTROL:
            if not 21 <= size <= BLOCK:
                sys.exit(41)
            self.control(read_exactly(size))
        elif size == CLOSE:
            if self.is_open and stream == BRAIN:
                self.end()
        elif size == 0:
            if stream != BRAIN or self.is_open:
                sys.exit(41)
            self.is_open = True
            self.send(BRAIN, b"")
        elif size > BLOCK:
            sys.exit(41)
        else:
            data = read_exactly(size)
            if self.is_open and stream == BRAIN:
                self.unsent += data

    # ---- Pictures ----

    def drop_ticket(self):
        if self.ticket:
            self.ticket.close()
        self.ticket = None

    def drop_late_ticket(self):
        if self.ticket and time.monotonic() >= self.ticket.deadline:
            self.drop_ticket()

    def owner(self):
        uid = os.getuid()
        need(peer_uid(self.brain) == uid == os.geteuid())
        account = pwd.getpwuid(uid)
        home = account.pw_dir
        need(account.pw_uid == uid and home == os.environ.get("HOME") and home.startswith("/"))
        need(home.strip("/") and ".." not in home.split("/"))
        return uid, home

    def check_peers(self):
        ends = select.POLLRDHUP | select.POLLHUP | select.POLLERR
        poll = select.poll()
        for peer in (self.brain, 0, 1):
            poll.register(peer, select.POLLRDHUP)
        need(not any(events & ends for _, events in poll.poll(0)))

    def control(self, block):
        op, stream, tag = struct.unpack("<BI16s", block[:21])
        key, payload = (stream, tag), block[21:]
        self.drop_late_ticket()
        is_ours = self.ticket is not None and self.ticket.key == key
        if op == CANCEL:
            if is_ours:
                self.drop_ticket()
            return
        try:
            answer = self.carry_out(op, key, payload, is_ours)
            if answer is None:
                return
            status = DONE | op
        except Full:
            status, answer = FULL, b""
        except OSError as error:
            is_full = error.errno in (errno.ENOSPC, errno.EDQUOT)
            status, answer = FULL if is_full else REFUSED, b""
        except (Refused, KeyError):
            status, answer = REFUSED, b""
        if status in (REFUSED, FULL):
            if is_ours:
                self.drop_ticket()
            elif op == DATA:
                return
        self.send(CONTROL, struct.pack("<BI16s", status, stream, tag) + answer)

    def carry_out(self, op, key, payload, is_ours):
        """The answer's payload; none where there is no answer."""
        need(self.is_open and key[0] == BRAIN)
        self.check_peers()
        if op == START:
            need(self.ticket is None and len(payload) == 36)
            size, digest = struct.unpack("<I32s", payload)
            need(0 < size <= LARGEST_PICTURE)
            self.ticket = Ticket(key, size, digest, self.owner())
            return b""
        need(is_ours)
        ticket = self.ticket
        if op == DATA:
            need(ticket.file is None and 0 < len(payload) <= ticket.size - len(ticket.bytes))
            ticket.bytes += payload
            return None
        need(op in (STAGE, COMMIT) and not payload)
        if op == STAGE:
            ticket.stage()
            return b""
        token = ticket.publish(self.owner, self.check_peers)
        self.drop_ticket()
        return token


def main():
    try:
        brain = reach_brain(*sys.argv[1:3])
    except (Refused, OSError, KeyError, TypeError, ValueError):
        sys.exit(42)
    if os.write(1, b"ODIMG001") != 8:
        sys.exit(41)
    Relay(brain).run()


main()
