#!/usr/bin/env python3
# Cuts the power after each file operation of an installation, a delivery, an update and a boot
# recovery, and looks at what the next start finds. The pieces run here as they are; only the service
# manager and the way to the home folder, which has to be safe from "/" on, are this test's own. A server
# that is updated has what is in installed/.
import errno, hashlib, json, os, shutil, socket, tempfile, types, unittest
from unittest import mock

HERE = os.path.dirname(os.path.abspath(__file__))
OLD, NEW, NONCE = "a" * 64, "b" * 64, "c" * 64
VERSIONS = {OLD: "0.6.0", NEW: "0.6.1"}
BOOTS = [b"%08d-0000-0000-0000-000000000000\n" % number for number in range(3)]
PORT, PASSED, REFUSED, CUT = 27027, 0, 1, 2
PREVIEW = {"Preview": {"key": "somebody"}}


def load(*pieces):
    """The pieces as one program, for accounts in a folder of this test."""
    program = {}
    for piece in pieces:
        with open("%s/%s.py" % (HERE, piece)) as file:
            exec(compile(file.read(), piece, "exec"), program)

    def account(self, instance, uid, home):
        self.instance, self.uid, self.home, self.environment = instance, uid, home, {}
        self.runtime, self.socket = home + "/run", home + "/run/control.sock"
        self.root = home + "/managed"

    def directory(path, uid, create=False):
        if create:
            os.makedirs(path, 0o700, exist_ok=True)
        program["secure"](path, uid)

    program["Account"].__init__ = account
    program["directory"] = directory
    return program


def write(path, data):
    with open(path, "wb") as file:
        file.write(data if type(data) is bytes else data.encode())


def digest(path):
    with open(path, "rb") as file:
        return hashlib.sha256(file.read()).hexdigest()


def make_pair(folder, generation):
    os.makedirs(folder, 0o700)
    for name in ("ondrel-gateway", "ondrel-mux"):
        write(folder + "/" + name, VERSIONS[generation] + name)
        os.chmod(folder + "/" + name, 0o700)


def listing(folder):
    """All that is in the folder, to see whether it has changed."""
    found = []
    for at, folders, files in os.walk(folder):
        for path in (at + "/" + name for name in folders + files):
            is_file = os.path.isfile(path) and not os.path.islink(path)
            found.append((path, digest(path) if is_file else os.path.islink(path) and os.readlink(path)))
    return sorted(found)


def attempt(work, before=lambda is_new: None, after=lambda: None):
    """How it ends. Both are called around each file operation."""
    real_open, makers = os.open, (os.mkdir, os.symlink)

    def watched(function):
        def call(*arguments, **options):
            before(function in makers or function == real_open and arguments[1] & os.O_CREAT)
            result = function(*arguments, **options)
            after()
            return result
        return call

    names = ("open", "fsync", "rename", "symlink", "mkdir", "unlink", "rmdir")
    first_free = os.open("/", os.O_RDONLY)
    try:
        with mock.patch.multiple(os, **{name: watched(getattr(os, name)) for name in names}):
            work()
    except SystemExit as end:
        return end.code
    except Exception:
        return REFUSED
    finally:
        os.closerange(first_free, first_free + 100)  # and the locks that it holds until it ends
    return PASSED


def fill_disk_after(operations):
    """From then on there is no room for anything new."""
    left = iter(range(operations))

    def check(is_new):
        if next(left, None) is None and is_new:
            raise OSError(errno.ENOSPC, "the disk is full")
    return check


