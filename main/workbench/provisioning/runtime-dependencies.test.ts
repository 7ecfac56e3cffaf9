import {
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, describe, expect, it, vi } from "vitest";
import * as digests from "./file-digest.ts";
import {
  ArchiveHost,
  codexEntries,
  packageArchive,
  resourcesFor,
  temporaryFolder,
} from "./testing/package-fixtures.ts";
import { RuntimeDependencies } from "./runtime-dependencies.ts";

vi.mock("./file-digest.ts", { spy: true });
afterEach(() => vi.restoreAllMocks());

const [description, tool] = codexEntries();
if (!description || !tool) throw new Error("The package has two files.");
const archive = packageArchive([description, tool]);
const { platform, arch } = process;

function dependencies({
  root = temporaryFolder(),
  packed = archive,
  manifest = {},
  host = new ArchiveHost(packed),
} = {}) {
  const resourcesDirectory = resourcesFor(packed, manifest);
  const problems: string[] = [];
  const made = new RuntimeDependencies({
    root,
    resourcesDirectory,
    fetchImpl: host.fetch,
    onProblem: (message) => problems.push(message),
  });
  const phases: string[] = [];
  made.on("progress", ({ phase }) => phases.at(-1) !== phase && phases.push(phase));
  return { made, root, phases, problems };
}

describe("preparing Codex", () => {
  it("installs it once for all who ask, and finds it again without reading it", async () => {
    const { made, root, phases } = dependencies({ root: join(temporaryFolder(), "runtimes") });
    const [path, same] = await Promise.all([made.ensure("codex"), made.ensure("codex")]);
    expect(same).toBe(path);
    expect(phases).toEqual(["downloading", "preparing", "ready"]);
    expect(readdirSync(root)).toEqual([`codex-0.166.0-${platform}-${arch}`]);

    const next = dependencies({ root });
    expect(await next.made.ensure("codex")).toBe(path);
    expect(next.phases).toEqual([]);
    expect(digests.sha256OfFile).not.toHaveBeenCalled();

    utimesSync(path, new Date(), new Date());
    expect([next.made.cachedCodex(), next.made.cachedCodex()]).toEqual([path, path]);
    expect(digests.sha256OfFile).toHaveBeenCalledOnce();
  });

  it("installs it again where a virus scanner has taken the executable away", async () => {
    const { made } = dependencies();
    const path = await made.ensure("codex");
    rmSync(path);
    expect(await made.ensure("codex")).toBe(path);
    expect(existsSync(path)).toBe(true);
  });

  it("removes what a killed program left, and not what another one is working on", async () => {
    const aboveAllProcesses = 2 ** 22 + 1;
    const { made, root } = dependencies();
    const [left, old, working] = [aboveAllProcesses, process.ppid, process.ppid].map(
      (pid, at) => `zundra-codex-install-${pid}-abcde${at}`,
    ) as [string, string, string];
    for (const name of [left, old, working])
      mkdirSync(join(root, name, "package"), { recursive: true });
    // Since then the killed program's number was given to another one.
    utimesSync(join(root, old), 0, 0);
    await made.ensure("codex");
    expect(readdirSync(root)).toEqual([expect.stringMatching(/^codex-/), working]);
  });

  it("goes on for the others when one withdraws, and stops cleanly for the last", async () => {
    const { made, root, phases } = dependencies();
    const cancelled = { name: "AbortError", message: "Agent preparation was cancelled." };
    const [first, second] = [new AbortController(), new AbortController()];
    const waiting = [made.ensure("codex", first.signal), made.ensure("codex", second.signal)];
    first.abort();
    await expect(waiting[0]).rejects.toMatchObject(cancelled);
    expect(phases).not.toContain("cancelled");
    made.once("progress", () => second.abort());
    await expect(waiting[1]).rejects.toMatchObject(cancelled);
    expect(phases).toEqual(["downloading", "cancelled"]);
    expect(readdirSync(root)).toEqual([]);
    await made.ensure("codex");
  });

  it("keeps a complete download when the program ends, and needs no other", async () => {
    const host = new ArchiveHost(archive);
    const { made, root } = dependencies({ host });
    made.on("progress", ({ phase }) => void (phase === "preparing" && made.stop()));
    await expect(made.ensure("codex")).rejects.toThrow("cancelled");
    const requests = host.requests.length;
    const next = dependencies({ root, host });
    await next.made.ensure("codex");
    expect([next.phases, host.requests.length]).toEqual([["preparing", "ready"], requests]);
    expect(readdirSync(root)).toEqual([expect.stringMatching(/^codex-/)]);
  });

  it.each([
    ["is another version", [{ ...description, content: '{"name":"@openai/codex"}' }, tool]],
    ["has no tool", [description]],
  ])("refuses a package that %s", async (_why, entries) => {
    const { made, root, phases } = dependencies({ packed: packageArchive(entries) });
    await expect(made.ensure("codex")).rejects.toThrow(
      "The downloaded agent identity differs from its pinned package.",
    );
    expect(phases).toEqual(["downloading", "preparing", "failed"]);
    expect(readdirSync(root)).toEqual([]);
  });

  it("tells that the disk is full, and leaves nothing on it", async () => {
    const { made, root } = dependencies();
    const file = await open(join(temporaryFolder(), "any"), "w");
    await file.close();
    const full = Object.assign(new Error("ENOSPC: write"), { code: "ENOSPC", syscall: "write" });
    vi.spyOn(Object.getPrototypeOf(file) as typeof file, "write").mockRejectedValue(full);
    await expect(made.ensure("codex")).rejects.toThrow(
      "There is not enough free disk space to prepare this agent.",
    );
    expect(readdirSync(root)).toEqual([]);
  });

  it("touches neither a folder that it doesn't know nor what a link leads to", async () => {
    const { made, root, problems } = dependencies();
    const folder = made.destination("codex", made.manifest("codex"));
    mkdirSync(folder);
    writeFileSync(join(folder, "notes.txt"), "mine");
    await expect(made.ensure("codex")).rejects.toThrow(
      "An unknown managed agent directory was preserved.",
    );
    expect(problems).toEqual([`codex could not be prepared in ${root}:`]);
    const link = join(temporaryFolder(), "link");
    symlinkSync(temporaryFolder(), link);
    await expect(dependencies({ root: link }).made.ensure("codex")).rejects.toThrow(
      "An existing runtime cache redirect was preserved.",
    );
    expect([...readdirSync(root), ...readdirSync(folder), ...readdirSync(link)]).toEqual([
      expect.stringMatching(/^codex-/),
      "notes.txt",
    ]);
  });
});

