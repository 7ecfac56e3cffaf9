import { spawnSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { claimRuntimeVersion, codexRuntimeScope } from "./runtime-version.ts";

const old = ["0.154.0", "codex-v2-20260912"] as const;
const current = ["0.166.0", "codex-v2-20261029"] as const;
const otherEngine = "This workspace uses a different engine version of Zundra.";

let root: string;
const stamp = () => JSON.parse(readFileSync(join(root, "runtime/compatibility.json"), "utf8"));

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "zundra-version-"));
  mkdirSync(join(root, "runtime/codex"), { recursive: true });
});
afterEach(() => rmSync(root, { recursive: true }));

describe("claiming an engine's data", () => {
  it("upgrades a known version after a copy of its data, and never goes back", () => {
    const home = join(root, "runtime/codex");
    claimRuntimeVersion(root, ...old);
    mkdirSync(join(home, "sessions"));
    mkdirSync(join(home, ".engine-bundle"));
    writeFileSync(join(home, "sessions/one.jsonl"), "{}");
    symlinkSync("sessions/one.jsonl", join(home, "latest"));
    spawnSync("mkfifo", [join(home, "pipe")]);

    claimRuntimeVersion(root, ...current);
    const migratedFrom = { engineVersion: old[0], profileId: old[1] };
    expect(stamp()).toEqual({
      format: 1,
      engineVersion: current[0],
      profileId: current[1],
      migratedFrom,
    });
    const checkpoint = join(root, "runtime/checkpoints/0.154.0-to-0.166.0");
    expect(readdirSync(join(checkpoint, "codex"))).toEqual(["latest", "sessions"]);
    expect(readFileSync(join(checkpoint, "compatibility.json"), "utf8")).toContain("0.154.0");

    claimRuntimeVersion(root, ...current);
    expect(() => claimRuntimeVersion(root, ...old)).toThrow(otherEngine);
    expect(() => claimRuntimeVersion(root, current[0], "other")).toThrow(otherEngine);
  });

  it("takes over unmarked data for the versions that wrote it alone", () => {
    mkdirSync(join(root, "runtime/codex/.engine-bundle"));
    writeFileSync(join(root, "runtime/codex/state"), "");
    const update = "This workspace needs an update before opening.";
    expect(() => claimRuntimeVersion(root, "0.170.0", "new")).toThrow(update);
    rmSync(join(root, "runtime/codex/state"));
    claimRuntimeVersion(root, "0.170.0", "new");
    expect(stamp()).toEqual({ format: 1, engineVersion: "0.170.0", profileId: "new" });
  });

  it("marks its data anew where the mark is damaged", () => {
    vi.spyOn(console, "error").mockReturnValue();
    writeFileSync(join(root, "runtime/codex/state"), "");
    writeFileSync(join(root, "runtime/compatibility.json"), "");
    claimRuntimeVersion(root, ...current);
    expect(stamp()).toMatchObject({ engineVersion: current[0] });
    vi.restoreAllMocks();
  });

  it.each(["null", '{"format":2}'])("leaves a mark that reads %j as it is", (text) => {
    const path = join(root, "runtime/compatibility.json");
    writeFileSync(path, text);
    expect(() => claimRuntimeVersion(root, ...current)).toThrow(otherEngine);
    expect(readFileSync(path, "utf8")).toBe(text);
    expect(codexRuntimeScope(root, "0.170.0", "new", current[0]).namespace).toBe("0.170.0");
  });
});

describe("the data of a version", () => {
  it("is the shared one for the pinned engine and for the one that owns it", () => {
    const shared = { root, namespace: "legacy" };
    const own = { root: join(root, "runtime/codex-engines/0.154.0"), namespace: "0.154.0" };
    expect(codexRuntimeScope(root, ...current, current[0])).toEqual(shared);
    expect(codexRuntimeScope(root, ...old, current[0])).toEqual(own);
    claimRuntimeVersion(root, ...old);
    expect(codexRuntimeScope(root, ...old, current[0])).toEqual(shared);
    expect(codexRuntimeScope(root, old[0], "other", current[0])).toEqual(own);
    expect(existsSync(own.root)).toBe(false);
  });

  it("is never looked for behind a link or a path in the version", () => {
    expect(() => codexRuntimeScope(root, "../0.1.0", "new", "")).toThrow("Invalid engine version.");
    symlinkSync("/tmp", join(root, "runtime/codex-engines"));
    expect(() => codexRuntimeScope(root, "0.1.0", "new", "")).toThrow(
      "Redirected runtime data was preserved.",
    );
  });
});
