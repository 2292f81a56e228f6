# The recovery program that servers were installed with, in one piece and without its last line, which
# starts it. They keep it whatever version they update to, so it stays as it is.
# What every program shares: one request in, one reply out, and who we are.
import json, os, pwd, signal, subprocess, sys


class Refused(Exception):
    pass


def check(condition, reason):
    if not condition:
        raise Refused(reason)


def start(command, data=b"", env=None, patience=12):
    """The command once it has ended, with all that it wrote."""
    try:
        return subprocess.run(command, input=data, stdout=subprocess.PIPE, stderr=subprocess.PIPE,
                              env=env, timeout=patience)
    except subprocess.TimeoutExpired:
        raise Refused("Timeout; inspect actual service or account state before retrying")


def run(command, reason, data=b"", env=None, may_be_missing=False, patience=12):
    """What the command writes. With may_be_missing it may fail for a unit that does not exist."""
    try:
        ended = start(command, data, env, patience)
    except FileNotFoundError:
        name = os.path.basename(command[0])
        raise Refused("Missing Linux tool or incompatible executable loader: " + name)
    is_missing = may_be_missing and b"LoadState=not-found" in ended.stdout.splitlines()
    check(ended.returncode == 0 or is_missing, reason)
    return ended.stdout


def identity(request):
    """Our user, machine and home, where they are those that the client has logged in to."""
    check(sys.platform == "linux" and sys.version_info >= (3, 8), "Linux and Python 3.8+ required")
    arch = os.uname().machine
    check(arch in ("x86_64", "aarch64"), "Only x86_64 and aarch64 Linux are supported")
    uid, expected = os.getuid(), request["uid"]
    account = pwd.getpwuid(uid)
    is_first_probe = expected is None and request.get("op") == "probe"
    is_owner = type(expected) is int and expected == uid
    check(uid == os.geteuid() and account.pw_name == request["login"] and (is_owner or is_first_probe),
          "SSH login or effective owner changed")
    return uid, arch, account.pw_dir


def linger(user):
    """Do the services of this user go on without a login?"""
    command = ["/usr/bin/loginctl", "--no-ask-password", "show-user", user, "-p", "Linger"]
    answer = run(command, "Cannot verify systemd user persistence").strip()
    check(answer in (b"Linger=yes", b"Linger=no"), "Unknown systemd linger state")
    return answer == b"Linger=yes"


def version_key(text):
    """Sorts versions. A release comes after the development builds that led to it."""
    core, is_build, build = text.partition("-dev.")
    parts = core.split(".") + ([build] if is_build else [])

    def is_number(part):
        has_digits = part.isascii() and part.isdigit()
        return has_digits and (part == "0" or part[0] != "0") and int(part) < 1 << 64

    is_good = len(text) <= 64 and core.count(".") == 2 and all(map(is_number, parts))
    check(is_good, "Invalid Headless version")
    numbers = [int(part) for part in parts]
    return tuple(numbers[:3]), not is_build, numbers[3] if is_build else 0


def dispatch(entry):
    os.umask(0o077)
    for number in (signal.SIGTERM, signal.SIGHUP):
        # The login session ends. Our locks and temporary folders go with us.
        signal.signal(number, lambda *_: sys.exit(1))
    op, result, error = "invalid", None, None
    try:
        request = json.loads(sys.stdin.buffer.readline())
        op = request["op"]
        check(request["version"] == 1, "Wrong provisioning protocol version")
        has_body = op in ("install", "stage")
        check(has_body or not sys.stdin.buffer.read(1), "Unexpected request body")
        result = entry(request)
    except Refused as refusal:
        error = str(refusal)
    except PermissionError:
        error = "Permission denied; check file ownership, execute permissions and user services"
    except Exception:
        error = "Incomplete request or server state; inspect before retrying"
    if error and op in ("install", "stage"):
        while sys.stdin.buffer.read(1 << 20):  # whoever still sends would not read the refusal
            pass
    print(json.dumps({"version": 1, "op": op, "result": result, "error": error}))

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

