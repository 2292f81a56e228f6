# Installs the first release in an account, and puts later ones into the inbox of the gateway, which
# applies them by itself.
import tempfile


def receive(path, size, expected):
    """One file of the upload."""
    check(size > 0, "Empty release component")
    digest = hashlib.sha256()
    with open(path, "xb") as file:
        while size > 0:
            block = sys.stdin.buffer.read(min(size, 1 << 20))
            check(block, "Incomplete transfer; no package published")
            digest.update(block)
            file.write(block)
            size -= len(block)
        file.flush()
        os.fsync(file.fileno())
    check(digest.hexdigest() == expected, "Failed on-server SHA-256 check")


def receive_all(folder, bundle, is_first):
    os.makedirs(folder + "/pair/bin", 0o700)
    paths = [folder + "/pair/bin/" + name for name in PAIR]
    files = bundle["files"]
    if not is_first:
        os.mkdir(folder + "/queue", 0o700)
        paths += [folder + "/queue/" + name
                  for name in ("SHA256SUMS", "SHA256SUMS.minisig", "archive.tar.gz")]
        check(files and files[-1]["sha256"] == bundle["digest"], "Wrong archive digest")
    check(len(paths) == len(files), "Incomplete release manifest")
    for path, file in zip(paths, files):
        receive(path, file["size"], file["sha256"])
    check(not sys.stdin.buffer.read(1), "Unexpected trailing bytes in release")
    for path in paths[:len(PAIR)]:
        os.chmod(path, 0o700)


def install(service, folder, bundle, recovery):
    """Leaves a running service behind, or what is there for somebody to look at."""
    meta, generation = bundle["meta"], bundle["digest"]
    new = folder + "/pair/bin/"
    check(capabilities(new + PAIR[0], service.uid, True) == meta["version"],
          "Release version does not match signed version")
    check(hashlib.sha256(recovery).hexdigest() == RECOVERY, "Changed boot recovery program")
    service.clean()
    directory(service.units, service.uid, create=True)
    directory(service.root, service.uid, create=True)
    with service.locked(recovery):
        root = service.root + "/"
        for name in ("inbox", "versions", "config"):
            os.mkdir(root + name, 0o700)
        source = json.dumps(meta["channel"]).encode()
        write(root + "source.json", source)
        write(root + "source.sha256", hashlib.sha256(source).hexdigest().encode())
        digests = [sha256(new + name) for name in PAIR]
        write(root + "pair-%s.sha256" % generation, checksums(generation, digests))
        os.rename(folder + "/pair", root + "versions/" + generation)
        os.symlink("versions/" + generation, root + "current")
        write(service.unit_file, service.unit_text(RECOVERY).encode())
        service.ctl("daemon-reload")
        service.operate("start", meta["version"])
        service.ctl("enable", service.unit)
        check(service.actual()["UnitFileState"] == "enabled",
              "Gateway started; autostart not confirmed")


def stage(service, folder, bundle):
    meta, key = bundle["meta"], version_key(bundle["meta"]["version"])
    with service.locked():
        channel, _, is_pinned = service.pinned_source()
        check(is_pinned, "Changed managed source pin")
        service.actual()
        gateway, holder, is_managed = service.locate()
        check(is_managed and channel == meta["channel"], "Managed source changed")
        current = capabilities(gateway, holder, True)
        check(key > version_key(current), "Not newer than current generation")
        check(capabilities(folder + "/pair/bin/" + PAIR[0], service.uid, True) == meta["version"],
              "Wrong candidate version")
        target = "%s/inbox/%s" % (service.root, bundle["digest"])
        versions = queued(service).values()
        check(not os.path.lexists(target), "This release is already queued")
        check(all(key > version_key(version) for version in versions),
              "An equal or newer release is already queued")
        queue = folder + "/queue"
        os.rename(folder + "/pair/bin", queue + "/bin")
        write(queue + "/bundle.json", json.dumps(meta).encode())
        os.rename(queue, target)


def staging_folder(service, bundle, is_first):
    """On the disk of the installation, so that a whole upload can be renamed into place."""
    if is_first:
        service.clean()
        folder = service.root
        while folder != service.home and not os.path.lexists(folder):
            folder = os.path.dirname(folder)
    else:
        directory(service.root, service.uid)
        check(service.pinned_source()[0] == bundle["meta"]["channel"],
              "Update channel or pinned Preview key differs")
        folder = service.root + "/inbox"
    directory(folder, service.uid)
    return folder


def deliver(request, service, arch):
    bundle, is_first = request["bundle"], request["op"] == "install"
    meta = bundle["meta"]
    check(meta["arch"] == arch and re.fullmatch("[0-9a-f]{64}", bundle["digest"]),
          "Wrong architecture or digest")
    check(len(json.dumps(meta["channel"])) <= 16384, "Pinned source exceeds managed metadata limit")
    try:
        import ssl
    except ImportError:
        raise Refused("Python ssl support is required for gateway health checks")
    check(os.access("/usr/bin/systemd-run", os.X_OK), "Managed updates require systemd-run")
    with tempfile.TemporaryDirectory(dir=staging_folder(service, bundle, is_first)) as folder:
        receive_all(folder, bundle, is_first)
        if is_first:
            install(service, folder, bundle, request["recovery"].encode())
        else:
            stage(service, folder, bundle)


def admin(request):
    op, (uid, arch, home) = request["op"], identity(request)
    if uid == 0:
        check(op == "probe", "Root cannot run Headless")
        return look_as_root(uid, arch)
    service = Service(request, uid, home)
    if op == "probe":
        return look(service, request["login"])[0]
    if op in ("install", "stage"):
        check(linger(request["login"]),
              "Persistent service unavailable: enable linger for this account first")
        deliver(request, service, arch)
        return True
    with service.locked():
        gateway, holder, is_managed = service.locate()
        check(is_managed, "Not a managed installation")
        service.operate(op, capabilities(gateway, holder, True))
    return True
