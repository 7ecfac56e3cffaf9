import { createHash } from "node:crypto";
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { brotliCompressSync } from "node:zlib";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { sharedWorktreeDevelopmentCache } from "./engine-candidates.ts";
import { ZundraAcpDelivery } from "./engine-delivery.ts";
import { ArchiveHost, temporaryFolder } from "./testing/package-fixtures.ts";

// There is no engine for Linux.
const real = { platform: process.platform, arch: process.arch };
const pretend = (system: typeof real) => {
  for (const [name, value] of Object.entries(system))
    Object.defineProperty(process, name, { value });
};
beforeEach(() => pretend({ platform: "darwin", arch: "arm64" }));
afterEach(() => pretend(real));

const digest = (algorithm: string, bytes: Buffer) =>
  createHash(algorithm).update(bytes).digest("hex");
const engine = Buffer.from("#!/bin/sh\necho the engine\n");
const archive = brotliCompressSync(engine);
const artifactOverride = {
  url: "https://releases.zundra.test/agy.br",
  compressedSize: archive.length,
  compressedSha256: digest("sha256", archive),
  archiveSha512: digest("sha512", archive),
  executableSize: engine.length,
  executableSha256: digest("sha256", engine),
};

function delivery({
  root = temporaryFolder(),
  host = new ArchiveHost(archive),
  candidates = [] as string[],
  artifact = {},
} = {}) {
  const made = new ZundraAcpDelivery(root, host.fetch, join(root, "resources/runtime-install"), {
    artifactOverride: { ...artifactOverride, ...artifact },
    isolated: true,
    candidates: () => candidates,
  });
  return { made, root, host };
}

const { signal } = new AbortController();

it("fetches the engine in ranges, installs it and keeps to it", async () => {
  const { made, root, host } = delivery();
  const reports: [string, number | undefined][] = [];
  const path = await made.prepare(signal, (phase, progress) =>
    reports.push([phase, progress?.percent]),
  );
  expect(path).toBe(join(root, "zundra-acp-1.5.9-darwin-arm64", "agy"));
  expect(readFileSync(path).equals(engine)).toBe(true);
  expect(host.requests.length).toBeLessThanOrEqual(8);
  expect(reports.at(0)).toEqual(["downloading", 0]);
  expect(reports.slice(-2)).toEqual([
    ["downloading", 100],
    ["preparing", undefined],
  ]);
  expect(readdirSync(root)).toEqual(["zundra-acp-1.5.9-darwin-arm64"]);

  const next = delivery({ root, host: new ArchiveHost(archive) });
  expect(await next.made.resolve()).toMatchObject({ version: "1.5.9", source: "private" });
  utimesSync(path, new Date(), new Date());
  await expect(next.made.resolve()).rejects.toThrow(
    "The selected Zundra engine changed. Reopen Zundra to verify the new executable.",
  );
});

describe("looking for an engine", () => {
  const install = (folder: string, bytes = engine) => {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "agy"), bytes, { mode: 0o755 });
    return join(folder, "agy");
  };
  const changed = Buffer.from(engine.toString().replace("echo", "evil"));

  it("takes the user's own copy of the official build, also behind a link, and no other", async () => {
    const folder = temporaryFolder();
    const official = install(join(folder, "official"));
    const other = install(join(folder, "other"), changed);
    symlinkSync(official, join(folder, "link"));
    const { made, host } = delivery({
      candidates: [join(folder, "none"), other, join(folder, "link")],
    });
    const runtime = { binary: official, version: "1.5.9", source: "local" };
    expect(await Promise.all([made.resolve(), made.resolve()])).toEqual([runtime, runtime]);
    expect(await made.prepare(signal, () => {})).toBe(official);
    expect(host.requests).toEqual([]);
  });

  it.each([
    [
      "was changed",
      (folder: string) => install(folder, changed),
      "The managed Zundra runtime failed integrity verification. Its files were preserved.",
    ],
    [
      "lies behind a link",
      (folder: string) => symlinkSync(join(install(temporaryFolder()), ".."), folder),
      "The private Zundra runtime was redirected. Its files were preserved.",
    ],
  ])("never downloads over an installed one that %s", async (_how, prepare, message) => {
    const { made, root, host } = delivery();
    prepare(join(root, "zundra-acp-1.5.9-darwin-arm64"));
    await expect(made.prepare(signal, () => {})).rejects.toThrow(message);
    expect(host.requests).toEqual([]);
  });

  it("leaves a folder alone that it doesn't know", async () => {
    const { made, root } = delivery();
    const folder = join(root, "zundra-acp-1.5.9-darwin-arm64");
    mkdirSync(folder);
    writeFileSync(join(folder, "notes.txt"), "mine");
    await expect(made.prepare(signal, () => {})).rejects.toThrow(
      "An unknown managed agent directory was preserved.",
    );
    expect([...readdirSync(root), ...readdirSync(folder)]).toEqual([
      "zundra-acp-1.5.9-darwin-arm64",
      "notes.txt",
    ]);
  });

  it("shares the development copy of the checkout that a git worktree belongs to", () => {
    const folder = temporaryFolder();
    const worktree = join(folder, "worktree");
    mkdirSync(worktree);
    writeFileSync(join(worktree, ".git"), `gitdir: ${folder}/main/.git/worktrees/one\n`);
    expect(sharedWorktreeDevelopmentCache(worktree, "agy")).toBe(
      join(
        folder,
        "main/node_modules/.cache/zundra-acp-delivery/zundra-acp-1.5.9-darwin-arm64/agy",
      ),
    );
    expect(sharedWorktreeDevelopmentCache(folder, "agy")).toBeUndefined();
  });

  it("takes only the included one when the package must bring it", async () => {
    const { made, root } = delivery({ candidates: [install(temporaryFolder())] });
    writeFileSync(join(root, "package.json"), '{"runtimeDelivery":"bundled-first-v1"}');
    await expect(made.resolve()).rejects.toThrow(
      "This Zundra package is missing its included Zundra engine. Reinstall the verified package.",
    );
    install(join(root, "resources/bundled-runtimes/zundra"));
    expect(await made.resolve()).toMatchObject({ source: "bundled" });
  });

  it.each([
    ["on a system without a build", { platform: "linux", arch: "x64" } as const, {}],
    ["while no release has described its build", undefined, { executableSha256: "" }],
  ])("finds and fetches none %s", async (_when, system, artifact) => {
    if (system) pretend(system);
    const { made, host } = delivery({ artifact, candidates: [install(temporaryFolder())] });
    expect(await made.resolve()).toBeUndefined();
    expect(made.canPrepare).toBe(false);
    await expect(made.prepare(signal, () => {})).rejects.toThrow(
      "The verified Zundra runtime is not available for this platform.",
    );
    expect(host.requests).toEqual([]);
  });
});

it.each([
  [
    "other bytes",
    { compressedSha256: "0" },
    "The official engine archive failed integrity verification.",
  ],
  [
    "a wrong second digest",
    { archiveSha512: "0" },
    "The official engine archive failed integrity verification.",
  ],
  [
    "another engine in it",
    { executableSha256: "0" },
    "The extracted engine failed integrity verification.",
  ],
  [
    "a larger engine in it",
    { executableSize: 5 },
    "The extracted engine exceeds its expected size.",
  ],
])("an archive with %s leaves nothing behind", async (_what, artifact, message) => {
  const { made, root } = delivery({ artifact });
  await expect(made.prepare(signal, () => {})).rejects.toThrow(message);
  expect(readdirSync(root)).toEqual([]);
});
