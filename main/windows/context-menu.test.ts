import { expect, test } from "vitest";
import { fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { offerContextMenu } from "./context-menu.ts";

const request = {
  x: 1,
  y: 2,
  editable: true,
  selectedText: "",
  canUndo: true,
  canRedo: false,
  canCut: false,
  canCopy: false,
  canPaste: true,
  canSelectAll: true,
};

async function menuFor(change: Partial<typeof request>, copied: object = {}) {
  const desktop = fakeShell();
  Object.assign(desktop.answers, copied);
  const window = desktop.openWindow();
  offerContextMenu(window.contents, desktop.shell);
  window.contents.contextMenu.raise({ ...request, ...change });
  await new Promise(setImmediate);
  return { window, items: desktop.done.poppedUp[0] ?? [] };
}

test("a field offers what can be done in it", async () => {
  const { items } = await menuFor({ canPaste: false });
  const offered = items.map((item) => ("label" in item ? [item.label, item.enabled] : "—"));
  expect(offered).toEqual([
    ["Undo", true],
    ["Redo", false],
    "—",
    ["Cut", false],
    ["Copy", false],
    ["Paste", false],
    "—",
    ["Select All", true],
  ]);
});

test("elsewhere only selected text can be copied", async () => {
  const elsewhere = { editable: false };
  expect((await menuFor({ ...elsewhere, selectedText: " \n" })).items).toEqual([]);
  expect((await menuFor({ ...elsewhere, selectedText: "a" })).items).toMatchObject([
    { role: "copy", label: "Copy" },
  ]);
});

const image = Buffer.from("png");
test.each([
  ["an image alone", {}, { image }, "image"],
  ["an image with its address", {}, { image, text: " https://a.test/b.png " }, "image"],
  ["an image in a web page's text", {}, { html: '<IMG alt="" SRC="a">' }, "image"],
  ["an image with words", {}, { image, text: "some words" }, "field"],
  [
    "the same where no text can be pasted",
    { canPaste: false },
    { image, text: "some words" },
    "image",
  ],
  ["words", {}, { text: "some words" }, "field"],
])("pasting %s goes where it belongs", async (_name, change, copied, expected) => {
  const { window, items } = await menuFor(change, copied);
  const paste = items.find((item) => "label" in item && item.label === "Paste");
  if (paste && "click" in paste) paste.click?.(window);
  const images = window.contents.received("app:clipboard-paste").length;
  expect([images, window.contents.pasted]).toEqual(expected === "image" ? [1, 0] : [0, 1]);
});
