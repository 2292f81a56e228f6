# The systemd unit that runs the gateway of an account: what it looks like, who may change it, and
# starting and stopping it. What an update of ours must not disturb is in the managed root:
#   current -> versions/GENERATION    the pair of programs that runs
#   pair-GENERATION.sha256            its checksums
#   source.json, source.sha256        where its releases come from
#   recover.py                        what looks at all of this before each start
#   .lock/                            whoever changes anything
import contextlib, fcntl, shutil, time

# The digest of exactly the recovery program that this client sends.
RECOVERY = "@recovery_digest@"
PROPERTIES = ("LoadState FragmentPath DropInPaths NeedDaemonReload ExecStartPre ExecStart KillMode "
              "Restart ActiveState MainPID UnitFileState InvocationID StateChangeTimestampMonotonic "
              "Environment UnsetEnvironment EnvironmentFiles")
NOT_READY = "Gateway readiness or compatible live mux not confirmed; inspect service state"
READY_WITHIN = 90  # room for handing the sessions over, and for one refused try


def boot_id():
    with open("/proc/sys/kernel/random/boot_id", "rb") as file:
        return file.read()


def write(path, data):
    """A new file, safe on the disk."""
    descriptor = os.open(path, os.O_WRONLY | os.O_CREAT | os.O_EXCL | os.O_NOFOLLOW, 0o600)
    with os.fdopen(descriptor, "wb") as file:
        file.write(data)
        file.flush()
        os.fsync(file.fileno())


def small(path, uid, default=None):
    """A file that describes something. Without a default it has to be there."""
    if default is not None and not os.path.lexists(path):
        return default
    secure(path, uid, "file")
    with open(path, "rb") as file:
        data = file.read(16385)
    check(len(data) < 16385, "Oversized managed metadata")
    return data


def certificate(port):
    """The fingerprint of whoever answers at this port."""
    import ssl
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_CLIENT)
    context.check_hostname, context.verify_mode = False, ssl.CERT_NONE
    with socket.create_connection(("127.0.0.1", port), 2) as plain:
        with context.wrap_socket(plain) as connection:
            return hashlib.sha256(connection.getpeercert(True)).hexdigest()


