import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import { codexGateway, type CodexGateway } from "./codex-qualification.ts";
import { CoreEngine, type CoreEngineOptions } from "./core-engine.ts";
import {
  ArchiveHost,
  codexEntries,
  packageArchive,
  resourcesFor,
  temporaryFolder,
} from "./testing/package-fixtures.ts";
import { RuntimeDependencies } from "./runtime-dependencies.ts";

const archive = packageArchive(codexEntries());
const contract = { version: "0.166.0", methods: {} };

/** Knows the version that a file names, and takes every protocol for the right one. */
const gateway: CodexGateway = {
  ...codexGateway,
  CODEX_APP_BINARIES: [],
  verifyInstalledSignature: async () => {},
  readProtocolContract: () => contract,
  runProbe: async () => "",
};

function engine(options: Partial<CoreEngineOptions> = {}, host = new ArchiveHost(archive)) {
  const root = temporaryFolder();
  const resourcesDirectory = resourcesFor(archive);
  writeFileSync(join(resourcesDirectory, "codex-protocol.json"), JSON.stringify(contract));
  const dependencies = new RuntimeDependencies({
    root,
    resourcesDirectory,
    fetchImpl: host.fetch,
    onProblem: () => undefined,
  });
  const made = new CoreEngine({
    root,
    gateway,
    dependencies,
    candidates: [],
    startupCheck: async () => {},
    ...options,
  });
  const phases: string[] = [];
  made.on("changed", ({ phase }) => phases.at(-1) !== phase && phases.push(phase));
  return { made, phases, host };
}

function codexOfVersion(version: string): string {
  const path = join(temporaryFolder(), "codex");
  writeFileSync(path, `#!/bin/sh\necho codex-cli ${version}\n`, { mode: 0o755 });
  return path;
}

it("looks without fetching, and fetches when it has to start", async () => {
  const { made, phases, host } = engine();
  expect(await made.inspectInstalled()).toMatchObject({
    phase: "not-installed",
    installedSource: null,
    downloadBytes: archive.length,
  });
  expect(host.requests).toEqual([]);
  const [path, same] = await Promise.all([made.start(), made.start()]);
  expect([same, made.binary]).toEqual([path, path]);
  expect(host.requests).toHaveLength(1);
  expect(made.snapshot).toMatchObject({
    phase: "ready",
    installedSource: "private",
    version: "0.166.0",
    profileId: "codex-v2-20261029",
  });
  expect(phases).toEqual([
    "not-installed",
    "checking",
    "not-installed",
    "preparing",
    "downloading",
    "preparing",
    "ready",
  ]);
});

describe("the user's own copies", () => {
  it("are tried in order, and chosen anew when somebody has replaced them", async () => {
    const own = codexOfVersion("0.166.0");
    const other = codexOfVersion("0.166.0");
    const { made, host } = engine({ candidates: [codexOfVersion("0.150.0"), own, other] });
    expect(await made.start()).toBe(own);
    expect(made.snapshot.installedSource).toBe("local");

    const again = "#!/bin/sh\n# The same version, installed again.\necho codex-cli 0.166.0\n";
    writeFileSync(own, again);
    expect(() => made.binary).toThrow("Local components required: Codex");
    expect((await made.inspectInstalled()).phase).toBe("ready");
    expect(made.binary).toBe(own);

    writeFileSync(own, "#!/bin/sh\necho codex-cli 0.170.0\n");
    await made.inspectInstalled();
    expect(made.binary).toBe(other);

    rmSync(other);
    expect((await made.inspectInstalled()).phase).toBe("not-installed");
    expect(host.requests).toEqual([]);
    await made.start();
    expect(made.snapshot).toMatchObject({ phase: "ready", installedSource: "private" });
  });

  it("are tried out once, and again when they failed or were replaced", async () => {
    const root = temporaryFolder();
    const own = codexOfVersion("0.166.0");
    const startupCheck = vi.fn<CoreEngineOptions["startupCheck"]>();
    startupCheck.mockRejectedValueOnce(new Error("It doesn't start."));
    const start = async () => {
      const { made } = engine({ root, candidates: [own], startupCheck });
      return (await made.inspectInstalled()).phase;
    };
    expect(await start()).toBe("not-installed");
    expect([await start(), await start()]).toEqual(["ready", "ready"]);
    expect(startupCheck).toHaveBeenCalledTimes(2);
    writeFileSync(own, "#!/bin/sh\n# Installed again.\necho codex-cli 0.166.0\n");
    expect(await start()).toBe("ready");
    expect(startupCheck).toHaveBeenCalledTimes(3);
  });

  it("are named when none of them fits", async () => {
    const candidates = ["0.150.0", "0.150.0", "none"].map(codexOfVersion);
    const { made } = engine({ candidates });
    expect((await made.inspectInstalled()).localReason).toBe(
      "Codex 0.150.0, unidentified has no verified workspace adapter. Your existing installation is unchanged.",
    );
  });

  it.each<[string, Partial<CodexGateway>]>([
    [
      "speak another protocol",
      { compareContracts: () => ({ requiresReview: true, liveQualificationRequired: false }) },
    ],
    [
      "were signed by somebody else",
      { verifyInstalledSignature: () => Promise.reject(new Error("Not signed.")) },
    ],
    [
      "change while they are looked at",
      {
        fileIdentity: vi
          .fn<CodexGateway["fileIdentity"]>()
          .mockReturnValueOnce("before")
          .mockReturnValue("after"),
      },
    ],
  ])("are refused when they %s", async (_what, changes) => {
    const { made } = engine({
      candidates: [codexOfVersion("0.166.0")],
      gateway: { ...gateway, ...changes },
    });
    expect((await made.inspectInstalled()).phase).toBe("not-installed");
  });
});

it("a cancelled start leaves nothing, and the next one succeeds", async () => {
  const { made, phases } = engine();
  const starting = made.start();
  made.dependencies.once("progress", () => void made.cancelPreparation());
  await expect(starting).rejects.toMatchObject({
    name: "AbortError",
    message: "Agent preparation was cancelled.",
  });
  expect(phases.at(-1)).toBe("not-installed");
  await made.start();
});

it.each([
  [
    "The engine ended.",
    "The installed Codex runtime could not be verified. Your existing installation is unchanged.",
  ],
  [
    "Windows has no sandbox",
    "This Windows device cannot enforce the required file permissions. Cloud conversations remain available.",
  ],
])("a Codex that doesn't start (%s) is told in plain words", async (reason, error) => {
  const { made } = engine({ startupCheck: () => Promise.reject(new Error(reason)) });
  await expect(made.start()).rejects.toThrow(
    "The required Codex engine is unavailable. Retry workspace setup.",
  );
  expect(made.snapshot).toMatchObject({ phase: "failed", error });
});

it("a Codex that can't be fetched says why", async () => {
  const { made } = engine({}, new ArchiveHost(archive, (answer) => ({ ...answer, status: 404 })));
  await expect(made.start()).rejects.toThrow("The required Codex engine is unavailable.");
  const error = "The official agent archive could not be downloaded.";
  expect(made.snapshot).toMatchObject({ phase: "failed", error });
});

it("shows nothing more once it was stopped, until the program goes on after all", async () => {
  const { made, phases } = engine();
  const starting = made.start();
  made.dependencies.once("progress", () => void made.stop());
  await expect(starting).rejects.toThrow("Agent preparation was cancelled.");
  expect(phases.at(-1)).toBe("downloading");
  await made.resume();
  expect(made.snapshot.phase).toBe("not-installed");
});
