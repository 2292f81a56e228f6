# Installs the newest release from the inbox. The gateway starts this when nobody has typed for a while,
# and it outlives the gateway that it replaces. The terminals live on in the mux that has them; the new
# one takes over when the gateway starts and there are none.
#
# The power may go after each step, and this program may be ended. What it leaves is then what
# recover.py can explain before the next start, and take_back() after it:
#   .lock/managed.json    "{}" while a release is prepared, then the record of the change
#   update-state          how far it is
#   current               the old pair up to the phase "ready", then the new one
# For people, and for clients that would deliver it again:
#   update.log            what has happened
#   update-refused        the newest version that does not work here
import ctypes, glob, tempfile

SCRATCH = ".update-"  # begins the names of what may be thrown away
LONGEST_LOG = 1 << 18
LONGEST_UPLOAD = 86400
# An exit code: there is no gateway that would start this again, so systemd does.
HALF_WAY = 3


class Unfit(Refused):
    """The release is not what it should be."""


def tell(service, text):
    path = service.root + "/update.log"
    with contextlib.suppress(OSError):  # a full disk is no reason to stop half-way
        print(text, flush=True)
        is_long = os.path.lexists(path) and os.lstat(path).st_size > LONGEST_LOG
        flags = os.O_WRONLY | os.O_CREAT | os.O_NOFOLLOW | (os.O_TRUNC if is_long else os.O_APPEND)
        with open(os.open(path, flags, 0o600), "w") as log:
            log.write("%s %s\n" % (time.strftime("%Y-%m-%d %H:%M:%S"), text))


# ---- Who may work here ----

def hold(folder):
    """False where somebody else does. Held until this program ends."""
    descriptor = os.open(folder, os.O_RDONLY | os.O_DIRECTORY | os.O_NOFOLLOW)
    try:
        fcntl.flock(descriptor, fcntl.LOCK_EX | fcntl.LOCK_NB)
        return os.path.samestat(os.fstat(descriptor), os.lstat(folder))
    except (BlockingIOError, FileNotFoundError):
        return False


def rename_new(source, target):
    """Fails where something has the name, be it an empty folder."""
    here, no_replace = -100, 1
    libc = ctypes.CDLL(None, use_errno=True)
    if libc.renameat2(here, source.encode(), here, target.encode(), no_replace) != 0:
        raise OSError(ctypes.get_errno(), "rename", target)


def scratch(service):
    return tempfile.mkdtemp(prefix=SCRATCH, dir=service.root)


def discard(service, path):
    """Gone as a whole, whenever the power goes. It needs no room on the disk."""
    doomed = service.root + "/" + SCRATCH + os.urandom(16).hex()
    os.rename(path, doomed)
    sync(os.path.dirname(path))
    shutil.rmtree(doomed)


def lock_up(service, lock):
    """The lock appears together with what recover.py wants to find in it."""
    check(not os.path.lexists(lock), "somebody else changes the installation, or has left .lock behind")
    publish(service.root + "/update-state", b"preparing")
    folder = scratch(service)
    write(folder + "/managed.json", b"{}")
    sync(folder)
    hold(folder)
    rename_new(folder, lock)
    sync(service.root)


# ---- The steps of an update ----

def unpack(service, gateway, name, version, channel):
    """Puts the pair into versions/. The programs that were delivered beside the archive are of no use:
    these come out of it, once the pinned key is found to have signed it."""
    release = "%s/inbox/%s" % (service.root, name)
    # Unpacked it is some three times as long. The old version needs room, too, to come back.
    needed = 10 * os.path.getsize(release + "/archive.tar.gz")
    check(shutil.disk_usage(service.root).free > needed, "the disk is almost full")
    folder = scratch(service)
    os.mkdir(folder + "/bin", 0o700)
    asked = json.dumps({"version": version, "channel": channel}).encode()
    ended = start([gateway, "unpack", release, folder + "/bin"], asked, patience=300)
    if ended.returncode != 0 or ended.stdout.decode().strip() != name:
        shutil.rmtree(folder)
        is_bad = ended.returncode in (0, 3)
        reason = ended.stderr.decode("ascii", "backslashreplace").strip() or "its archive has another name"
        raise (Unfit if is_bad else Refused)(reason)
    sync(folder)
    target = service.root + "/versions/" + name
    if os.path.lexists(target):  # of an earlier try
        discard(service, target)
    os.rename(folder, target)
    sync(service.root + "/versions")
    return ["%s/bin/%s" % (target, program) for program in PAIR]


