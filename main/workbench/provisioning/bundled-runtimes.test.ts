import { createHash } from "node:crypto";
import { chmodSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import {
  findIncludedAgent,
  runtimeLockDigest,
  verifyBundledRuntimeTree,
  type BundledRuntimeLock,
  type IncludedEngine,
} from "./bundled-runtimes.ts";
import * as digests from "./file-digest.ts";
import { temporaryFolder } from "./testing/package-fixtures.ts";

vi.mock("./file-digest.ts", { spy: true });
afterEach(() => vi.restoreAllMocks());

/** An application package that includes both agents; `change` edits its lock before it is written. */
function applicationPackage(change: (engine: IncludedEngine) => object = () => ({})) {
  const application = temporaryFolder();
  const resources = join(application, "resources", "runtime-install");
  const runtimes = join(application, "resources", "bundled-runtimes");
  mkdirSync(resources, { recursive: true });
  const include = (agent: string): IncludedEngine => {
    const folder = join(runtimes, agent);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "claude"), agent);
    chmodSync(join(folder, "claude"), 0o755);
    const manifest = { version: "1.2.3", integrity: "i", packageName: agent, url: "u" };
    writeFileSync(join(resources, `${agent}.json`), JSON.stringify(manifest));
    const sha256 = createHash("sha256").update(agent).digest("hex");
    const files = [{ path: "claude", bytes: agent.length, mode: 0o755, sha256 }];
    const engine = { ...manifest, packageVersion: "1.2.3", entrypoint: "claude", files };
    return { ...engine, ...change(engine) };
  };
  const { platform, arch } = process;
  const engines = { codex: include("codex"), claude: include("claude") };
  const lock: BundledRuntimeLock = { format: 1, platform, arch, engines };
  const marker = { format: 1, lockSha256: runtimeLockDigest(lock) };
  writeFileSync(join(resources, "bundled-runtimes.json"), JSON.stringify(lock, null, 2));
  writeFileSync(join(runtimes, "BUNDLE.json"), JSON.stringify(marker));
  return { application, resources, runtimes, lock, claude: join(runtimes, "claude") };
}

it("an included agent is read once and found again by the state of its files", () => {
  const { resources, claude, lock } = applicationPackage();
  expect(findIncludedAgent("claude", resources)).toBe(join(claude, "claude"));
  expect(findIncludedAgent("claude", resources)).toBe(join(claude, "claude"));
  expect(digests.sha256OfFile).toHaveBeenCalledTimes(1);
  writeFileSync(join(claude, "notes.txt"), "extra");
  verifyBundledRuntimeTree(claude, lock.engines.claude, { allowExtraFiles: true });
});

it.each<[string, (included: ReturnType<typeof applicationPackage>) => void, string]>([
  [
    "with other bytes of the same size",
    ({ claude }) => writeFileSync(join(claude, "claude"), "CLAUDE"),
    "Included agent differs from its pinned official bytes.",
  ],
  [
    "that may no longer be run",
    ({ claude }) => chmodSync(join(claude, "claude"), 0o644),
    "Included agent file identity or permissions changed.",
  ],
  [
    "with a file that isn't listed",
    ({ claude }) => writeFileSync(join(claude, "notes.txt"), "extra"),
    "Included agent contains unknown files.",
  ],
  [
    "with a link in its folder",
    ({ claude }) => symlinkSync("claude", join(claude, "link")),
    "Included agent contains an unexpected link.",
  ],
  [
    "that another release included",
    ({ runtimes }) => writeFileSync(join(runtimes, "BUNDLE.json"), '{"format":1,"lockSha256":"0"}'),
    "Included runtime provenance is unknown.",
  ],
  [
    "that has gone although the package requires it",
    ({ application, runtimes }) => {
      writeFileSync(join(application, "package.json"), '{"runtimeDelivery":"bundled-first-v1"}');
      rmSync(runtimes, { recursive: true });
    },
    "This Zundra package is missing its included agents. Reinstall the verified package.",
  ],
])("an included agent %s is refused", (_what, change, message) => {
  const included = applicationPackage();
  findIncludedAgent("claude", included.resources);
  change(included);
  expect(() => findIncludedAgent("claude", included.resources)).toThrow(message);
});

const provenance = "Included agent provenance does not match its pinned official artifact.";
const inventory = "Included agent file inventory is invalid.";
it.each<[string, (engine: IncludedEngine) => object, string]>([
  ["another version than the pinned one", () => ({ packageVersion: "1.2.4" }), provenance],
  ["an entry point outside", () => ({ entrypoint: "a/../b" }), provenance],
  ["no files", () => ({ files: [] }), provenance],
  ["a file twice", ({ files }) => ({ files: [...files, ...files] }), inventory],
  [
    "half a byte",
    ({ files }) => ({ files: files.map((file) => ({ ...file, bytes: 1.5 })) }),
    inventory,
  ],
  [
    "a file outside",
    ({ files }) => ({ files: [...files, { ...files[0], path: "../x" }] }),
    inventory,
  ],
  [
    "no executable",
    ({ files }) => ({ files: files.map((file) => ({ ...file, path: "other" })) }),
    "Included agent entry point is missing from its inventory.",
  ],
])("a lock that lists %s is refused", (_what, change, message) => {
  const { resources } = applicationPackage(change);
  expect(() => findIncludedAgent("codex", resources)).toThrow(message);
});