class Service(Account):
    def __init__(self, request, uid, home):
        port = request["port"]
        check(type(port) is int and 1024 <= port <= 65535, "Expected a non-privileged server port")
        super().__init__(request["instance"], uid, home)
        self.port = port
        self.unit = "ondrel-headless-%s.service" % self.instance
        self.units = home + "/.config/systemd/user"
        self.unit_file = self.units + "/" + self.unit
        self.wants = self.units + "/default.target.wants"
        self.recovery = self.root + "/recover.py"
        self.program = self.root + "/current/bin/ondrel-gateway"
        self.launch = ("%s --instance %s --config-dir %s/config run --bind 127.0.0.1 --port %d "
                       "--auto-start-mux --update-mode silent"
                       % (self.program, self.instance, self.root, port))
        self.variables = ["ONDREL_MANAGED=1", "ONDREL_UPDATE_MODE=silent",
                          "ONDREL_MANAGED_INSTANCE=" + self.instance,
                          "XDG_RUNTIME_DIR=" + self.runtime]

    # ---- The unit ----

    def start_check(self, digest):
        return "/usr/bin/python3 -I -S -B %s %s %d %s" % (self.recovery, self.instance, self.port, digest)

    def unit_text(self, digest):
        """Installed servers have exactly this, and no update rewrites it: with another text here they
        could not be managed any more. Without a digest there is no recovery program yet."""
        lines = ["[Unit]", "Description=ondrel Headless " + self.instance, "[Service]", "Type=simple"]
        lines += ["Environment=" + variable for variable in self.variables]
        lines += ["UnsetEnvironment=ONDREL_MUX_BINARY", "UMask=0077"]
        lines += ["ExecStartPre=" + self.start_check(digest)] if digest else []
        lines += ["ExecStart=" + self.launch, "KillMode=process", "Restart=on-failure",
                  "[Install]", "WantedBy=default.target"]
        return "".join(line + "\n" for line in lines)

    def ctl(self, *arguments):
        # A gateway that stops hands its sessions over first.
        patience = 50 if arguments[0] in ("start", "stop", "restart") else 12
        return run(("/usr/bin/systemctl", "--user", "--no-ask-password", "--no-pager") + arguments,
                   "systemd user manager unavailable or service operation failed; check the user journal",
                   env=self.environment, may_be_missing=arguments[0] == "show", patience=patience)

    def show(self):
        output = self.ctl("show", "--property=" + ",".join(PROPERTIES.split()), self.unit).decode()
        state = dict.fromkeys(PROPERTIES.split(), "")  # some are left out where they are empty
        state.update(line.split("=", 1) for line in output.splitlines() if "=" in line)
        return state

    def actual(self):
        """The state of the unit, which is ours to the letter."""
        directory(self.units, self.uid)
        text = small(self.unit_file, self.uid).decode()
        digest = None
        if os.path.lexists(self.recovery):
            # Another client may have installed another edition of it.
            named = re.search("^ExecStartPre=.* ([0-9a-f]{64})$", text, re.MULTILINE)
            digest = named.group(1) if named else RECOVERY
        check(text == self.unit_text(digest), "Not the expected managed unit, instance or port")
        if digest:
            secure(self.recovery, self.uid, "file")
            check(sha256(self.recovery) == digest, "Changed boot recovery program")

        state = self.show()
        before = state["ExecStartPre"]
        expected = "{ path=/usr/bin/python3 ; argv[]=%s ; ignore_errors=no ; " % self.start_check(digest)
        is_safe = before.startswith(expected) and before.count("argv[]=") == 1 if digest else not before
        check(is_safe, "Unsafe effective ExecStartPre")
        start = state["ExecStart"]
        wanted = {"LoadState": "loaded", "FragmentPath": self.unit_file, "DropInPaths": "",
                  "NeedDaemonReload": "no", "UnsetEnvironment": "ONDREL_MUX_BINARY",
                  "EnvironmentFiles": "", "KillMode": "process", "Restart": "on-failure"}
        is_exact = all(state[name] == value for name, value in wanted.items())
        is_launch = start.startswith("{ path=%s ; argv[]=%s ; " % (self.program, self.launch))
        check(is_exact and is_launch and start.count("argv[]=") == 1
              and sorted(state["Environment"].split()) == sorted(self.variables),
              "Unsafe effective user unit, environment, drop-in, ExecStart, KillMode or restart policy")
        return state

    def clean(self):
        """Nothing is installed here, also not in part."""
        check(self.locate()[0] is None and not self.is_answering(), "Headless or IPC already exists")
        if os.path.lexists(self.wants):
            directory(self.wants, self.uid)
        is_known = os.path.lexists(self.unit_file) or os.path.lexists(self.wants + "/" + self.unit)
        check(not is_known and self.show()["LoadState"] == "not-found",
              "Existing user unit; no changes made")
        check(not shutil.which("ondrel-gateway"),
              "Gateway is on PATH outside the supported installation prefixes")
        try:
            with socket.socket() as probe:
                probe.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
                probe.bind(("127.0.0.1", self.port))
        except OSError:
            raise Refused("Loopback port unavailable; choose a free port")

    def is_answering(self):
        """A gateway that was killed leaves its socket behind."""
        with socket.socket(socket.AF_UNIX) as connection:
            connection.settimeout(2)
            try:
                connection.connect(self.socket)
            except (FileNotFoundError, ConnectionRefusedError):
                return False
        return True

    # ---- Changes ----

    @contextlib.contextmanager
    def locked(self, recovery=None):
        """Nobody else changes the installation meanwhile. A start is known to be ours, which the
        recovery program asks for."""
        directory(self.root, self.uid)
        lock = self.root + "/.lock"
        try:
            os.mkdir(lock, 0o700)
        except FileExistsError:
            check(self.inherits(lock),
                  "Headless operation in progress or interrupted; inspect the update lock")
        marker = lock + "/ssh-boot"
        try:
            if recovery:
                write(self.recovery, recovery)
            if os.path.lexists(self.recovery):
                write(marker, boot_id())
            yield
        finally:
            with contextlib.suppress(FileNotFoundError):
                os.unlink(marker)
            os.rmdir(lock)

    def inherits(self, lock):
        """After a power cut: whoever left the mark of another boot is gone, and then so is the mark.
        One that is empty is being written."""
        marker, folder = lock + "/ssh-boot", None
        try:
            folder = os.open(lock, os.O_RDONLY | os.O_DIRECTORY | os.O_NOFOLLOW)
            fcntl.flock(folder, fcntl.LOCK_EX | fcntl.LOCK_NB)
            secure(lock, self.uid)
            is_left = (os.listdir(lock) == ["ssh-boot"]
                       and small(marker, self.uid) not in (b"", boot_id()))
            if is_left:
                os.unlink(marker)
            return is_left
        except OSError:  # somebody is at work there
            return False
        finally:
            if folder is not None:
                os.close(folder)

    def pinned_source(self):
        """Where releases come from, and whether its checksum says so too."""
        data = small(self.root + "/source.json", self.uid)
        channel = json.loads(data)
        preview = channel.get("Preview") if type(channel) is dict and len(channel) == 1 else None
        key = preview.get("key") if type(preview) is dict and len(preview) == 1 else None
        check(channel == "Official" or (type(key) is str and key), "Invalid pinned source")
        pin = hashlib.sha256(data).hexdigest()
        return channel, pin, small(self.root + "/source.sha256", self.uid, b"") == pin.encode()

    def operate(self, verb, version):
        check(verb in ("start", "stop", "restart"), "Invalid service action")
        before = self.actual()
        pid = self.peer(self.program)
        check(pid is None or str(pid) == before["MainPID"], "IPC and managed service PID differ")
        previous = self.snapshot(self.program) if verb == "restart" and pid else None
        self.ctl(verb, self.unit)
        if verb != "stop":
            return self.healthy(version, previous)
        after = self.actual()
        is_stopped = after["ActiveState"] == "inactive" and after["MainPID"] == "0"
        check(is_stopped and not self.peer(self.program), "Gateway stop not confirmed")

    def healthy(self, version, previous):
        deadline, was_killed = time.monotonic() + READY_WITHIN, False
        while time.monotonic() < deadline:
            try:
                if live := self.ready(version, previous):
                    return live
            except (FileNotFoundError, TookTooLong, socket.timeout):  # its socket is being made, or it is busy
                pass
            except Exception:
                # Somebody may have killed it, which says nothing of the release: systemd starts it again.
                if was_killed:
                    raise
                was_killed = True
            time.sleep(0.25)
        raise Refused(NOT_READY)

    def ready(self, version, previous):
        """What the gateway tells of itself once it works; None until then."""
        state = self.actual()
        check(state["ActiveState"] != "failed", NOT_READY)  # nobody starts it again
        pid = self.peer(self.program)
        if state["ActiveState"] != "active" or not pid or str(pid) != state["MainPID"]:
            return None
        live = self.snapshot(self.program)
        check((live["version"], live["address"], live["port"]) == (version, "127.0.0.1", self.port),
              "Unexpected live gateway version or endpoint")
        is_new = previous is None or (live["boot"] != previous["boot"]
                                      and live["fingerprint"] == previous["fingerprint"])
        check(is_new, "Restart not confirmed or gateway TLS identity changed")
        if not live["mux_ready"] or not live["mux_version"]:
            return None
        check(certificate(self.port) == live["fingerprint"].lower(),
              "Gateway TLS fingerprint differs from owner IPC")
        check(self.peer(self.program) == pid, "Gateway changed during health check")
        return live

    def autostart(self, is_wanted):
        old, new = ("disabled", "enabled") if is_wanted else ("enabled", "disabled")
        before = self.actual()
        check(before["UnitFileState"] == old, "Unexpected autostart state")
        self.ctl("enable" if is_wanted else "disable", self.unit)
        after = self.actual()
        is_same = all(after[name] == before[name] for name in ("MainPID", "ActiveState"))
        check(after["UnitFileState"] == new and is_same, "Autostart change not confirmed")