/** Moves something away and leaves a link in its place. */
function link(path: string): void {
  const elsewhere = join(temporaryFolder(), "moved");
  renameSync(path, elsewhere);
  symlinkSync(elsewhere, path);
}

describe("a prepared Codex is refused", () => {
  const sameSize = (tool.content ?? "").replace("echo", "evil");
  it.each<[string, (folder: string, executable: string) => void, string]>([
    [
      "after it was changed",
      (_folder, executable) => writeFileSync(executable, sameSize),
      "A managed engine changed and was preserved.",
    ],
    [
      "that has another size",
      (_folder, executable) => writeFileSync(executable, "short"),
      "An unknown managed agent was preserved.",
    ],
    [
      "behind a link",
      (folder) => link(folder),
      "A managed agent path was redirected; its files were preserved.",
    ],
    [
      "in a folder that leads elsewhere",
      (folder) => link(join(folder, "vendor")),
      "A managed agent was redirected.",
    ],
    [
      "whose marker is a link",
      (folder) => link(join(folder, ".zundra-runtime.json")),
      "A managed agent marker was redirected.",
    ],
  ])("%s", async (_why, change, message) => {
    const { made, root, problems } = dependencies();
    const executable = await made.ensure("codex");
    change(made.destination("codex", made.manifest("codex")), executable);
    for (let time = 0; time < 2; time++) expect(() => made.cachedCodex()).toThrow(message);
    expect(problems).toEqual([`codex can't be used as it lies in ${root}:`]);
    await expect(made.ensure("codex")).rejects.toThrow(message);
  });
});

it("an agent that the build could not ask about is not offered, and says what to do", async () => {
  const { made } = dependencies();
  expect([made.canPrepare("claude"), made.cachedClaude()]).toEqual([false, undefined]);
  await expect(made.ensure("claude")).rejects.toThrow("Start it again with a network.");
});

it.each([
  ["with a query", { url: "https://registry.npmjs.org/codex.tgz?other" }],
  ["with a user's name", { url: "https://me@registry.npmjs.org/codex.tgz" }],
  ["over an open connection", { url: "http://registry.npmjs.org/codex.tgz" }],
  ["from another host", { url: "https://example.org/codex.tgz" }],
  ["with a weaker digest", { integrity: `sha256-${"a".repeat(86)}==` }],
  ["with a digest of another length", { integrity: `sha512-${"a".repeat(87)}==` }],
  ["for another system", { entrypoint: "vendor/other/bin/codex" }],
  ["of another version", { version: "0.165.0" }],
  ["that this system is not among", { format: 2, targets: { "other-x64": {} } }],
])("a download %s is not offered", (_why, manifest) => {
  const { made } = dependencies({ manifest });
  expect(made.canPrepare("codex")).toBe(false);
  expect(() => made.manifest("codex")).toThrow(
    "This agent download is not qualified for this platform.",
  );
});