class PowerCut(unittest.TestCase):
    def setUp(self):
        os.umask(0o077)
        folder = tempfile.TemporaryDirectory(dir="/dev/shm")  # no disk has to follow
        self.addCleanup(folder.cleanup)
        self.home, self.saved = folder.name + "/home", folder.name + "/saved"
        self.root = self.home + "/managed"
        self.units = self.home + "/.config/systemd/user"
        os.makedirs(self.units)
        os.mkdir(self.home + "/run")

    def save(self):
        shutil.copytree(self.home, self.saved, symlinks=True)

    def restore(self):
        shutil.rmtree(self.home)
        shutil.copytree(self.saved, self.home, symlinks=True)

    def each_cut(self, work, prepare=None):
        """Does it once, and then shows what a power cut would have left after each operation."""
        (prepare or self.restore)()
        left, is_copying = [], False

        def keep():
            nonlocal is_copying
            if not is_copying:  # which takes such operations, too
                is_copying = True
                left.append(tempfile.mkdtemp(dir=os.path.dirname(self.home)))
                shutil.copytree(self.home, left[-1], symlinks=True, dirs_exist_ok=True)
                is_copying = False

        self.assertEqual(attempt(work, after=keep), PASSED)
        keep()
        self.assertGreater(len(left), 3)
        for folder in left:
            shutil.rmtree(self.home)
            os.rename(folder, self.home)
            yield PASSED if folder == left[-1] else CUT

    def selected(self):
        return os.readlink(self.root + "/current")[len("versions/"):]

    def make_installation(self, program):
        os.makedirs(self.root + "/inbox")
        for generation in (OLD, NEW):
            make_pair("%s/versions/%s/bin" % (self.root, generation), generation)
            write("%s/pair-%s.sha256" % (self.root, generation),
                  program["checksums"](generation, self.pair(generation)))
        os.symlink("versions/" + OLD, self.root + "/current")
        write(self.root + "/source.json", json.dumps(PREVIEW))
        write(self.root + "/source.sha256", digest(self.root + "/source.json"))
        write(self.root + "/gateway-boot-id", BOOTS[0])

    def pair(self, generation):
        folder = "%s/versions/%s/bin/" % (self.root, generation)
        return [digest(folder + name) for name in ("ondrel-gateway", "ondrel-mux")]


    def make_unit(self, program):
        unit = self.units + "/ondrel-headless-main.service"
        write(unit, "the unit")
        shown = "FragmentPath=%s\nDropInPaths=\nNeedDaemonReload=no\n" % unit
        program["run"] = lambda *arguments, **options: shown.encode()
        return unit


class Recovery(PowerCut):
    def setUp(self):
        super().setUp()
        self.program = load("base", "gateway", "recover")
        self.make_installation(self.program)
        unit = self.make_unit(self.program)
        self.record = {
            "source": digest(self.root + "/source.json"), "unit": digest(unit), "nonce": NONCE,
            "old": OLD, "old_version": "0.6.0", "old_hashes": self.pair(OLD), "new": NEW,
            "new_version": "0.6.1", "new_hashes": self.pair(NEW), "boot": "d" * 64, "port": PORT,
            "pin": "e" * 64}
        self.save()

    def interrupt(self, phase, current, links=(), record=None):
        """An update that has stopped there."""
        self.restore()
        lock = self.root + "/.lock"
        os.mkdir(lock)
        write(lock + "/managed.json", record or json.dumps(self.record))
        for name, target in links:
            os.symlink("versions/" + target, lock + "/" + name)
        if phase:
            write(self.root + "/update-state", phase)
        os.remove(self.root + "/current")
        os.symlink("versions/" + current, self.root + "/current")

    def start(self, boot):
        account = self.program["Account"]("main", os.getuid(), self.home)
        return lambda: self.program["before_start"](account, PORT, BOOTS[boot])

    def test_selects_a_whole_pair_however_often_it_is_interrupted(self):
        permit, previous = ("next-" + NONCE, NEW), ("previous", OLD)
        cases = [(phase, OLD, (), OLD)
                 for phase in ("preparing", "ready", "cancelled", "rollback", "rolled-back")]
        cases += [("ready", OLD, [permit], OLD), ("ready", NEW, (), OLD), ("checking", NEW, (), OLD),
                  ("rollback", NEW, (), OLD), ("rollback", NEW, [previous], OLD),
                  ("installed", NEW, (), NEW), ("mux-deferred", NEW, (), NEW)]
        for phase, current, links, expected in cases:
            with self.subTest(phase=phase, current=current, links=links):
                for _ in self.each_cut(self.start(1), lambda: self.interrupt(phase, current, links)):
                    self.assertIn(self.selected(), (current, expected))
                    self.assertEqual(attempt(self.start(2)), PASSED)
                    self.assertEqual(self.selected(), expected)
                    self.assertEqual(attempt(self.start(2)), PASSED)

    def test_refuses_what_nobody_can_explain_and_changes_nothing(self):
        text = json.dumps(self.record)
        def changed(**fields):
            return json.dumps(dict(self.record, **fields))
        cases = [(phase, OLD, (), None) for phase in
                 (None, "idle", "checking", "installed", "mux-deferred", "refused", "halted")]
        cases += [(phase, NEW, (), None) for phase in
                  (None, "idle", "preparing", "cancelled", "rolled-back", "refused", "halted")]
        cases += [
            ("ready", OLD, [("next-" + NONCE, OLD)], None), ("ready", OLD, [("next-" + OLD, NEW)], None),
            ("checking", NEW, [("previous", OLD)], None), ("rollback", NEW, [("previous", NEW)], None),
            ("checking", NEW, (), text.replace(", ", ",", 1)), ("checking", NEW, (), text + "\n"),
            ("checking", NEW, (), changed(note=1)), ("checking", NEW, (), changed(port=1)),
            ("checking", NEW, (), changed(new_version="0.6.0")),
            ("checking", NEW, (), changed(unit=OLD)), ("checking", NEW, (), changed(source=OLD)),
            ("checking", NEW, (), changed(old_hashes=self.record["new_hashes"])),
            ("ready", OLD, (), "{}"), ("preparing", OLD, [("previous", OLD)], "{}")]
        for phase, current, links, record in cases:
            with self.subTest(phase=phase, current=current, links=links, record=record):
                self.interrupt(phase, current, links, record)
                before = listing(self.home)
                self.assertEqual(attempt(self.start(1)), REFUSED)
                self.assertEqual(listing(self.home), before)
        self.interrupt("preparing", OLD, (), "{}")
        self.assertEqual(attempt(self.start(1)), PASSED)

    def test_lets_only_the_live_change_of_a_client_start_the_gateway(self):
        lock = self.root + "/.lock"
        os.mkdir(lock)
        write(lock + "/ssh-boot", BOOTS[1])
        self.assertEqual(attempt(self.start(2)), REFUSED)
        self.assertEqual(attempt(self.start(1)), PASSED)
        # Started again within the same boot, it leaves the lock to whoever has it.
        write(lock + "/other", "")
        self.assertEqual(attempt(self.start(1)), PASSED)
        self.assertEqual(attempt(self.start(2)), REFUSED)
        shutil.rmtree(lock)
        self.assertEqual(attempt(self.start(2)), PASSED)
        write("%s/versions/%s/bin/ondrel-mux" % (self.root, OLD), "changed")
        self.assertEqual(attempt(self.start(2)), REFUSED)


