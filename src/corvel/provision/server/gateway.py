# The gateway of an account: found only where installations put it, and asked only after everything
# on the way to it has been checked.
import hashlib, re, socket, stat, struct

PAIR = ("ondrel-gateway", "ondrel-mux")
KINDS = {"directory": stat.S_ISDIR, "file": stat.S_ISREG, "socket": stat.S_ISSOCK}


def secure(path, uid, kind="directory"):
    """Can nobody but this user have put it there?"""
    found = os.lstat(path)
    is_safe = KINDS[kind](found.st_mode) and found.st_uid == uid and not found.st_mode & 0o6022
    check(is_safe and (kind != "file" or found.st_nlink == 1),
          "Unsafe path, permissions, symlink or wrong file owner")


def directory(path, uid, create=False):
    at = "/"
    for name in [""] + path.strip("/").split("/"):
        at = os.path.join(at, name)
        if create and not os.path.lexists(at):
            os.mkdir(at, 0o700)
        owner = os.lstat(at).st_uid
        check(owner in (0, uid), "Foreign directory owner")
        secure(at, owner)
    secure(path, uid)


def sha256(path):
    digest = hashlib.sha256()
    with open(path, "rb") as file:
        for block in iter(lambda: file.read(1 << 20), b""):
            digest.update(block)
    return digest.hexdigest()


def checksums(generation, digests):
    lines = ("%s  versions/%s/bin/%s\n" % (digest, generation, name)
             for digest, name in zip(digests, PAIR))
    return "".join(lines).encode()


def verified_pair(account):
    """The managed gateway. Nothing of it runs before its checksums are those that were pinned."""
    link = account.generation()
    check(re.fullmatch("versions/[0-9a-f]{64}", link), "Invalid managed generation link")
    generation = link[len("versions/"):]
    folder = "%s/%s/bin" % (account.root, link)
    directory(folder, account.uid)
    pin = "%s/pair-%s.sha256" % (account.root, generation)
    check(os.path.lexists(pin), "Missing managed pair checksums")
    secure(pin, account.uid, "file")
    programs = [folder + "/" + name for name in PAIR]
    for program in programs:
        secure(program, account.uid, "file")
    expected = checksums(generation, map(sha256, programs))
    with open(pin, "rb") as file:
        check(file.read(len(expected) + 1) == expected, "Managed pair SHA-256 mismatch")
    check(account.generation() == link, "Managed generation changed")
    return programs[0]


def ask_capabilities(gateway):
    """The only call whose errors are looked at: they tell what the machine lacks."""
    try:
        ended = start([gateway, "--corvel-capabilities"])
    except FileNotFoundError:
        raise Refused("Missing Linux loader for Gateway")
    is_old = ended.returncode and re.search(b"version .GLIBC_[0-9.]+. not found", ended.stderr)
    check(not is_old, "Required glibc version not found for Gateway")
    missing = re.search(b"loading shared libraries: ([a-zA-Z0-9_.+-]+):", ended.stderr)
    check(not missing, "Missing library for Gateway: %s" % (missing and missing.group(1).decode()))
    check(ended.returncode == 0, "Incompatible gateway, Linux loader or libc")
    return ended.stdout.decode().strip()


def capabilities(gateway, uid, is_pair):
    """The version of a gateway that clients can manage."""
    folder = os.path.dirname(gateway)
    directory(folder, uid)
    secure(gateway, uid, "file")
    protocol, _, version = ask_capabilities(gateway).partition(" ")
    check(protocol == "ondrel-managed-v1", "Headless lacks Corvel owner and update capabilities")
    version_key(version)
    if is_pair:
        mux = folder + "/ondrel-mux"
        secure(mux, uid, "file")
        answer = run([mux, "--version"], "Incompatible Linux mux").decode().strip()
        check(answer == "ondrel-mux " + version, "Gateway and mux versions do not match")
    return version