def restart(service, version, previous=None):
    service.ctl("reset-failed", service.unit)  # after some failures it would start no more
    service.ctl("restart", service.unit)
    return service.healthy(version, previous)


def select_new(service, lock, record):
    """From here on a power cut leads back to the old pair, until the new one is known to work."""
    state, new = service.root + "/update-state", "versions/" + record["new"]
    folder = scratch(service)  # recover.py allows nothing else in the lock
    write(folder + "/record", json.dumps(record).encode())
    os.rename(folder + "/record", lock + "/managed.json")
    os.rmdir(folder)
    sync(lock)
    publish(state, b"ready")
    permit = "%s/next-%s" % (lock, record["nonce"])
    os.symlink(new, permit)
    os.rename(permit, service.root + "/current")
    sync(service.root)
    sync(lock)
    publish(state, b"checking")


@contextlib.contextmanager
def blaming(service, version):
    """What fails here is the new version. Nobody is to deliver it again."""
    try:
        yield
    except Exception as failure:
        publish(service.root + "/update-refused", version.encode())
        raise Unfit("it does not work here: %s" % failure)


def install_release(service, lock, name, version, quiet):
    """Gives the phase in which it ends."""
    root = service.root
    channel, source, is_pinned = service.pinned_source()
    check(is_pinned, "source.sha256 is not that of source.json")
    service.actual()
    check(small(root + "/gateway-boot-id", service.uid, b"") == boot_id(),
          "nothing would take the update back after a power cut")
    gateway, old_version = selected(service)
    old = service.generation()[len("versions/"):]
    before = service.snapshot(gateway)

    programs = unpack(service, gateway, name, version, channel)
    hashes = [sha256(program) for program in programs]
    publish("%s/pair-%s.sha256" % (root, name), checksums(name, hashes))
    with blaming(service, version):
        check(capabilities(programs[0], service.uid, True) == version, "it says another version")
    record = {"source": source, "unit": sha256(service.unit_file), "nonce": os.urandom(32).hex(),
              "old": old, "old_version": old_version,
              "old_hashes": [sha256("%s/versions/%s/bin/%s" % (root, old, program)) for program in PAIR],
              "new": name, "new_version": version, "new_hashes": hashes,
              "boot": hashlib.sha256(boot_id()).hexdigest(), "port": service.port,
              "pin": before["fingerprint"].lower()}
    check(quiet_time(service) >= quiet, "somebody types")
    select_new(service, lock, record)
    with blaming(service, version):
        live = restart(service, version, before)
    return "installed" if has_new_mux(live) else "mux-deferred"


def has_new_mux(live):
    return live["mux_version"] == live["version"]


def quiet_time(service):
    """For how many seconds nobody has typed."""
    with socket.socket(socket.AF_UNIX) as gateway:
        gateway.settimeout(10)
        gateway.connect(service.socket)
        gateway.sendall(b"quiet")
        gateway.shutdown(socket.SHUT_WR)
        return float(gateway.recv(64))


# ---- From its start to its end ----

def selected(service):
    gateway, holder, _ = service.locate()
    return gateway, capabilities(gateway, holder, True)


def is_running(service):
    """Is it the selected pair that runs?"""
    try:
        return service.peer(service.program) is not None
    except (Refused, OSError):  # another one, or it has just ended
        return False


