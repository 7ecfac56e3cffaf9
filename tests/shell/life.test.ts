import { execFileSync, spawn } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { readdir, readFile, readlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { afterAll, describe, expect, test, vi } from "vitest";
import { findBrowser } from "@zundra/shell/browser/find-browser";
import { shownWindowOf } from "@zundra/shell/windows/shown";
import { startShell, until } from "./start-shell.ts";

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

const readSystem = (path: string) => readFile(join("/proc", path), "utf8").catch(() => "");

/** Where the process and those that it started take connections, as Linux tells it. */
async function listeningPorts(program: number): Promise<string[]> {
  const processes = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  const groups = await Promise.all(processes.map((pid) => readSystem(`${pid}/stat`)));
  const group = processes.filter(
    (_, at) => groups[at]?.split(") ")[1]?.split(" ")[2] === `${program}`,
  );
  const sockets = new Set<string>();
  for (const pid of group) {
    for (const name of await readdir(`/proc/${pid}/fd`).catch(() => [])) {
      sockets.add(await readlink(`/proc/${pid}/fd/${name}`).catch(() => ""));
    }
  }
  const rows = [
    ...(await readSystem("net/tcp")).split("\n"),
    ...(await readSystem("net/tcp6")).split("\n"),
  ];
  return rows.flatMap((row) => {
    const [, address, , state, , , , , , inode] = row.trim().split(/\s+/);
    return address && state === "0A" && sockets.has(`socket:[${inode}]`) ? [address] : [];
  });
}

const home = mkdtempSync(join(tmpdir(), "zundra-life-"));
afterAll(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));

/** The program of `program.ts`, with a window open. */
async function startProgram() {
  const script = join(import.meta.dirname, "program.mjs");
  const child = spawn(process.execPath, [script], {
    stdio: ["ignore", "pipe", "inherit"],
    env: { ...process.env, TMPDIR: home },
  });
  const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
  const next = async () => String((await lines.next()).value);
  const browser = Number(await next());
  return { child, next, browser, ended: new Promise((resolve) => child.on("exit", resolve)) };
}

test("a start without a browser or a screen fails with what is wrong", async () => {
  expect(() => findBrowser("linux", { PATH: "/nowhere" })).toThrow("Please install Chromium");
  const browser = "/nowhere/chromium";
  await expect(startShell({}, { browser })).rejects.toThrow(`${browser} can’t be started`);
  vi.stubEnv("DISPLAY", ":777");
  vi.stubEnv("WAYLAND_DISPLAY", undefined);
  await expect(startShell({})).rejects.toThrow("There is no screen at :777.");
  vi.unstubAllEnvs();
});

describe.concurrent("shells side by side", () => {
  test("a signal asks to quit, and a killed program leaves no browser behind", async () => {
    const polite = await startProgram();
    expect(await listeningPorts(polite.browser)).toEqual([]);
    polite.child.kill("SIGTERM");
    expect(await polite.next()).toBe("asked");
    expect(isAlive(polite.browser)).toBe(true);
    polite.child.kill("SIGINT");
    expect(await polite.next()).toBe("asked");
    expect(await polite.ended).toBe(0);
    expect(isAlive(polite.browser)).toBe(false);

    const killed = await startProgram();
    killed.child.kill("SIGKILL");
    await killed.ended;
    await until(() => !isAlive(killed.browser));
  });

  test("a damaged profile costs no start, and killing the browser costs no profile", async () => {
    const profileFolder = join(home, "fragile");
    const aside = `${profileFolder}-damaged`;
    const browser = join(home, "fragile-browser");
    const script = `#!/bin/sh
    for kill in first second; do rm "${home}/$kill" 2>/dev/null && kill -KILL $$; done
    [ ! -e "${profileFolder}/damage" ] && exec "${findBrowser()}" "$@"`;
    writeFileSync(browser, script, { mode: 0o755 });
    const startAndStop = async () => (await startShell({}, { browser, profileFolder })).stop();
    await startAndStop();

    for (const kill of ["first", "second"]) writeFileSync(join(home, kill), "");
    await startAndStop();
    expect(existsSync(aside)).toBe(false);

    rmSync(join(profileFolder, "Default/Service Worker/ScriptCache"), { recursive: true });
    await startAndStop();
    expect(existsSync(aside)).toBe(false);

    writeFileSync(join(profileFolder, "damage"), "");
    await startAndStop();
    expect(existsSync(join(aside, "damage"))).toBe(true);
  });

  test("a lock that was left when the computer had another name is no hindrance", async () => {
    const profileFolder = join(home, "locked");
    mkdirSync(profileFolder);
    symlinkSync(`other-computer-${process.pid}`, join(profileFolder, "SingletonLock"));
    const { open, stop } = await startShell({ "page.html": "<!doctype html>" }, { profileFolder });
    expect(await (await open("page.html")).contents.evaluate("1")).toBe(1);
    expect(statSync(profileFolder).mode & 0o777).toBe(0o700);
    await stop();
  });

  test("the first window is dark where the system is, though that is known later", async () => {
    const browser = join(home, "dark-browser");
    writeFileSync(browser, `#!/bin/sh\nexec "${findBrowser()}" --force-dark-mode "$@"`, {
      mode: 0o755,
    });
    const options = { browser, profileFolder: join(home, "dark") };
    const first = await startShell({ "page.html": "<!doctype html>" }, options);
    const window = await first.open("page.html");
    await until(() =>
      window.contents.evaluate("matchMedia('(prefers-color-scheme: dark)').matches"),
    );
    await first.stop();

    const second = await startShell({}, options);
    expect(second.shell.theme.dark).toBe(true);
    await second.stop();
  });

  test("windows still open when the process that opens them was killed", async () => {
    const { shell, folder, stop } = await startShell({});
    const profileFolder = join(folder, "../profile");
    const opener = execFileSync("pgrep", ["-f", `${profileFolder} .*--extension-process`]);
    process.kill(Number(opener), "SIGKILL");
    await until(() => !isAlive(Number(opener)));
    await until(() => shell.windows.create({}).catch(() => undefined));
    expect(shell.windows.all()).toHaveLength(1);
    await stop();
  });

  test("a window that is on its way when the browser crashes opens in the next one", async () => {
    const { shell, open, stop } = await startShell({ "page.html": "<!doctype html>" });
    const first = await open("page.html");
    const second = shell.windows.create({});
    shownWindowOf(first)?.browser.tell("Browser.crash");
    expect(shell.windows.all()).toEqual([first]);
    await second;
    await until(() => shell.windows.all().every(shownWindowOf));
    expect(shell.windows.all()).toHaveLength(2);
    await stop();
  });

  test("windows come back after a crash of the browser", async () => {
    const { shell, open, folder, stop } = await startShell({
      "page.html": "<!doctype html><title>Page</title>",
    });
    const bounds = { x: 300, y: 200, width: 500, height: 400 };
    const window = await open("page.html", { bounds });
    const gone = new Promise((resolve) => window.contents.onGone(resolve));
    shownWindowOf(window)?.browser.tell("Browser.crash");
    expect(await gone).toBe("browser-crashed");

    const loaded = new Promise<void>((resolve) => window.contents.onLoadFinished(resolve));
    window.contents.reload();
    await loaded;
    expect(window.contents.currentFile()).toBe(`${folder}/page.html`);
    expect(window.getBounds()).toEqual(bounds);
    expect(shell.windows.all()).toEqual([window]);
    await stop();
  });
});
