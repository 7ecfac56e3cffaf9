import { generateKeyPairSync } from "node:crypto";
import { appendFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { OtaManifest } from "@zundra/protocol/ui-bundle";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { ManualClock } from "../../../../tests/doubles/manual-clock.ts";
import type { PageBundle } from "../../../windows/page-loader.ts";
import { bucketOf, PageBundleManager } from "./page-bundle-manager.ts";
import { makeRelease, type NewRelease } from "./release.ts";

const origin = "https://releases.test";
const manifestPath = "/ui/stable/ui-manifest.json";
const { privateKey, publicKey } = generateKeyPairSync("ed25519");
const key = privateKey.export({ type: "pkcs8", format: "pem" }).toString();

/** What the release host has, and what was asked of it. */
let published: Map<string, Buffer>;
let asked: string[];
/** Does not know of ranges. */
let answersWhole: boolean;
let home: string;

beforeEach(() => {
  published = new Map();
  asked = [];
  answersWhole = false;
  home = mkdtempSync(join(tmpdir(), "zundra-bundles-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  vi.stubGlobal("fetch", async (address: string, { headers = {} }: { headers?: object } = {}) => {
    const path = address.replace(origin, "");
    const bytes = published.get(path);
    const range = "Range" in headers ? String(headers.Range) : undefined;
    asked.push(path + (range === undefined ? "" : " in part"));
    if (!bytes) return new Response("", { status: 404 });
    const [, from, to] = /^bytes=(\d+)-(\d+)$/.exec(range ?? "") ?? [];
    if (from === undefined || answersWhole) return new Response(new Uint8Array(bytes));
    return new Response(new Uint8Array(bytes.subarray(Number(from), Number(to) + 1)), {
      status: 206,
      headers: { "content-range": `bytes ${from}-${to}/${bytes.length}` },
    });
  });
  onTestFinished(() => void vi.unstubAllGlobals());
});

/** Bytes that can't be compressed, the same for each seed. */
function noise(seed: number, size = 300_000): Buffer {
  let value = seed;
  return Buffer.from(
    Array.from({ length: size }, () => (value = (value * 48_271) % 2_147_483_647) & 255),
  );
}

function publish(version: string, release: Partial<NewRelease> = {}, text = version): void {
  const files = new Map([
    ["index.html", Buffer.from(`<p>${text}</p>`)],
    ["assets/a.js", noise(1)],
    ["assets/z.js", noise(2)],
  ]);
  const made = makeRelease(files, {
    version,
    channel: "stable",
    origin,
    rollout: 100,
    key,
    ...release,
  });
  for (const [path, bytes] of made) published.set(path, bytes);
}

function newRun(clock = new ManualClock()) {
  const served: string[] = [];
  const manager = new PageBundleManager({
    home,
    factoryPage: "/factory/index.html",
    factoryVersion: "1.0.0",
    origin,
    publicKey: publicKey.export({ type: "spki", format: "der" }).toString("base64"),
    serve: (version) => served.push(version),
    clock,
  });
  return { manager, served, clock };
}

async function showsIn(manager: PageBundleManager): Promise<string> {
  return (await manager.choose()).version ?? "its own";
}

/** Fetches a version, and lets it prove itself. */
async function confirm(version: string): Promise<void> {
  publish(version);
  const { manager } = newRun();
  await manager.check();
  expect(await showsIn(manager)).toBe(version);
  manager.ready(version);
}

test("newer pages are fetched once, shown by the next run, and stay when they have proved themselves", async () => {
  publish("1.1.0");
  const first = newRun();
  expect(await showsIn(first.manager)).toBe("its own");
  const [one, other] = await Promise.all([first.manager.check(), first.manager.check()]);
  expect(one).toMatchObject({ status: "ready", version: "1.1.0", reused: 0 });
  expect(other).toBe(one);
  expect(await first.manager.check()).toMatchObject({ status: "current" });
  expect(first.manager.entry().version).toBeUndefined();

  const { manager, served } = newRun();
  expect(await showsIn(manager)).toBe("1.1.0");
  expect(served).toEqual(["1.1.0"]);
  expect(readFileSync(manager.entry().path, "utf8")).toBe("<p>1.1.0</p>");
  manager.ready("1.1.0");
  await confirm("1.2.0");
});

test("of a new release only what has changed is fetched", async () => {
  await confirm("1.1.0");
  publish("1.2.0");
  asked = [];
  const result = await newRun().manager.check();
  expect(asked).toEqual([
    manifestPath,
    "/ui/stable/1.2.0.tar.gz.blockmap2.json",
    "/ui/stable/1.2.0.tar.gz in part",
  ]);
  const size = published.get("/ui/stable/1.2.0.tar.gz")!.length;
  expect(result).toMatchObject({ status: "ready" });
  if (result.status !== "ready") return;
  expect(result.downloaded + result.reused).toBe(size);
  expect(result.reused).toBeGreaterThan(size / 2);
});

test.each<[string, () => void]>([
  ["knows of no ranges", () => (answersWhole = true)],
  [
    "has no block maps",
    () =>
      [...published.keys()]
        .filter((path) => path.includes("blockmap"))
        .forEach((path) => published.delete(path)),
  ],
  [
    "lies about the blocks",
    () =>
      published.set(
        "/ui/stable/1.2.0.tar.gz.blockmap2.json",
        published.get("/ui/stable/1.1.0.tar.gz.blockmap2.json")!,
      ),
  ],
])("a host that %s still brings the new pages, as a whole", async (_name, change) => {
  await confirm("1.1.0");
  publish("1.2.0");
  change();
  expect(await newRun().manager.check()).toMatchObject({ status: "ready", reused: 0 });
});

const changed = (change: (manifest: OtaManifest) => void) => {
  const manifest = JSON.parse(published.get(manifestPath)!.toString()) as OtaManifest;
  change(manifest);
  published.set(manifestPath, Buffer.from(JSON.stringify(manifest)));
};
const strange = generateKeyPairSync("ed25519").privateKey.export({ type: "pkcs8", format: "pem" });

test.each<[string, () => void, string | RegExp]>([
  [
    "signed by somebody else",
    () => publish("1.2.0", { key: strange.toString() }),
    "signature rejected",
  ],
  [
    "for another channel",
    () => {
      publish("1.2.0", { channel: "beta" });
      published.set(manifestPath, published.get("/ui/beta/ui-manifest.json")!);
    },
    "signature rejected",
  ],
  [
    "changed after it was signed",
    () => changed((manifest) => (manifest.rolloutPercentage = 99)),
    "signature rejected",
  ],
  [
    "with a version that leads elsewhere",
    () => changed((manifest) => (manifest.bundleVersion = "../../x")),
    /bundleVersion/,
  ],
  [
    "that lies on another host",
    () => publish("1.2.0", { origin: "https://elsewhere.test" }),
    "archive location",
  ],
  [
    "whose archive was exchanged",
    () => published.set("/ui/stable/1.1.0.tar.gz", noise(3, 600_000)),
    /download|integrity/,
  ],
])("a release %s is refused, and nothing changes", async (_name, change, reason) => {
  publish("1.1.0");
  change();
  const { manager } = newRun();
  await expect(manager.check()).rejects.toThrow(reason);
  expect(manager.prepared).toBeNull();
  expect(await showsIn(newRun().manager)).toBe("its own");
});

test("a release comes to as many computers as it shall", async () => {
  expect(bucketOf("abc")).toBe(19);
  publish("1.1.0", { rollout: 0 });
  expect(await newRun().manager.check()).toEqual({ status: "rollout", version: "1.1.0" });
  publish("0.9.0");
  expect(await newRun().manager.check()).toEqual({ status: "current", version: "0.9.0" });
});

test.each([
  ["hang while they load", false],
  ["load, but don't tell that they are drawn,", true],
])("pages that %s give way to the last good ones for ever", async (_what, doLoad) => {
  await confirm("1.1.0");
  publish("1.2.0");
  const { manager, clock } = newRun();
  await manager.check();
  expect(await showsIn(manager)).toBe("1.2.0");
  const rolledBack = vi.fn<(bundle: PageBundle) => void>();
  const trial = manager.arm("1.2.0", rolledBack);
  if (doLoad) {
    await clock.pass(5000);
    trial.loaded();
  }
  await clock.pass(7999);
  expect(rolledBack).not.toHaveBeenCalled();
  await clock.pass(1);
  await vi.waitFor(() => expect(rolledBack).toHaveBeenCalled(), 20_000);
  expect(rolledBack.mock.lastCall?.[0].version).toBe("1.1.0");
  expect(await manager.check()).toMatchObject({ status: "broken" });
  expect(await showsIn(newRun().manager)).toBe("1.1.0");
});

test("a new page that crashes is given up at once, a proved one at its second crash", async () => {
  await confirm("1.1.0");
  publish("1.2.0");
  const { manager, clock } = newRun();
  await manager.check();
  await manager.choose();
  expect((await manager.crash("1.2.0")).version).toBe("1.1.0");
  manager.ready("1.1.0");
  await clock.pass(60_000);
  expect((await manager.crash("1.1.0")).version).toBe("1.1.0");
  // Another window had its page in the same process.
  expect((await manager.crash("1.1.0")).version).toBe("1.1.0");
  await clock.pass(60_000);
  expect((await manager.crash("1.1.0")).version).toBeUndefined();
});

test("pages with which two runs have ended are not shown to a third, unless the power was cut", async () => {
  await confirm("1.1.0");
  for (const version of ["1.2.0", "1.3.0"]) {
    publish(version);
    await newRun().manager.check();
    expect(await showsIn(newRun().manager)).toBe(version);
    expect(await showsIn(newRun().manager)).toBe(version);
    const hasRestarted = version === "1.3.0";
    if (hasRestarted) vi.setSystemTime(Date.now() + 365 * 86_400_000);
    const { manager } = newRun();
    expect(await showsIn(manager)).toBe(hasRestarted ? version : "1.1.0");
    manager.ready("1.1.0");
  }
  vi.useRealTimers();
});

test("whoever ends the program before its new pages are drawn has them again", async () => {
  publish("1.1.0");
  await newRun().manager.check();
  for (let run = 0; run < 4; run += 1) {
    const { manager } = newRun();
    expect(await showsIn(manager)).toBe("1.1.0");
    manager.stop();
  }
});

test("installed pages that somebody has changed are not shown", async () => {
  await confirm("1.1.0");
  await confirm("1.2.0");
  appendFileSync(join(home, "ui-bundles/1.2.0/renderer/assets/a.js"), "x");
  expect(await showsIn(newRun().manager)).toBe("1.1.0");
  appendFileSync(join(home, "ui-bundles/current.json"), "x");
  const { manager } = newRun();
  await expect(manager.choose()).rejects.toThrow(/JSON/);
  expect(manager.entry().path).toBe("/factory/index.html");
  await expect(manager.check()).rejects.toThrow(/JSON/);
});

test("waiting pages are shown at once when nothing is at work", async () => {
  publish("1.1.0");
  const { manager } = newRun();
  await manager.choose();
  expect(await manager.activatePrepared(() => false)).toBeUndefined();
  await manager.check();
  expect(await manager.activatePrepared(() => true)).toBeUndefined();
  expect((await manager.activatePrepared(() => false))?.version).toBe("1.1.0");
  expect(manager.prepared).toBeNull();
});

test("damaged pages that nobody has shown yet are fetched again, and never taken for new ones", async () => {
  await confirm("1.1.0");
  publish("1.2.0");
  const state = join(home, "ui-bundles/current.json");
  const before = readFileSync(state);
  const { manager } = newRun();
  await manager.choose();
  await manager.check();
  const page = join(home, "ui-bundles/1.2.0/renderer/index.html");
  appendFileSync(page, "x");
  // As if the program had been killed before it could tell of them.
  writeFileSync(state, before);
  expect((await manager.check()).status).toBe("ready");
  expect(readFileSync(page, "utf8")).toBe("<p>1.2.0</p>");

  appendFileSync(page, "x");
  const rolledBack = vi.fn<() => void>();
  manager.onRolledBack(rolledBack);
  expect((await manager.activatePrepared(() => false))?.version).toBe("1.1.0");
  expect(rolledBack).toHaveBeenCalledOnce();
});
