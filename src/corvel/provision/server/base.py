# What every program shares: one request in, one reply out, and who we are.
import json, os, pwd, signal, subprocess, sys


class Refused(Exception):
    pass


class TookTooLong(Refused):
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
        raise TookTooLong("Timeout; inspect actual service or account state before retrying")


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
