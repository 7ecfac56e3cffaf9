import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type ReleaseHost, startReleaseHost } from "../doubles/release-host/release-host.ts";
import { RunningProgram } from "./running-program.ts";

const patience = { timeout: 60_000, interval: 200 };
const built = join(import.meta.dirname, "../../dist/renderer-dist");

let folder: string;
let host: ReleaseHost;
let program: RunningProgram | undefined;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "zundra-newer-pages-"));
  host = await startReleaseHost();
});
afterAll(async () => {
  await program?.kill();
  await host.close();
  await vi.waitFor(() => rmSync(folder, { recursive: true, force: true }), patience);
});

/** Offers the program's pages again, with their version written into them. */
async function publish(version: string): Promise<void> {
  const pages = join(folder, version);
  cpSync(built, pages, { recursive: true, filter: (path) => !path.endsWith(".map") });
  const page = join(pages, "index.html");
  const html = readFileSync(page, "utf8").replace("<html", `<html data-release="${version}"`);
  writeFileSync(page, html);
  await host.publish(pages, { version });
}

async function start(): Promise<RunningProgram> {
  program = await RunningProgram.start(join(folder, "home"), [], {
    ZUNDRA_TEST_RELEASES: JSON.stringify(host.releases),
    NODE_EXTRA_CA_CERTS: host.certificateFile,
  });
  await program.pageIsThere();
  return program;
}

const isShown = (running: RunningProgram, version: string | undefined) =>
  vi.waitFor(async () => {
    expect(await running.inPage("document.documentElement.dataset.release")).toBe(version);
    // Drawn, and not only loaded.
    expect(await running.inPage('Boolean(document.querySelector("#root > *"))')).toBe(true);
  }, patience);

/** The page that asks is gone before it has its answer. */
const activate = (running: RunningProgram) =>
  running.inPage("zundra.uiUpdates.activate()").catch(() => {});

test("newer pages come by themselves, show at a click, and go when they crash", async () => {
  await publish("0.2.0");
  const first = await start();
  await isShown(first, undefined);
  await first.signIn("Ada");
  const prepared = () =>
    first.inPage("zundra.uiUpdates.status().then((status) => status.prepared)");
  await vi.waitFor(async () => expect(await prepared()).toBe("0.2.0"), patience);
  await activate(first);
  await isShown(first, "0.2.0");
  expect(await first.quit()).toBe(0);

  const second = await start();
  await isShown(second, "0.2.0");
  await publish("0.3.0");
  const sentBefore = host.sent();
  await vi.waitFor(async () => {
    expect(await second.inPage("zundra.uiUpdates.check()")).toMatchObject({ prepared: "0.3.0" });
  }, patience);
  // One changed file costs little more than itself and the map.
  expect(host.sent() - sentBefore).toBeLessThan(400_000);
  await activate(second);
  await second.pageIsThere();
  await second.crashPage();
  await isShown(second, "0.2.0");
  expect(await second.inPage("zundra.uiUpdates.check()")).toMatchObject({ prepared: null });
});
