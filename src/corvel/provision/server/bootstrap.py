# Makes a new account for a service, as root: with one key that may log in, and with services that go
# on without a login. It touches nothing that was there before.
import grp, re, stat

KEY = "(ssh-ed25519|ssh-rsa|ecdsa-sha2-nistp(256|384|521)) [A-Za-z0-9+/]+=*"


def exists(find, name):
    try:
        find(name)
    except KeyError:
        return False
    return True


def fresh(login):
    """The home of an account that is yet to be made."""
    check(not exists(pwd.getpwnam, login) and not exists(grp.getgrnam, login),
          "Account or group already exists; choose another login")
    homes = os.lstat("/home")
    check(stat.S_ISDIR(homes.st_mode) and homes.st_uid == 0 and not homes.st_mode & 0o022,
          "Unsafe /home directory")
    home = "/home/" + login
    check(not os.path.lexists(home), "Home already exists; refusing to reuse it")
    is_fit = os.path.isdir("/run/systemd/system") and os.access("/usr/bin/loginctl", os.X_OK)
    check(is_fit, "A Linux systemd host with loginctl is required")
    return home


def grant(home, account, key):
    """The home stays closed to its user until everything is there."""
    is_as_asked = account.pw_uid != 0 and account.pw_gid != 0 and account.pw_dir == home
    check(is_as_asked, "Unexpected new UID, group or home")
    folder, file = home + "/.ssh", home + "/.ssh/authorized_keys"
    os.mkdir(home, 0o700)
    os.mkdir(folder, 0o700)
    with open(file, "xb") as keys:
        keys.write(key)
    os.chmod(file, 0o600)
    for path in (file, folder, home):
        os.chown(path, account.pw_uid, account.pw_gid, follow_symlinks=False)


def bootstrap(request):
    uid, _, _ = identity(request)
    is_root = uid == 0 and request["op"] == "bootstrap" and request["login"] == "root"
    check(is_root, "Initial root login required")
    login, key = request["new_login"], request["public_key"]
    check(login != "root" and re.fullmatch("[a-z][a-z0-9_-]{0,31}", login), "Invalid owner login")
    check(re.fullmatch(KEY, key), "Expected one public SSH key without options")
    key = key.encode() + b"\n"
    run(["/usr/bin/ssh-keygen", "-l", "-f", "-"], "Invalid public SSH key", key)
    home = fresh(login)
    run(["/usr/sbin/useradd", "--no-create-home", "--user-group", "--home-dir", home, "--shell", "/bin/sh",
         "--", login], "User creation not confirmed; inspect account state")
    try:
        grant(home, pwd.getpwnam(login), key)
    except Exception:
        raise Refused("Account created; SSH access not confirmed. Inspect the new home before continuing")
    try:
        command = ["/usr/bin/loginctl", "--no-ask-password", "enable-linger", login]
        run(command, "Linger not enabled")
        check(linger(login), "Linger not enabled")
    except Exception:
        raise Refused("Account and key installed; check linger for the new account")
    return True
