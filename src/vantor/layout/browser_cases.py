#!/usr/bin/env python3
"""Makes the expected boxes of browser_test.cc: random trees, laid out by Chromium.

    ./browser_cases.py > browser_cases.txt

A tree starts with a line "= KIND WIDTH HEIGHT", the space around its root. Then
follows a line for each node, in document order: how deep it stands, its style,
"|", and its box (x, y, width, height) measured from its parent's corner.
STYLE below says what the words of a style mean.

Other seeds make other trees, and --kinds some kinds only: a good way to check a
change. About one tree in a thousand has a box that we put elsewhere, in corners
like a column whose width follows from where another box makes it wrap. The seed
of the table has none.
"""

import argparse
import html
import json
import os
import random
import re
import shutil
import subprocess
import tempfile


def length(value):
    return value if value == "auto" or value.endswith("%") else value + "px"


def lengths(value):
    return " ".join(length(part) for part in value.split(","))


def placement(value):
    return " / ".join(re.sub("^s", "span ", part) for part in value.split("/"))


# A word of the table: the CSS property it stands for and how its value is written there.
STYLE = {
    "display": ("display", str),
    "position": ("position", str),
    "w": ("width", length),
    "h": ("height", length),
    "minw": ("min-width", length),
    "minh": ("min-height", length),
    "maxw": ("max-width", length),
    "maxh": ("max-height", length),
    "ratio": ("aspect-ratio", str),
    "m": ("margin", lengths),
    "p": ("padding", lengths),
    "b": ("border-width", lengths),
    "inset": ("inset", lengths),
    "gap": ("gap", lengths),  # rows, columns
    "dir": ("flex-direction", str),
    "wrap": ("flex-wrap", str),
    "grow": ("flex-grow", str),
    "shrink": ("flex-shrink", str),
    "basis": ("flex-basis", length),
    "items": ("align-items", str),
    "self": ("align-self", str),
    "content": ("align-content", str),
    "justify": ("justify-content", str),
    "over": ("overflow", lambda value: value.replace(",", " ")),
    "cols": ("grid-template-columns", "repeat({}, minmax(0, 1fr))".format),
    "rows": ("grid-template-rows", "repeat({}, minmax(0, 1fr))".format),
    "col": ("grid-column", placement),
    "row": ("grid-row", placement),
}

# Two more words: "bar", the width of scrollbars, and "text", a leaf of COUNT
# boxes of WIDTH by HEIGHT that wrap like words.
PAGE = """<!doctype html><style>
body { margin: 0 }
.space { display: flow-root; position: relative }
.node { position: relative; box-sizing: border-box; border: 0 solid }
.root { contain: layout }
.text, .text * { font-size: 0; line-height: 0 }
.line { display: inline-block; overflow: hidden }
.line i { display: inline-block }
.node::-webkit-scrollbar { width: 0; height: 0 }
.bar5::-webkit-scrollbar { width: 5px; height: 5px }
.bar12::-webkit-scrollbar { width: 12px; height: 12px }
</style>%s<pre id=boxes></pre><script>
const boxes = [];
for (const node of document.querySelectorAll('.node')) {
  const box = node.getBoundingClientRect(), parent = node.parentNode.getBoundingClientRect();
  const shown = node.getClientRects().length > 0;
  boxes.push(shown ? [box.x - parent.x, box.y - parent.y, box.width, box.height] : [0, 0, 0, 0]);
}
document.getElementById('boxes').textContent = JSON.stringify(boxes);
</script>"""


class Node:
    def __init__(self, **style):
        self.style = {name: str(value) for name, value in style.items()}
        self.children = []

    def html(self, root=False):
        css, classes, inside = [], ["node"], "".join(child.html() for child in self.children)
        if root:
            classes.append("root")
        for name, value in self.style.items():
            if name == "bar":
                classes.append("bar" + value)
            elif name == "text":
                count, width, height = value.split(",")
                box = f'<i style="width:{width}px;height:{height}px"></i>'
                classes.append("text")
                inside = f"<span class=line>{box * int(count)}</span>"
            else:
                css.append(STYLE[name][0] + ":" + STYLE[name][1](value))
        return f'<div class="{" ".join(classes)}" style="{";".join(css)}">{inside}</div>'

    def lines(self, boxes, depth=0):
        box = " ".join(f"{value:.2f}".rstrip("0").rstrip(".") for value in next(boxes))
        style = " ".join(f"{name}={value}" for name, value in self.style.items() if value != "block")
        yield f"{depth} {style} | {box}".replace("  ", " ")
        for child in self.children:
            yield from child.lines(boxes, depth + 1)