# ---- Looking at an account ----

def queued(service):
    """The releases in the inbox and their versions."""
    inbox = service.root + "/inbox"
    directory(inbox, service.uid)
    found = {}
    for name in os.listdir(inbox):
        if re.fullmatch("[0-9a-f]{64}", name):
            secure(inbox + "/" + name, service.uid)
            found[name] = json.loads(small(inbox + "/" + name + "/bundle.json", service.uid))["version"]
            version_key(found[name])
    return found


class Found:
    """What an account has, with all that a closer look wants to know."""
    version, unit, live, source = "", None, None, None


def look(service, user):
    """The report for the client, and what it is made of."""
    found = Found()
    report = {"uid": service.uid, "arch": os.uname().machine, "installed": False, "managed": False,
              "running": False, "linger": linger(user), "gateway": "",
              "summary": "Headless not installed; loopback port available"}
    gateway, holder, is_managed = service.locate()
    if gateway:
        found.version = capabilities(gateway, holder, is_managed)
        pid = service.peer(gateway)
        if is_managed:
            label = describe_managed(service, found, pid)
        else:
            is_on_path = shutil.which("ondrel-gateway")
            label = "Existing unmanaged installation" + ("" if is_on_path else ", not on PATH")
        if pid:
            found.live = service.snapshot(gateway)
            check(found.live["version"] == found.version, "Live and installed versions differ")
        on_disk = ", mux %s on disk" % found.version if is_managed else ""
        report.update(installed=True, managed=is_managed, running=pid is not None, gateway=gateway,
                      summary="%s; gateway %s%s" % (label, found.version, on_disk))
    else:
        service.clean()
    if not report["linger"]:
        report["summary"] += "; linger off: no persistent service after logout"
    return report, found


def describe_managed(service, found, pid):
    found.unit = service.actual()
    is_active = found.unit["ActiveState"] == "active"
    check(str(pid or 0) == found.unit["MainPID"] and is_active == (pid is not None),
          "Service and live IPC do not agree")
    found.source = service.pinned_source()
    name = "Official" if found.source[0] == "Official" else "Preview"
    return name + ", autostart " + ("on" if found.unit["UnitFileState"] == "enabled" else "off")


def look_as_root(uid, arch):
    return {"uid": uid, "arch": arch, "installed": False, "managed": False, "running": False,
            "linger": False, "gateway": "", "summary": "Initial root access only"}
