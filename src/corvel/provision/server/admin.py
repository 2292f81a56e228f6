# Looks at an account: which machine it is on, and which gateway it has.
import shutil


def check_port(port):
    try:
        with socket.socket() as probe:
            probe.bind(("127.0.0.1", port))
    except OSError:
        raise Refused("Loopback port unavailable; choose a free port")


def release_source(account):
    with open(account.root + "/source.json", "rb") as file:
        return "Official" if json.load(file) == "Official" else "Preview"


def describe(account, gateway, holder, is_managed):
    version = capabilities(gateway, holder, is_managed)
    is_running = account.peer(gateway) is not None
    if is_managed:
        label = release_source(account)
    else:
        is_on_path = shutil.which("ondrel-gateway")
        label = "Existing unmanaged installation" + ("" if is_on_path else ", not on PATH")
    if is_running:
        live = account.snapshot(gateway)["version"]
        check(live == version, "Live and installed versions differ")
    disk = ", mux %s on disk" % version if is_managed else ""
    return {"installed": True, "managed": is_managed, "running": is_running, "gateway": gateway,
            "summary": "%s; gateway %s%s" % (label, version, disk)}


def admin(request):
    uid, arch, home = identity(request)
    report = {"uid": uid, "arch": arch, "installed": False, "managed": False, "running": False,
              "linger": False, "gateway": "", "summary": "Initial root access only"}
    if uid == 0:
        check(request["op"] == "probe", "Root cannot run Headless")
        return report
    port = request["port"]
    check(type(port) is int and 1024 <= port <= 65535, "Expected a non-privileged server port")
    check(request["op"] == "probe", "Invalid service action")
    account = Account(request["instance"], uid, home)
    report["linger"] = linger(request["login"])
    gateway, holder, is_managed = account.locate()
    if gateway:
        report.update(describe(account, gateway, holder, is_managed))
    else:
        check_port(port)
        report["summary"] = "Headless not installed; loopback port available"
    if not report["linger"]:
        report["summary"] += "; linger off: no persistent service after logout"
    return report
