#!/usr/bin/env python3
"""Stands in for a program in which somebody talks to an agent.

usage: agent.py [--full-screen | --bare] FILE

Prints the file word by word, above a line that says what it does and a box to type into. With
--full-screen it does so on the alternate screen and asks for the mouse. With --bare there is only
a formula, with blank rows below it. "q" ends it.
"""
import os
import select
import shutil
import sys
import termios
import time
import tty

FORMULA = r"$$\sum_{k=1}^{n} k = \frac{n(n+1)}{2}$$"
WORD_TIME = 0.02  # seconds


def update(text):
    """Shown as a whole, as agents do it: nobody sees the cursor among the text."""
    sys.stdout.write("\x1b[?2026h" + text + "\x1b[?2026l")
    sys.stdout.flush()


def is_ended(seconds):
    ready = select.select([sys.stdin], [], [], seconds)[0]
    return bool(ready) and os.read(sys.stdin.fileno(), 100) in (b"q", b"")


def talk(words):
    """Each word has the white space behind it."""
    start = time.monotonic()
    line = ""
    rows_above = 0  # from the line at hand to the cursor
    while True:
        width = shutil.get_terminal_size().columns
        word = next(words, "")
        line += word
        status = f"working · {time.monotonic() - start:.1f} s"
        inner = "─" * (width - 2)
        text = f"\x1b[{rows_above}A\r\x1b[J" if rows_above else "\r\x1b[J"
        text += line.rstrip("\n").replace("\n", "\r\n")
        text += f"\r\n\r\n{status}\r\n╭{inner}╮\r\n│ >{' ' * (width - 4)}│\r\n╰{inner}╯"
        update(text + "\x1b[A\r\x1b[4C")
        if line.endswith("\n"):
            # The next one begins where the blank row is now.
            line = ""
            rows_above = 3
        else:
            rows_above = 4 + max(len(line) - 1, 0) // width
        if is_ended(WORD_TIME if word else 0.1):
            return


def words_of(text):
    for line in text.splitlines():
        *words, last = line.split(" ")
        yield from (word + " " for word in words)
        yield last + "\n"


def main():
    options = [a for a in sys.argv[1:] if a.startswith("--")]
    files = [a for a in sys.argv[1:] if not a.startswith("--")]
    if len(files) != 1 or options not in ([], ["--full-screen"], ["--bare"]):
        sys.exit(__doc__.split("\n\n")[1])
    with open(files[0]) as file:
        text = file.read()
    before = termios.tcgetattr(sys.stdin)
    tty.setraw(sys.stdin)
    try:
        if options:
            update("\x1b[?1049h\x1b[H")
        if options == ["--full-screen"]:
            update("\x1b[?1000h\x1b[?1006h")
        if options == ["--bare"]:
            update("\r\n" + FORMULA + "\r\n" * 7)
            while not is_ended(None):
                pass
        else:
            talk(words_of(text))
    finally:
        end = "\x1b[?1000l\x1b[?1006l\x1b[?1049l" if options else "\r\n\r\n"
        update(end)
        termios.tcsetattr(sys.stdin, termios.TCSADRAIN, before)


main()