# Runs before each start of the gateway. A power cut may have ended an update half-way: this lets the
# start go on, or first selects the old pair of programs again. It never runs either of them.
#
# No update replaces this program: installed servers have exactly installed/recover.py, and that one has
# to explain what update.py leaves behind. A change here only reaches servers that are installed later.
import fcntl

REFUSAL = "Boot recovery refused; inspect the managed transaction and user unit"
RECORD = ("source", "unit", "nonce", "old", "old_version", "old_hashes", "new", "new_version",
          "new_hashes", "boot", "port", "pin")
BOOT_ID = b"[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\n"
# In these phases of an update the new pair is complete.
CONFIRMED = ("installed", "mux-deferred")


def regular(account, path):
    secure(path, account.uid, "file")
    with open(path, "rb") as file:
        return file.read()


def digest(account, path):
    secure(path, account.uid, "file")
    return sha256(path)


def sync(folder):
    descriptor = os.open(folder, os.O_RDONLY | os.O_DIRECTORY | os.O_NOFOLLOW)
    try:
        os.fsync(descriptor)
    finally:
        os.close(descriptor)


def publish(path, data):
    """Replaces a file so that a power cut leaves the old content or the new."""
    folder = os.path.dirname(path)
    scratch = folder + "/.boot-" + os.urandom(16).hex()
    descriptor = os.open(scratch, os.O_WRONLY | os.O_CREAT | os.O_EXCL | os.O_NOFOLLOW, 0o600)
    with os.fdopen(descriptor, "wb") as file:
        file.write(data)
        file.flush()
        os.fsync(file.fileno())
    os.rename(scratch, path)
    sync(folder)


def phase_of(account):
    path = account.root + "/update-state"
    return regular(account, path).decode().strip() if os.path.lexists(path) else None


def links_to(account, path, target):
    found = os.lstat(path)
    return stat.S_ISLNK(found.st_mode) and found.st_uid == account.uid and os.readlink(path) == target


# ---- An update that was interrupted ----

def read_record(account, text, port):
    record = json.loads(text)
    check(set(record) == set(RECORD) and json.dumps(record).encode() == text, "record")
    is_newer = version_key(record["new_version"]) > version_key(record["old_version"])
    check(record["port"] == port and record["old"] != record["new"] and is_newer, "candidate")
    pairs = (record["old_hashes"], record["new_hashes"])
    check(all(type(pair) is list and len(pair) == 2 for pair in pairs), "pair")
    others = [record[name] for name in RECORD if name not in
              ("old_version", "new_version", "old_hashes", "new_hashes", "port")]
    is_digest = [type(value) is str and re.fullmatch("[0-9a-f]{64}", value)
                 for value in others + pairs[0] + pairs[1]]
    check(type(record["port"]) is int and all(is_digest), "digest")
    return record


def check_pins(account, record):
    """The unit and the source are still those that the update began with."""
    unit = "ondrel-headless-%s.service" % account.instance
    folder = account.home + "/.config/systemd/user"
    directory(folder, account.uid)
    source = digest(account, account.root + "/source.json")
    pin = regular(account, account.root + "/source.sha256").decode()
    is_same = record["unit"] == digest(account, folder + "/" + unit) and record["source"] == source
    check(is_same and pin == source, "pins")
    command = ["/usr/bin/systemctl", "--user", "--no-pager", "--no-ask-password", "show",
               "--property=FragmentPath,DropInPaths,NeedDaemonReload", unit]
    shown = run(command, "unit", env=account.environment).decode().splitlines()
    expected = ["FragmentPath=" + folder + "/" + unit, "DropInPaths=", "NeedDaemonReload=no"]
    check(sorted(shown) == sorted(expected), "unit")


def check_pair(account, generation, hashes):
    folder = "%s/versions/%s/bin" % (account.root, generation)
    directory(folder, account.uid)
    programs = [folder + "/" + name for name in PAIR]
    is_whole = [digest(account, program) for program in programs] == hashes
    check(is_whole and all(os.access(program, os.X_OK) for program in programs), "hashes")


