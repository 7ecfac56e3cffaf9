import { afterAll, beforeAll, expect, test } from "vitest";
import type { ShellWindow } from "@zundra/shell/desktop-shell";
import { pageOf, shownWindowOf } from "@zundra/shell/windows/shown";
import { startShell, until, userOf, type RunningShell } from "./start-shell.ts";

let running: RunningShell;
let window: ShellWindow;

beforeAll(async () => {
  running = await startShell({
    "page.html": "<!doctype html><title>Page</title><textarea></textarea>",
  });
  window = await running.open("page.html");
});
afterAll(() => running.stop());

const image = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAAC0lEQVR42mNgAAIAAAUAAen63NgAAAAASUVORK5CYII=",
  "base64",
);

test("the clipboard holds text, HTML and images, also while the page stands still", async () => {
  const { clipboard, calls } = running.shell;
  await clipboard.writeText("“text”");
  expect(await clipboard.readText()).toBe("“text”");
  expect(await clipboard.readImage()).toBeUndefined();
  await userOf(window).click("textarea");
  window.contents.paste();
  await until(() => window.contents.evaluate("document.querySelector('textarea').value"));

  await window.contents.evaluate(`navigator.clipboard.write([new ClipboardItem({
    "text/html": new Blob(["<img src='https://a.test/b.png'>"], { type: "text/html" }) })])`);
  expect(await clipboard.readHtml()).toContain("https://a.test/b.png");

  await clipboard.writeImage(image);
  calls.handleBlocking("clipboard:has-image", async () => {
    const png = await clipboard.readImage();
    return png !== undefined && Buffer.from(png).subarray(1, 4).toString() === "PNG";
  });
  expect(await window.contents.evaluate("bridge.callBlocking('clipboard:has-image', [])")).toBe(
    true,
  );
});

test("images of other kinds become PNG, and other files nothing", async () => {
  const { images } = running.shell;
  const header = "424d3a0000000000000036000000280000000100000001000000010018000000000004000000";
  const bitmap = Buffer.from(`${header}${"00".repeat(16)}0000ff00`, "hex");
  const png = await images.toPng(bitmap);
  expect(
    Buffer.from(png ?? [])
      .subarray(1, 4)
      .toString(),
  ).toBe("PNG");
  expect(await images.toPng(Buffer.from("text"))).toBeUndefined();
});

const isDark = () => window.contents.evaluate("matchMedia('(prefers-color-scheme: dark)').matches");

test("pages follow the theme", async () => {
  const { theme } = running.shell;
  const seen: boolean[] = [];
  const stop = theme.onChanged(() => seen.push(theme.dark));
  for (const source of ["dark", "light", "dark"] as const) {
    theme.source = source;
    expect(await isDark()).toBe(source === "dark");
  }
  theme.source = "system";
  await until(async () => (await isDark()) === theme.dark);
  stop();
  expect(seen.slice(0, 3)).toEqual([true, false, true]);
});

test("a notification tells of its life", async () => {
  const notification = running.shell.notifications.create({ id: "1", title: "Done", body: "Text" });
  const seen: string[] = [];
  notification.on("show", () => seen.push("show"));
  notification.on("close", () => seen.push("close"));
  notification.show();
  await until(() => seen.length === 1);
  notification.close();
  await until(() => seen.length === 2);
  expect(seen).toEqual(["show", "close"]);
});

test("a dialog that no page can show has a window of its own, and the program doesn't see it", async () => {
  const { dialogs, windows } = running.shell;
  const browser = shownWindowOf(window)!.browser;
  const findDialog = async () => {
    const { targetInfos } = await browser.send<{
      targetInfos: { title: string; targetId: string }[];
    }>("Target.getTargets");
    return targetInfos.find(({ title }) => title === "Device history");
  };
  const gone = new Promise((resolve) => window.contents.onGone(resolve));
  pageOf(window)?.session.tell("Page.crash");
  await gone;

  for (const owner of [undefined, window]) {
    const answer = dialogs.showMessage(owner, {
      title: "Device history",
      message: "The chats of this account are kept.",
      buttons: ["Cancel", "Continue"],
      cancelButton: 0,
    });
    await until(findDialog);
    expect(windows.all()).toEqual([window]);
    browser.tell("Target.closeTarget", { targetId: (await findDialog())?.targetId });
    expect(await answer).toBe(0);
  }
});