class Deliveries(PowerCut):
    def setUp(self):
        super().setUp()
        self.program = program = load("base", "gateway", "service", "release")
        program["RECOVERY"] = hashlib.sha256(b"recovery").hexdigest()

        def capabilities(gateway, uid, is_pair):
            with open(gateway) as file:
                return file.read()[:len("0.6.0")]

        class Service(program["Service"]):
            """Without a service manager."""
            def ctl(self, *arguments):
                return b""

            def actual(self):
                return {"UnitFileState": "enabled"}

            def operate(self, verb, version):
                program["verified_pair"](self)

            def clean(self):
                program["check"](not os.path.lexists(self.root), "not clean")

        program["capabilities"] = capabilities
        self.service = Service({"instance": "main", "port": PORT}, os.getuid(), self.home)
        self.bundle = {"digest": NEW, "meta": {"version": "0.6.1", "arch": "x86_64", "channel": PREVIEW}}

    def receive(self, folder):
        """What has arrived, before anything of it is selected."""
        make_pair(folder + "/pair/bin", NEW)
        os.mkdir(folder + "/queue")
        for name in ("SHA256SUMS", "SHA256SUMS.minisig", "archive.tar.gz"):
            write(folder + "/queue/" + name, name)

    def test_knows_the_unit_of_installed_servers(self):
        with open(HERE + "/installed/ondrel-headless-main.service") as unit:
            text = unit.read().replace("/home/user/.local/share/ondrel-managed/main", self.root)
        text = text.replace("/run/user/1000", self.service.runtime)
        self.assertEqual(self.service.unit_text("e" * 64), text)

    def test_a_lock_outlives_no_power_cut(self):
        self.make_installation(self.program)
        write(self.root + "/recover.py", "recovery")
        self.program["boot_id"] = lambda: BOOTS[1]

        def change():
            with self.service.locked():
                pass

        lock = self.root + "/.lock"
        for names, expected in (({"ssh-boot": BOOTS[0]}, PASSED), ({"ssh-boot": BOOTS[1]}, REFUSED),
                                ({}, REFUSED), ({"ssh-boot": BOOTS[0], "managed.json": "{}"}, REFUSED)):
            with self.subTest(names=names):
                os.mkdir(lock)
                for name, data in names.items():
                    write(lock + "/" + name, data)
                before = listing(lock)
                self.assertEqual(attempt(change), expected)
                if expected == REFUSED:
                    self.assertEqual(listing(lock), before)
                    shutil.rmtree(lock)
                self.assertFalse(os.path.lexists(lock))

    def test_an_installation_never_selects_half_a_pair(self):
        upload = self.home + "/tmp1"
        self.receive(upload)
        self.save()
        for end in self.each_cut(lambda: self.program["install"](self.service, upload, self.bundle,
                                                                 b"recovery")):
            if os.path.lexists(self.root + "/current"):
                self.program["verified_pair"](self.service)
                self.assertTrue(self.service.pinned_source()[2])
            else:
                self.assertEqual(end, CUT)

    def test_a_delivery_is_queued_whole_or_not_at_all(self):
        self.make_installation(self.program)
        upload = self.root + "/inbox/tmp1"
        self.receive(upload)
        self.save()
        for end in self.each_cut(lambda: self.program["stage"](self.service, upload, self.bundle)):
            self.assertEqual(self.selected(), OLD)
            if self.program["queued"](self.service):
                entry = self.root + "/inbox/" + NEW
                self.assertEqual(sorted(os.listdir(entry)), ["SHA256SUMS", "SHA256SUMS.minisig",
                                                             "archive.tar.gz", "bin", "bundle.json"])
                self.assertEqual([digest(entry + "/bin/" + name) for name in self.program["PAIR"]],
                                 self.pair(NEW))
            else:
                self.assertEqual(end, CUT)