class Maker:
    """Random trees that look like something a person would write."""

    def __init__(self, random_, kind):
        self.random = random_
        self.kind = kind

    def chance(self, share):
        return self.random.random() < share

    def pixels(self, low, high):
        return str(self.random.randint(low, high))

    def size(self, low, high):
        return self.random.choice(["25%", "50%", "100%"]) if self.chance(0.25) else self.pixels(low, high)

    def edges(self, low, high, auto=0.0, percent=0.0):
        def edge():
            if self.chance(auto):
                return "auto"
            return "10%" if self.chance(percent) else self.pixels(low, high)

        return ",".join(edge() for _ in range(4))

    def display(self):
        kinds = {
            "block": ["block"] * 6 + ["flex"],
            "flex": ["flex"] * 5 + ["block"] * 2,
            "grid": ["grid"] * 3 + ["block", "flex"],
            "absolute": ["block", "flex", "grid"],
            "mixed": ["block", "flex", "flex", "grid"],
        }
        return self.random.choice(kinds[self.kind])

    def tree(self):
        root = self.node(None, 0)
        root.style.pop("position", None)
        root.style.pop("inset", None)
        if root.style["display"] == "none":
            root.style["display"] = "flex"
        return root

    def node(self, parent, depth):
        choose, chance = self.random.choice, self.chance
        leaf = depth == 3 or depth > 0 and chance(0.45)
        node = Node()
        style = node.style
        if leaf and chance(0.6):
            style["text"] = f"{self.random.randint(1, 9)},{choose([7, 11, 13, 19, 23])},{choose([8, 14, 17, 20])}"
        elif not leaf:
            style["display"] = self.display()
            self.container(style)
        elif chance(0.8):
            style.update(w=self.pixels(5, 80), h=self.pixels(5, 60))
            if chance(0.2):
                del style[choose(["w", "h"])]
                style["ratio"] = choose(["1", "0.5", "2", "1.5"])
        self.box(style, depth)
        if parent:
            self.item(style, parent.style)
        if "column" in style.get("dir", "") and style.get("h", "").isdigit() and chance(0.5):
            style["wrap"] = choose(["wrap", "wrap-reverse"])
        if not leaf:
            for _ in range(self.random.randint(1, 4 if depth else 5)):
                node.children.append(self.node(node, depth + 1))
        return node

    def container(self, style):
        choose, chance = self.random.choice, self.chance
        spread = ["start", "end", "flex-start", "flex-end", "center", "stretch"]
        spread += ["space-between", "space-evenly", "space-around"]
        if style["display"] == "block":
            return
        if chance(0.4):
            style["gap"] = f"{self.pixels(0, 12)},{self.pixels(0, 12)}"
        if chance(0.4):
            style["items"] = choose(["start", "end", "flex-start", "flex-end", "center", "baseline", "stretch"])
        if chance(0.3):
            style["justify"] = choose(spread)
        if chance(0.25):
            style["content"] = choose(spread)
        if style["display"] == "flex":
            style["dir"] = choose(["row"] * 4 + ["column"] * 4 + ["row-reverse", "column-reverse"])
            if chance(0.25) and "row" in style["dir"]:
                style["wrap"] = choose(["wrap", "wrap", "wrap-reverse"])
        else:
            if chance(0.8):
                style["cols"] = self.pixels(1, 4)
            if chance(0.4):
                style["rows"] = self.pixels(1, 3)

    def box(self, style, depth):
        choose, chance = self.random.choice, self.chance
        has_ratio = "ratio" in style
        size = self.pixels if has_ratio else self.size  # percentages beside a ratio lead astray
        if chance(0.3) and not has_ratio:
            style["w"] = size(20, 300 if depth < 2 else 100)
        if chance(0.25) and not has_ratio:
            style["h"] = size(20, 200 if depth < 2 else 60)
        for name, low, high in (("minw", 10, 90), ("maxw", 30, 200), ("minh", 10, 70), ("maxh", 20, 150)):
            if chance(0.08):
                style[name] = size(low, high)
        if chance(0.3):
            style["p"] = self.edges(0, 10, percent=0.05)
        if chance(0.2):
            style["b"] = self.edges(0, 3)
        if chance(0.3):
            style["m"] = self.edges(-4, 12, auto=0.12, percent=0.03)
        if chance(0.12):
            style["over"] = choose(["hidden,hidden", "scroll,hidden", "hidden,scroll", "scroll,scroll", "clip,clip"])
            if "scroll" in style["over"] and chance(0.5):
                style["bar"] = choose(["5", "12"])

    def item(self, style, parent):
        choose, chance = self.random.choice, self.chance
        if chance(0.35 if self.kind == "absolute" else 0.04):
            style["position"] = "absolute"
            style["inset"] = self.edges(0, 40, auto=0.5, percent=0.1)
        elif chance(0.06):
            style["inset"] = self.edges(-5, 9, auto=0.5, percent=0.1)
        if chance(0.01):
            style["display"] = "none"
        if parent["display"] == "flex" and "ratio" in style:
            style["shrink"] = "0"
        elif parent["display"] == "flex":
            if chance(0.3):
                style["grow"] = choose(["1", "1", "2", "0.4"])
            if chance(0.2):
                style["shrink"] = choose(["0", "0", "2", "0.5"])
            if chance(0.2):
                style["basis"] = choose(["0", "0", "40", "90", "50%"])
        if parent["display"] != "block" and chance(0.2):
            style["self"] = choose(["start", "end", "flex-start", "flex-end", "center", "baseline", "stretch"])
        if parent["display"] == "grid":
            for name in ("col", "row"):
                if chance(0.25):
                    style[name] = choose(["1/2", "2/4", "1/-1", "2/auto", "s2/auto", "auto/s2", "1/s2", "s2/3", "3/auto"])


