import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser } from "@zundra/shell/browser/find-browser";
import { pageOf, shownWindowOf } from "@zundra/shell/windows/shown";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { startShell, until } from "./start-shell.ts";

afterEach(() => void vi.restoreAllMocks());

test("whoever quits the browser from the Dock quits the program", async () => {
  const exit = vi.fn<(code: number) => void>();
  const { shell, open } = await startShell({ "page.html": "<!doctype html>" }, { exit });
  const window = await open("page.html");
  shownWindowOf(window)?.browser.tell("Browser.close");
  await until(() => exit.mock.calls.length > 0);
  expect(shell.windows.all()).toEqual([]);
});

test("a link that the system gives to our browser opens in the user's, and isn't fetched here", async () => {
  const home = mkdtempSync(join(tmpdir(), "zundra-links-"));
  const asked: unknown[] = [];
  const server = createServer(({ url }, response) => {
    asked.push(url);
    response.end("page");
  }).listen(0, "127.0.0.1");
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
    rmSync(home, { recursive: true });
  });
  await once(server, "listening");
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const program = findBrowser();
  const opened = join(home, "opened");
  const browser = join(home, "browser");
  const script = `#!/bin/sh
  case "$*" in *--user-data-dir=*) exec "${program}" "$@" ;; esac
  for last; do :; done; echo "$last" >> "${opened}"`;
  writeFileSync(browser, script, { mode: 0o755 });
  const page = `<!doctype html><iframe src="${address}/frame"></iframe>`;
  const profileFolder = join(home, "profile");

  vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  const { shell, open, stop } = await startShell({ "page.html": page }, { browser, profileFolder });
  const window = await open("page.html");
  await until(() => asked.includes("/frame"));
  // As another program's link reaches a browser that runs.
  const follow = (path: string) => {
    const own = ["--no-sandbox", `--user-data-dir=${profileFolder}`];
    return once(spawn(program, [...own, address + path], { stdio: "ignore" }), "exit");
  };
  const isOpened = (path: string) =>
    existsSync(opened) && readFileSync(opened, "utf8").endsWith(`${address}${path}\n`);
  await follow("/once");
  await until(() => isOpened("/once"));
  // What a page opens is nobody else's business.
  const expression = `form = document.createElement("form");
    Object.assign(form, { target: "_blank", action: "${address}/secret" });
    document.body.append(form); form.submit()`;
  await pageOf(window)?.session.send("Runtime.evaluate", { expression, userGesture: true });
  await follow("/last");
  await until(() => isOpened("/last"));
  expect(readFileSync(opened, "utf8")).toBe(`${address}/once\n${address}/last\n`);
  expect(asked).toEqual(["/frame"]);
  expect(shell.windows.all()).toEqual([window]);
  await stop();
});
