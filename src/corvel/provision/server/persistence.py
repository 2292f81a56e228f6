# Lets the services of an account go on without a login. It can act for no other account.


def persistence(request):
    uid, _, _ = identity(request)
    check(request["op"] == "persistence" and request["uid"] == uid != 0, "Service owner changed")
    if linger(request["login"]):
        return True
    run(["/usr/bin/loginctl", "--no-ask-password", "enable-linger"],
        "Cannot enable linger for this account; ask the server administrator")
    check(linger(request["login"]),
          "Linger not confirmed; check the service owner with the administrator")
    return True