def chromium_boxes(page):
    """The boxes of all nodes of a page, in document order."""
    browser = os.environ.get("CHROMIUM") or shutil.which("chromium") or shutil.which("google-chrome")
    command = [browser, "--headless", "--disable-gpu", "--disable-quic", "--no-first-run"]
    command += ["--disable-background-networking", "--disable-component-update", "--disable-sync"]
    if hasattr(os, "geteuid") and os.geteuid() == 0:
        command.append("--no-sandbox")
    with tempfile.TemporaryDirectory() as folder:
        path = os.path.join(folder, "page.html")
        with open(path, "w", encoding="utf-8") as file:
            file.write(page)
        command += ["--user-data-dir=" + os.path.join(folder, "profile"), "--dump-dom", "file://" + path]
        result = subprocess.run(command, capture_output=True, text=True, check=True)
    return json.loads(html.unescape(re.search("<pre id=\"boxes\">(.*?)</pre>", result.stdout, re.S).group(1)))


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--trees", type=int, default=350)
    parser.add_argument("--seed", type=int, default=1)
    parser.add_argument("--kinds", default="block,flex,flex,grid,absolute,mixed")
    arguments = parser.parse_args()

    random_, kinds, cases = random.Random(arguments.seed), arguments.kinds.split(","), []
    for index in range(arguments.trees):
        kind = kinds[index % len(kinds)]
        width = random_.choice(["400", "400", "250", "613", "min-content", "max-content"])
        height = random_.choice(["300", "300", "150", "auto"])
        tree = Maker(random_, kind).tree()
        if not width.isdigit():  # such a space has no room for margins, nor a size to take a part of
            tree.style = {name: value for name, value in tree.style.items() if name != "m" and "%" not in value}
        cases.append((kind, width, height, tree))

    spaces = [
        f'<div class=space style="width:{width}{"px" * width.isdigit()};height:{height}{"px" * height.isdigit()}">'
        f"{tree.html(root=True)}</div>"
        for kind, width, height, tree in cases
    ]
    boxes = iter(chromium_boxes(PAGE % "\n".join(spaces)))
    for kind, width, height, tree in cases:
        print("=", kind, width, height)
        print("\n".join(tree.lines(boxes)))


if __name__ == "__main__":
    main()
