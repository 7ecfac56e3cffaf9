import { execFile } from "node:child_process";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { describe, expect, test, type TestContext, vi } from "vitest";
import { RunningProgram } from "./running-program.ts";

const patience = { timeout: 30_000 };

/** A home for the programs of one test, which end with it. */
function openHome({ onTestFinished }: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), "zundra-program-"));
  const home = join(folder, "home");
  const started: RunningProgram[] = [];
  onTestFinished(async () => {
    for (const program of started) await program.kill();
    // A browser whose program was killed writes on for a moment.
    await vi.waitFor(() => rmSync(folder, { recursive: true, force: true }), patience);
  });
  const start = async (args: string[] = [], environment?: NodeJS.ProcessEnv) => {
    const program = await RunningProgram.start(home, args, environment);
    started.push(program);
    return program;
  };
  return { folder, home, start };
}

const signedInUser = "zundra.identity.status().then(({ user }) => user?.displayName)";

// It needs the keyboard for itself.
test("a start calls nobody outside", async (context) => {
  const { start } = openHome(context);
  const calls: (string | undefined)[] = [];
  const proxy = createServer(({ url }, response) => {
    calls.push(url);
    response.writeHead(502).end();
  });
  proxy.on("connect", ({ url }, socket) => {
    calls.push(url);
    socket.destroy();
  });
  await new Promise<void>((resolve) => proxy.listen(0, "127.0.0.1", resolve));
  context.onTestFinished(() => void proxy.close());
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const own = { http_proxy: address, https_proxy: address, no_proxy: "localhost,127.0.0.1" };
  const program = await start([], own);
  await program.pageIsThere();
  await program.inPage("document.body.appendChild(document.createElement('textarea')).focus()");
  await promisify(execFile)("xdotool", ["type", "Thiss is mispelled. "]);
  // The browser waits a moment before it calls home.
  await new Promise((resolve) => setTimeout(resolve, 4000));
  expect(calls).toEqual([]);
  expect(await program.quit()).toBe(0);
});

describe.concurrent("programs side by side", () => {
  test("the next start finds everything as it was left", async (context) => {
    const { home, start } = openHome(context);
    const first = await start();
    await first.pageIsThere();
    await first.signIn("Ada");
    await first.inPage('zundra.settings.update({ language: "de", appearance: "dark" })');
    const place = { x: 210, y: 130, width: 900, height: 700 };
    const isVisible = () => first.do(({ shell }) => shell.windows.all()[0]?.isVisible());
    await vi.waitFor(async () => expect(await isVisible()).toBe(true), patience);
    const bounds = () => first.do(({ shell }) => shell.windows.all()[0]?.getBounds());
    await first.dragWindow(place);
    await vi.waitFor(async () => expect(await bounds()).toEqual(place), patience);
    expect(await first.quit()).toBe(0);

    const leftRecord = join(home, "session.json");
    writeFileSync(leftRecord, "{", { mode: 0o600 });
    for (const name of ["projects", "queued-messages"]) {
      writeFileSync(join(home, `${name}.json`), '{"a":');
    }
    const second = await start();
    await second.pageIsThere();
    await vi.waitFor(async () => expect(await second.inPage(signedInUser)).toBe("Ada"), patience);
    expect(await second.inPage("zundra.settings.read()")).toMatchObject({
      preferences: { language: "de", appearance: "dark" },
    });
    expect(
      await second.do(({ shell }) => [shell.theme.dark, shell.windows.all()[0]?.getNormalBounds()]),
    ).toEqual([true, place]);
    // What the start has to tell waits until the page listens.
    const text = () => second.inPage("document.body.textContent");
    await vi.waitFor(async () => expect(await text()).toContain(leftRecord), patience);
    expect(await text()).toMatch(/projects\.damaged-.*queued-messages\.damaged-/);
    expect(await second.quit()).toBe(0);
  });

  test("whoever has once wanted a page of the web has windows for it from the next start on", async (context) => {
    const { home, start } = openHome(context);
    const first = await start();
    await first.pageIsThere();
    await first.inPage("localStorage.setItem('kept', 'yes')");
    await first.signIn("Ada");
    await first.inPage("zundra.app.openExternal('https://news.example/')");
    expect(await first.do(({ opened }) => opened.at(-1))).toBe("https://news.example/");
    const file = join(home, "chromium", "web-pages.json");
    const isInstalled = () => readFileSync(file, "utf8").includes('"installed"');
    await vi.waitUntil(() => existsSync(file) && isInstalled(), patience);
    expect(await first.quit()).toBe(0);
    const second = await start();
    await second.pageIsThere();
    expect(await second.do(({ shell }) => shell.views !== undefined)).toBe(true);
    expect(await second.inPage("localStorage.getItem('kept')")).toBe("yes");

    const site = createServer((_request, response) => {
      response.setHeader("content-type", "text/html").end("<title>News</title>");
    }).listen(0, "127.0.0.1");
    await once(site, "listening");
    const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
    await second.inPage("zundra.browser.onState(({ title }) => (shown = title)); shown = ''");
    const open = `zundra.browser.open("tab", ${JSON.stringify(address)}).then(({ url }) => url)`;
    await vi.waitFor(async () => expect(await second.inPage(open)).toBe(address), patience);
    await vi.waitFor(async () => expect(await second.inPage("shown")).toBe("News"), patience);
    site.close();
    site.closeAllConnections();
  });

  test("a second start hands its link over, and a crashed page comes back", async (context) => {
    const { start } = openHome(context);
    const program = await start();
    await program.pageIsThere();
    await program.inPage("links = []; zundra.app.onDeepLink((link) => links.push(link)); 0");
    const second = await start(["zundra://settings/notifications"]);
    expect(await second.ended).toBe(0);
    const links = () => program.inPage("links");
    const link = { kind: "settings", tab: "notifications" };
    await vi.waitFor(async () => expect(await links()).toEqual([link]), patience);

    await program.crashPage();
    const isNew = () => program.inPage("typeof zundra === 'object' && typeof links");
    await vi.waitFor(async () => expect(await isNew()).toBe("undefined"), patience);
    expect(await program.do(({ shell }) => shell.windows.all().length)).toBe(1);
    expect(await program.quit()).toBe(0);
    const told = "Zundra is running already, and shows its window.\n";
    expect([program.output, second.output]).toEqual(["", told]);
  });

  test("a start that fails says why, and stands in nobody's way", async (context) => {
    const { folder, home, start } = openHome(context);
    mkdirSync(join(folder, "elsewhere"));
    symlinkSync("elsewhere", home);
    const program = await start();
    expect(await program.ended).toBe(1);
    expect(program.output).toContain("Zundra data needs attention");
    rmSync(home);
    mkdirSync(home);
    writeFileSync(join(home, "checkpoints"), "");
    const second = await start();
    expect(await second.ended).toBe(1);
    expect(second.output).toContain(`${join(home, "checkpoints")} is a file`);
    rmSync(join(home, "checkpoints"));
    const next = await start();
    await next.pageIsThere();
    expect(await next.quit()).toBe(0);
  });

  test("who starts the program again while it ends gets it again, and an error that nobody caught ends it in order", async (context) => {
    const { start } = openHome(context);
    const program = await start();
    await program.pageIsThere();
    const ending = program.quit();
    const next = await start();
    expect(await ending).toBe(0);
    await next.pageIsThere();
    await next.do(() => {
      setTimeout(() => {
        throw new Error("a socket broke");
      });
    });
    expect(await next.ended).toBe(1);
    expect(next.output).toContain("a socket broke");
    expect(next.output).toContain("Zundra had to end");
  });
});
