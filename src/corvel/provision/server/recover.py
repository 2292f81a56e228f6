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