class Updates(PowerCut):
    """Without a service manager: the pair that is selected at a restart is the one that runs, if it
    works."""
    def setUp(self):
        super().setUp()
        self.program = program = load("base", "gateway", "service", "recover", "update")
        self.make_installation(program)
        shutil.rmtree(self.root + "/versions/" + NEW)
        os.remove("%s/pair-%s.sha256" % (self.root, NEW))
        # New servers get today's recovery program, and others keep the one that they have.
        self.recoveries = [program, load("installed/recover")]
        for recovery in self.recoveries:
            self.make_unit(recovery)
        os.mkdir(self.root + "/inbox/" + NEW)
        write(self.root + "/inbox/" + NEW + "/bundle.json", json.dumps({"version": "0.6.1"}))
        write(self.root + "/inbox/" + NEW + "/archive.tar.gz", "archive")
        os.mkdir(self.root + "/inbox/tmp1")  # of an upload long ago
        os.utime(self.root + "/inbox/tmp1", (0, 0))
        self.start_gateway()
        self.save()
        self.nothing_goes_wrong()
        test = self

        class Service(program["Service"]):
            def ctl(self, *arguments):
                if arguments[0] == "restart":
                    test.start_gateway()
                return b""

            def actual(self):
                return {}

            def ready(self, version, previous):
                if test.hitches:
                    raise test.hitches.pop()
                program["verified_pair"](self)
                is_right = VERSIONS[test.selected()] == version and test.running() == test.selected()
                program["check"](is_right, "not healthy")
                return self.snapshot(self.program)

            def peer(self, gateway):
                program["check"](test.running() in ("", test.selected()), "another executable")
                return 1 if test.running() else None

            def snapshot(self, gateway):
                version = VERSIONS[test.selected()]
                return {"version": version, "mux_version": "0.6.0", "fingerprint": "e" * 64}

        def unpack(command, data, patience):
            _, order, release, folder = command
            assert order == "unpack" and json.loads(data) == {"version": "0.6.1", "channel": PREVIEW}
            if not self.has_right_key:
                return types.SimpleNamespace(returncode=3, stdout=b"", stderr=b"wrong key\n")
            os.rmdir(folder)
            make_pair(folder, os.path.basename(release))
            return types.SimpleNamespace(returncode=0, stdout=NEW.encode() + b"\n", stderr=b"")

        def capabilities(gateway, uid, is_pair):
            with open(gateway) as file:
                return file.read()[:len("0.6.0")]

        no_sleep = mock.patch("time.sleep")
        no_sleep.start()
        self.addCleanup(no_sleep.stop)
        program.update(start=unpack, capabilities=capabilities, print=lambda *_, **__: None,
                       quiet_time=lambda _: self.quiet_time)
        program["shutil"] = types.SimpleNamespace(
            rmtree=shutil.rmtree, disk_usage=lambda _: types.SimpleNamespace(free=self.room))
        self.service = Service({"instance": "main", "port": PORT}, os.getuid(), self.home)

    def nothing_goes_wrong(self):
        self.has_right_key, self.quiet_time, self.broken, self.room = True, 600, (), 1 << 30
        self.hitches = []  # of a gateway that works

    def start_gateway(self):
        is_broken = self.selected() in getattr(self, "broken", ())
        write(self.home + "/run/gateway", "" if is_broken else self.selected())

    def running(self):
        with open(self.home + "/run/gateway") as file:
            return file.read()

    def update(self, boot=0, quiet=600):
        def work():
            self.program["boot_id"] = lambda: BOOTS[boot]
            self.program["update"](self.service, quiet)
        return work

    def start_machine(self, recovery, boot):
        def work():
            recovery["before_start"](self.service, PORT, BOOTS[boot])
            self.start_gateway()
        return work

    def state(self):
        """The version, what is written about it, and how much is left over."""
        def word(name):
            return self.program["small"](self.root + "/" + name, os.getuid(), b"").decode()
        known = {"current", "inbox", "versions", "source.json", "source.sha256", "gateway-boot-id",
                 "update-state", "update-refused", "update.log", "pair-%s.sha256" % OLD,
                 "pair-%s.sha256" % NEW}
        left = os.listdir(self.root + "/inbox") + sorted(set(os.listdir(self.root)) - known)
        return VERSIONS[self.selected()], word("update-state"), word("update-refused"), left

    def test_ends_well_however_often_it_is_interrupted(self):
        cases = [((), ("0.6.1", "mux-deferred", "", [])), ((NEW,), ("0.6.0", "rolled-back", "0.6.1", []))]
        for self.broken, expected in cases:
            for recovery in self.recoveries + [None]:  # without one only the program was ended
                with self.subTest(broken=self.broken, recovery=recovery and self.recoveries.index(recovery)):
                    for _ in self.each_cut(self.update()):
                        self.program["verified_pair"](self.service)
                        if recovery:
                            self.assertEqual(attempt(self.start_machine(recovery, 1)), PASSED)
                        self.assertEqual(attempt(self.update(int(bool(recovery)))), PASSED)
                        self.assertEqual(self.state(), expected)
                        self.assertEqual(self.running(), self.selected())

    def test_does_not_blame_a_release_whose_gateway_was_killed_once_or_is_busy(self):
        for hitches in ([ConnectionResetError], [socket.timeout] * 3, [self.program["TookTooLong"]] * 3):
            with self.subTest(hitches=hitches):
                self.restore()
                self.hitches = list(hitches)
                self.assertEqual(attempt(self.update()), PASSED)
                self.assertEqual(self.state(), ("0.6.1", "mux-deferred", "", []))

    def test_a_full_disk_leaves_a_gateway_or_somebody_who_brings_it_back(self):
        cases = [((), ("0.6.1", "mux-deferred", "", [])), ((NEW,), ("0.6.0", "rolled-back", "0.6.1", []))]
        for self.broken, expected in cases:
            for operations in range(100):  # more than it needs
                with self.subTest(broken=self.broken, operations=operations):
                    self.restore()
                    if attempt(self.update(), fill_disk_after(operations)) != self.program["HALF_WAY"]:
                        self.assertNotEqual(self.running(), "")
                    self.assertEqual(attempt(self.update()), PASSED)
                    self.assertEqual((self.state(), self.running()), (expected, self.selected()))

    def test_tells_why_it_does_not_install_a_release(self):
        lock = self.root + "/.lock"
        cases = [
            (dict(has_right_key=False), "wrong key", ("0.6.0", "refused", "", [])),
            (dict(quiet_time=599), "somebody types", ("0.6.0", "cancelled", "", [NEW])),
            (dict(room=10), "almost full", ("0.6.0", "cancelled", "", [NEW])),
            (dict(broken=(NEW,)), "not healthy", ("0.6.0", "rolled-back", "0.6.1", [])),
            (dict(broken=(OLD, NEW)), "does not start any more", ("0.6.0", "halted", "0.6.1", []))]
        for faults, words, expected in cases:
            with self.subTest(faults=faults):
                self.restore()
                self.nothing_goes_wrong()
                self.__dict__.update(faults)
                attempt(self.update())
                with open(self.root + "/update.log") as log:
                    self.assertIn(words, log.read())
                self.assertEqual(self.state(), expected)
        self.restore()
        os.mkdir(lock)  # somebody changes something
        self.assertEqual(attempt(self.update()), REFUSED)
        self.assertEqual(self.state(), ("0.6.0", "", "", [NEW, ".lock"]))


if __name__ == "__main__":
    unittest.main()