def take_back(service, lock):
    """Ends an update that has stopped half-way, now or before the machine was started again."""
    state = service.root + "/update-state"
    has_begun = small(lock + "/managed.json", service.uid) != b"{}"
    try:
        recover(service, lock, set(os.listdir(lock)), service.port)
    except Refused as refusal:
        raise Refused("somebody has to look at .lock and update-state (%s)" % refusal)
    end = {"rollback": b"rolled-back", "preparing": b"cancelled", "ready": b"cancelled"}
    if phase_of(service) in end:
        publish(state, end[phase_of(service)])
    failure = None
    if has_begun and not is_running(service):  # else its owner may have stopped it
        try:
            restart(service, selected(service)[1])
        except Exception as error:
            failure = error
    discard(service, lock)
    if failure:
        publish(state, b"halted")
        raise Refused("the version before does not start any more: %s" % failure)


def drop_outdated(service, current):
    """Releases that nobody needs here. Gives the others."""
    newest = version_key(current)
    refused = small(service.root + "/update-refused", service.uid, b"").decode().strip()
    if refused:
        newest = max(newest, version_key(refused))
    inbox = queued(service)
    for name in [name for name in inbox if version_key(inbox[name]) <= newest]:
        discard(service, "%s/inbox/%s" % (service.root, name))
        del inbox[name]
    return inbox


def drop_old_pairs(service, kept):
    for name in os.listdir(service.root + "/versions"):
        if name not in kept:
            discard(service, "%s/versions/%s" % (service.root, name))
            with contextlib.suppress(FileNotFoundError):
                os.unlink("%s/pair-%s.sha256" % (service.root, name))


def install_newest(service, quiet):
    if not queued(service):
        return
    inbox = drop_outdated(service, selected(service)[1])
    if not inbox:
        return
    name = max(inbox, key=lambda name: version_key(inbox[name]))
    version, old = inbox[name], service.generation()
    state, lock = service.root + "/update-state", service.root + "/.lock"
    lock_up(service, lock)
    try:
        phase = install_release(service, lock, name, version, quiet)
        publish(state, phase.encode())
    except Exception as failure:
        tell(service, "%s is not installed: %s" % (version, failure))
        if isinstance(failure, Unfit):
            discard(service, "%s/inbox/%s" % (service.root, name))
            if phase_of(service) == "preparing":
                publish(state, b"refused")
        take_back(service, lock)
        return
    drop_outdated(service, version)
    drop_old_pairs(service, (old[len("versions/"):], name))
    discard(service, lock)
    is_whole = phase == "installed"
    tell(service, version + " is installed"
         + ("" if is_whole else "; the terminals stay with the mux that has them"))


def tidy_up(service):
    for name in os.listdir(service.root):
        if name.startswith(SCRATCH):
            shutil.rmtree(service.root + "/" + name)
        elif name.startswith(".boot-"):  # of publish()
            os.unlink(service.root + "/" + name)
    for upload in glob.glob(service.root + "/inbox/tmp*"):  # a power cut has left it behind
        if os.lstat(upload).st_mtime < time.time() - LONGEST_UPLOAD:
            discard(service, upload)
    lock = service.root + "/.lock"
    if os.path.lexists(lock + "/managed.json"):
        check(hold(lock), "somebody has the lock of another update")
        tell(service, "an update was interrupted")
        take_back(service, lock)
    if phase_of(service) == "mux-deferred" and has_new_mux(service.snapshot(service.program)):
        publish(service.root + "/update-state", b"installed")


def update(service, quiet):
    if not hold(service.root):
        return  # another one is at work
    try:
        tidy_up(service)
        if quiet is not None and phase_of(service) != "halted":
            install_newest(service, quiet)
    except Exception as failure:
        tell(service, "the update has failed: %s" % failure)
        is_half_way = os.path.lexists(service.root + "/.lock/managed.json") and not is_running(service)
        sys.exit(HALF_WAY if is_half_way else 1)


def apply_updates():
    """For an instance and its port. The third argument is for how many seconds nobody may have typed;
    without it, only what was left behind is put in order."""
    os.umask(0o077)
    instance, port, *quiet = sys.argv[1:]
    uid = os.getuid()
    service = Service({"instance": instance, "port": int(port)}, uid, pwd.getpwuid(uid).pw_dir)
    directory(service.root, uid)
    update(service, float(quiet[0]) if quiet else None)
