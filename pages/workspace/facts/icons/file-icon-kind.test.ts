import { expect, test } from "vitest";
import { browserKind } from "../../kit/devices/browser-kind.ts";
import { fileIconKind } from "./file-icon-kind.ts";

test.each([
  ["report.final.PPTX", undefined, "slides"],
  ["site/pitch-deck.html", undefined, "slides"],
  ["deckhand.html", undefined, "html"],
  ["index.html", "pptx", "slides"],
  ["src/main.ts/", undefined, "ts"],
  ["C:\\work\\main.RS", undefined, "rs"],
  ["Makefile", undefined, "code"],
  ["notes", "markdown", "md"],
  ["photo.png", "markdown", "image"],
  ["", undefined, "code"],
])("%j with the hint %j is drawn as %s", (path, hint, kind) => {
  expect(fileIconKind(path, hint)).toBe(kind);
});

test.each([
  ["Google Chrome on Linux", "chrome"],
  ["Chromebook", "generic"],
  ["Safari", "safari"],
  [undefined, "generic"],
])("the device %j shows the mark of %s", (name, kind) => {
  expect(browserKind(name)).toBe(kind);
});