class Account:
    def __init__(self, instance, uid, home):
        check(uid != 0, "Reconnect as a non-root owner")
        is_name = re.fullmatch("[a-zA-Z0-9_][a-zA-Z0-9_.-]{0,47}", instance)
        check(is_name and instance[-1] != "." and instance.lower() != "current", "Invalid instance")
        is_home = home == os.environ.get("HOME") and re.fullmatch("/[a-zA-Z0-9_./-]+", home)
        check(is_home and os.path.realpath(home) == home, "Unsafe or inconsistent SSH home")
        directory(home, uid)
        self.instance, self.uid, self.home = instance, uid, home
        self.runtime = "/run/user/%d" % uid
        is_runtime = os.environ.get("XDG_RUNTIME_DIR", self.runtime) == self.runtime
        check(is_runtime and os.path.isdir(self.runtime),
              "Missing or incorrect XDG runtime; check systemd user session")
        directory(self.runtime, uid)
        self.socket = "%s/ondrel-gateway/%s/control.sock" % (self.runtime, instance)
        self.root = "%s/.local/share/ondrel-managed/%s" % (home, instance)
        self.environment = dict(os.environ, XDG_RUNTIME_DIR=self.runtime,
                                XDG_CONFIG_HOME=home + "/.config",
                                DBUS_SESSION_BUS_ADDRESS="unix:path=" + self.runtime + "/bus")

    def generation(self):
        link = self.root + "/current"
        is_own = os.path.islink(link) and os.lstat(link).st_uid == self.uid
        check(is_own, "Incomplete managed installation; inspect current generation")
        return os.readlink(link)

    def locate(self):
        """The gateway, who owns it, and whether clients manage it."""
        if os.path.lexists(self.root):
            directory(self.root, self.uid)
            return verified_pair(self), self.uid, True
        places = ((self.home + "/.local/bin", self.uid), ("/usr/local/bin", 0), ("/usr/bin", 0))
        for folder, owner in places:
            if os.path.lexists(folder + "/ondrel-gateway"):
                return folder + "/ondrel-gateway", owner, False
        return None, None, False

    def peer(self, gateway):
        """The process of this gateway, if it runs."""
        if not os.path.lexists(self.socket):
            return None
        directory(os.path.dirname(self.socket), self.uid)
        secure(self.socket, self.uid, "socket")
        with socket.socket(socket.AF_UNIX) as connection:
            connection.settimeout(2)
            try:
                connection.connect(self.socket)
            except ConnectionRefusedError:
                return None
            credentials = connection.getsockopt(socket.SOL_SOCKET, socket.SO_PEERCRED, 12)
        pid, uid, _ = struct.unpack("3i", credentials)
        is_own = pid > 0 and uid == self.uid and os.path.samefile("/proc/%d/exe" % pid, gateway)
        check(is_own, "IPC belongs to another executable or service owner")
        return pid

    def rpc(self, gateway, payload, patience=12):
        return run([gateway, "owner"], "Live owner IPC unavailable or incompatible", payload,
                   self.environment, patience=patience)

    def snapshot(self, gateway):
        request = {"version": 1, "instance": self.instance, "boot": "",
                   "action": {"action": "snapshot"}}
        reply = json.loads(self.rpc(gateway, json.dumps(request).encode()))
        state = reply["snapshot"]
        is_answer = reply["version"] == 1 and reply.get("invitation") is None
        check(is_answer and state["instance"] == self.instance and state["boot"],
              "Wrong gateway instance or owner protocol")
        return state


def owner():
    """Hands a request of the owner to the gateway. Its answer is the only one that is ever written:
    silence can not be taken for it."""
    os.umask(0o077)
    try:
        header = json.loads(sys.stdin.buffer.readline())
        check(set(header) == {"login", "uid"}, "Expected owner identity")
        uid, _, home = identity(header)
        payload = sys.stdin.buffer.read()
        request = json.loads(payload)
        account = Account(request["instance"], uid, home)
        gateway, holder, is_managed = account.locate()
        check(gateway and account.peer(gateway), "No live gateway")
        capabilities(gateway, holder, is_managed)
        # A change may install something or ask a model; the client waits for 125 s.
        is_look = request["action"]["action"] == "snapshot"
        reply = account.rpc(gateway, payload, 12 if is_look else 120)
    except Exception:
        sys.exit(1)
    sys.stdout.buffer.write(reply)
