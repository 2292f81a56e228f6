# Looks at a managed service, and changes it only if it still is as the client has seen it: the guard
# is a digest of everything that could have moved.
PHASES = ("idle", "preparing", "ready", "checking", "rollback", "installed", "mux-deferred",
          "cancelled", "rolled-back", "refused", "halted")


def stamp(path):
    """Another one after each change of what lies there."""
    try:
        found = os.lstat(path)
    except FileNotFoundError:
        return None
    return [found.st_dev, found.st_ino, found.st_ctime_ns]


def check_autostart_link(service):
    if os.path.lexists(service.wants):
        directory(service.wants, service.uid)
    link = service.wants + "/" + service.unit
    if os.path.lexists(link):
        is_ours = (os.path.islink(link) and os.lstat(link).st_uid == service.uid
                   and os.readlink(link) in (service.unit_file, "../" + service.unit))
        check(is_ours, "Foreign autostart link")


def read_managed(service, found, inbox):
    def word(name, default):
        return small(service.root + "/" + name, service.uid, default).decode().strip()

    channel, _, is_pinned = found.source
    phase, blocked = word("update-state", b"idle"), word("update-refused", b"")
    check(phase in PHASES, "Unknown update phase")
    if blocked:
        version_key(blocked)
    newest = max(inbox, key=lambda name: version_key(inbox[name]), default="")
    if channel != "Official":
        channel = hashlib.sha256(channel["Preview"]["key"].encode()).hexdigest()
    return {"autostart": found.unit["UnitFileState"],
            "generation": service.generation()[len("versions/"):], "channel": channel,
            "verified": is_pinned, "recovery": os.path.exists(service.recovery), "phase": phase,
            "blocked": blocked, "queued": inbox.get(newest, ""), "queued_digest": newest}


def observe(service, request):
    report, found = look(service, request["login"])
    details = {"version": found.version, "live": found.live}
    basis = [request["login"], service.instance, service.port, service.home, report, boot_id().hex()]
    if found.live:
        basis.append([found.live[name]
                      for name in ("boot", "fingerprint", "address", "port", "clients")])
        found.live.update(asks=[], devices=[])
    if report["managed"]:
        live = found.live
        check(not live or (live["port"], live["address"]) == (service.port, "127.0.0.1"),
              "Unexpected live endpoint")
        check_autostart_link(service)
        inbox = queued(service)
        details["managed"] = read_managed(service, found, inbox)
        root = service.root + "/"
        paths = (service.unit_file, root + "current", service.wants, service.wants + "/" + service.unit,
                 root + "source.json", root + "source.sha256", root + "inbox")
        basis += [details["managed"], found.source[1], inbox] + [stamp(path) for path in paths]
        basis += [found.unit[name] for name in ("ActiveState", "MainPID", "InvocationID",
                                                "StateChangeTimestampMonotonic")]
    details["guard"] = hashlib.sha256(json.dumps(basis, sort_keys=True).encode()).hexdigest()
    return {"probe": report, "details": details}


def transaction(request):
    uid, _, home = identity(request)
    keys = {"op", "version", "login", "uid", "instance", "port", "guard"}
    check(set(request) == keys and uid != 0, "Invalid service request")
    service, op = Service(request, uid, home), request["op"]
    if op == "inspect":
        return observe(service, request)
    is_autostart = op in ("enable", "disable")
    check(is_autostart or op in ("start", "stop", "restart"), "Invalid service action")
    with service.locked():
        before = observe(service, request)
        details, is_running = before["details"], before["probe"]["running"]
        check(before["probe"]["managed"] and details["guard"] == request["guard"], "Service plan changed")
        check(op in ("stop", "disable") or details["managed"]["verified"], "Managed source is not pinned")
        if is_autostart:
            service.autostart(op == "enable")
        else:
            check(is_running == (op != "start"), "Service plan changed")
            service.operate(op, details["version"])
        after = observe(service, request)
    if is_autostart:
        boots = [(state["details"]["live"] or {}).get("boot") for state in (before, after)]
        check(boots[0] == boots[1], "Gateway changed during autostart operation")
    return after