def select_old(account, lock, old, new, phase, is_resumed):
    """Each step can be the last one before the next power cut."""
    if phase != "rollback":
        publish(account.root + "/update-state", b"rollback")
    previous, current = lock + "/previous", account.root + "/current"
    if not is_resumed:
        os.symlink(old, previous)
    check(links_to(account, current, new) and links_to(account, previous, old), "selection changed")
    os.rename(previous, current)
    sync(account.root)
    sync(lock)


def recover(account, lock, names, port):
    text = regular(account, lock + "/managed.json")
    phase = phase_of(account)
    if text == b"{}":  # nothing had been permitted yet
        harmless = (None, "preparing", "cancelled", "refused", "rolled-back") + CONFIRMED
        check(names == {"managed.json"} and phase in harmless, "preparation")
        return
    record = read_record(account, text, port)
    check_pins(account, record)
    old, new = "versions/" + record["old"], "versions/" + record["new"]
    current = account.generation()
    is_resumed = phase == "rollback" and "previous" in names
    if current == old:
        check(phase in ("preparing", "ready", "cancelled", "rollback", "rolled-back"), "old")
        permit = "next-" + record["nonce"]
        if phase == "ready" and permit in names:
            check(links_to(account, lock + "/" + permit, new), "permit")
            names = names - {permit}
    else:
        check(current == new and phase in ("ready", "checking", "rollback") + CONFIRMED, "new")
        if is_resumed:
            check(links_to(account, lock + "/previous", old), "previous")
            names = names - {"previous"}
    check(names == {"managed.json"}, "unexpected lock contents")
    for name in ("old", "new"):
        pin = regular(account, "%s/pair-%s.sha256" % (account.root, record[name]))
        check(pin == checksums(record[name], record[name + "_hashes"]), "pair pin")
    kept = "new" if phase in CONFIRMED else "old"
    check_pair(account, record[kept], record[kept + "_hashes"])
    if current == new and kept == "old":
        select_old(account, lock, old, new, phase, is_resumed)


# ---- Before a start ----

def enter_lock(account, lock, boot, has_started_before, port):
    """Whoever holds the lock now is at work, and nothing may start."""
    folder = os.open(lock, os.O_RDONLY | os.O_DIRECTORY | os.O_NOFOLLOW)
    try:
        fcntl.flock(folder, fcntl.LOCK_EX | fcntl.LOCK_NB)
        secure(lock, account.uid)
        check(os.path.samestat(os.fstat(folder), os.lstat(lock)), "lease")
        names = set(os.listdir(lock))
        if names == {"ssh-boot"}:
            check(regular(account, lock + "/ssh-boot") == boot, "stale SSH operation")
        else:
            check(has_started_before and "managed.json" in names, "unknown lease or boot")
            recover(account, lock, names, port)
        verified_pair(account)
        publish(account.root + "/gateway-boot-id", boot)
    finally:
        os.close(folder)


def before_start(account, port, boot):
    check(re.fullmatch(BOOT_ID, boot), "kernel boot")
    mark, lock = account.root + "/gateway-boot-id", account.root + "/.lock"
    last = regular(account, mark) if os.path.lexists(mark) else None
    check(last is None or re.fullmatch(BOOT_ID, last), "prior boot")
    if last == boot:  # the gateway is only started again, maybe by an update of its own
        verified_pair(account)
    elif os.path.lexists(lock):
        enter_lock(account, lock, boot, last is not None, port)
    else:
        verified_pair(account)
        publish(mark, boot)


def start_check(instance, port, expected):
    os.umask(0o077)
    uid, port = os.getuid(), int(port)
    check(uid == os.geteuid() and uid != 0 and 1024 <= port <= 65535, "owner")
    account = Account(instance, uid, pwd.getpwuid(uid).pw_dir)
    directory(account.root, uid)
    check(digest(account, account.root + "/recover.py") == expected, "helper")
    with open("/proc/sys/kernel/random/boot_id", "rb") as file:
        before_start(account, port, file.read())


def main():
    try:
        start_check(*sys.argv[1:])
    except Exception:
        sys.exit(REFUSAL)
