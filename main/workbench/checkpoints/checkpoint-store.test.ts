import {
  chmodSync,
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { CheckpointStore } from "./checkpoint-store.ts";
import type { RestoreMode } from "./restore.ts";
import { WritingTimes } from "./writing-times.ts";

const limit = 4 * 1024 * 1024;
let root: string;
let folder: string;
let store: CheckpointStore;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "checkpoints-"));
  folder = join(root, "project");
  mkdirSync(folder);
  store = new CheckpointStore(join(root, "support"));
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  rmSync(root, { recursive: true, force: true });
});

const at = (name: string) => join(folder, name);
/** What was written since a turn began. */
let written: string;
const read = (name: string) => (existsSync(at(name)) ? readFileSync(at(name), "utf8") : null);

/** Writes the files; null removes one. */
function edit(files: Record<string, string | null>): void {
  for (const [name, text] of Object.entries(files)) {
    written += `echo ${text} > ${name}\n`;
    mkdirSync(dirname(at(name)), { recursive: true });
    if (text === null) rmSync(at(name));
    else writeFileSync(at(name), text);
  }
}

/** Makes the file too large to be kept. */
function grow(name: string): void {
  truncateSync(at(name), limit + 1);
}

function turnOf(id: string, items: TurnItem[] = []): TurnRecord {
  return { id, status: "completed", startedAt: "2026-01-01T00:00:00.000Z", items };
}

/** With it, everything that changes while a turn runs can be the agent's work. */
const command: TurnItem = { id: "command", type: "commandExecution", command: "make" };
/** It holds all that was written: the agent's work for sure. */
const ownCommand: TurnItem = { ...command, id: "own" };

/** A turn whose agent does `work` in the chat's folder. */
async function runTurn(
  id: string,
  work: () => void | Promise<void>,
  items: TurnItem[] = [ownCommand],
): Promise<TurnRecord> {
  await store.beginTurn("chat", folder, "folder");
  written = "";
  await work();
  const told = items.map((item) => (item === ownCommand ? { ...item, command: written } : item));
  const turn = turnOf(id, told);
  await store.finalizeTurn("chat", turn, folder, "folder");
  return turn;
}

function fileChange(path: string, kind: string, diff?: string, status = "completed"): TurnItem {
  return { id: path, type: "fileChange", status, changes: [{ path, kind, ...(diff && { diff }) }] };
}

const chatOf = (turns: TurnRecord[]) => ({ id: "chat", cwd: folder, turns });
const restore = (turns: TurnRecord[], mode: RestoreMode = "smart") =>
  store.executeRestore({ chat: chatOf(turns), turnId: turns[0]?.id, mode });
const statuses = async (turns: TurnRecord[]) => {
  const { files } = await store.planRestore(chatOf(turns), turns[0]?.id ?? "");
  return files.map((file) => file.status);
};

test("contents are kept under their hash, up to 4 MiB, for their owner alone", async () => {
  edit({ "a.txt": "hello\n", full: "", over: "" });
  truncateSync(at("full"), limit);
  truncateSync(at("over"), limit + 1);
  const { hash } = await store.files.snapshotFile(at("a.txt"));
  expect(hash).toBe("5891b5b522d5df086d0ff0b110fbd9d21bb4fc7163af34d08286a2e846f6be03");
  const blob = join(root, "support/checkpoints/blobs/58", hash ?? "");
  expect(statSync(blob).mode & 0o777).toBe(0o600);
  expect((await store.files.snapshotFile(at("full"))).hash).not.toBeNull();
  expect(await store.files.snapshotFile(at("over"))).toMatchObject({ exists: true, hash: null });

  writeFileSync(blob, "");
  expect(store.blobs.readBlob(hash)).toBeNull();
  await store.files.snapshotFile(at("a.txt"));
  expect(store.blobs.readBlob(hash)?.toString()).toBe("hello\n");
});

test("a file is read again only if it can have changed since", async () => {
  const { files, blobs } = store;
  const kept = vi.spyOn(blobs, "writeBlob");
  edit({ "a.txt": "1" });
  const readings = async () => {
    kept.mockClear();
    for (let time = 0; time < 3; time += 1) await files.snapshotFile(at("a.txt"));
    return kept.mock.calls.length;
  };
  // Its times would not show another change in the same moment.
  expect(await readings()).toBe(3);
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 10_000 });
  expect(await readings()).toBe(1);
  expect(await readings()).toBe(0);
  edit({ "a.txt": "2" });
  expect(await readings()).toBe(1);
});

test("all files of a folder that may lie with a cloud drive are asked about at once", async () => {
  edit({ "here.txt": "1", "in/far.txt": "2", "in/near.txt": "3" });
  const findElsewhere = vi.fn<(paths: readonly string[]) => Promise<Set<string>>>(
    async () => new Set([at("in/far.txt")]),
  );
  const cloudFiles = { mayBeElsewhere: () => true, findElsewhere };
  const { files } = new CheckpointStore(root, { cloudFiles });
  const found = await files.walkDirectory(folder);
  const kept = [...found.files].filter(([, { hash }]) => hash !== null).map(([path]) => path);
  expect(kept).toEqual([at("here.txt"), at("in/near.txt")]);
  expect(findElsewhere).toHaveBeenCalledTimes(1);
});

test("a turn's checkpoint tells what it added, changed and deleted, and undoing brings all of it back", async () => {
  edit({ "keep.txt": "k", "old/gone.sh": "g", "text.txt": "1", "node_modules/x.js": "1" });
  chmodSync(at("old/gone.sh"), 0o750);
  const first = await runTurn(
    "one",
    () =>
      edit({
        "new/deep/a.txt": "a",
        "old/gone.sh": null,
        "text.txt": "2",
        "node_modules/x.js": "2",
      }),
    [fileChange("old/gone.sh", "add"), ownCommand],
  );
  const second = await runTurn("two", () => edit({ "text.txt": "3" }));
  const kinds = first.checkpoint?.files.map((file) => `${file.kind} ${file.relativePath}`);
  expect(kinds).toEqual(["add new/deep/a.txt", "delete old/gone.sh", "update text.txt"]);
  expect(await statuses([first, second])).toEqual(["clean", "clean", "clean"]);

  const { plan, ...counts } = await restore([first, second]);
  expect(counts).toEqual({
    restoredFilesCount: 3,
    mergedFilesCount: 0,
    skippedConflictCount: 0,
    skippedFiles: [],
  });
  expect([read("text.txt"), read("old/gone.sh"), existsSync(at("new"))]).toEqual(["1", "g", false]);
  expect(statSync(at("old/gone.sh")).mode & 0o777).toBe(0o750);
  expect(await statuses([first, second])).toEqual(Array(plan.totalFiles).fill("already-restored"));
});

test("the next turn begins only when the one before it is recorded, even if its end was told twice", async () => {
  edit({ "a.txt": "1" });
  const turn = turnOf("one", [fileChange("a.txt", "update")]);
  await store.beginTurn("chat", folder, "folder");
  edit({ "a.txt": "2" });
  void store.finalizeTurn("chat", turn, folder, "folder");
  void store.finalizeTurn("chat", turn, folder, "folder");
  await store.beginTurn("chat", folder, "computer");
  edit({ "a.txt": "3" });
  const [file] = turn.checkpoint?.files ?? [];
  const texts = [file?.beforeHash, file?.afterHash].map((hash) => store.blobs.readText(hash ?? ""));
  expect(texts).toEqual(["1", "2"]);
});

test.each<[string, () => unknown]>([
  ["is discarded", () => store.discardActiveTurn("chat")],
  ["is begun anew", () => store.beginTurn("chat", folder, "folder")],
  ["is stopped with the program", () => store.stop()],
])("a turn that %s before it began never begins", async (_name, giveUp) => {
  edit({ "a.txt": "1" });
  const [begun] = await Promise.allSettled([store.beginTurn("chat", folder, "folder"), giveUp()]);
  expect(begun).toMatchObject({ reason: { name: "AbortError" } });
});

describe("a restore keeps what others changed since", () => {
  const lines = "1\n2\n3\n4\n";
  test.each([
    { later: "1\nagent\n3\nuser\n", status: "mergeable", smart: "1\n2\n3\nuser\n" },
    { later: "1\nagent\nuser\n4\n", status: "mergeable", smart: "1\n2\nuser\n4\n" },
    { later: "1\nuser\n3\n4\n", status: "conflict", smart: "1\nuser\n3\n4\n" },
    { later: null, status: "conflict", smart: null },
  ])("$status: $later", async ({ later, status, smart }) => {
    edit({ "a.txt": lines });
    const turn = await runTurn("one", () => edit({ "a.txt": lines.replace("2", "agent") }));
    edit({ "a.txt": later });
    expect(await statuses([turn])).toEqual([status]);
    await restore([turn]);
    expect(read("a.txt")).toBe(smart);
    await restore([turn], "force");
    expect(read("a.txt")).toBe(lines);
  });
});

describe("a restore never removes or replaces what it cannot give back", () => {
  const addDiff = "@@ -0,0 +1 @@\n+agent";
  const cases: Record<string, { arrange: () => TurnRecord | Promise<TurnRecord>; file: string }> = {
    "the user's own file, which a declined change would have added": {
      arrange: () => {
        edit({ "a.txt": "mine" });
        return turnOf("one", [fileChange("a.txt", "add", undefined, "declined")]);
      },
      file: "a.txt",
    },
    "a file that the agent wrote over, and calls new, without a checkpoint": {
      arrange: () => {
        edit({ "a.txt": "agent" });
        return turnOf("one", [fileChange("a.txt", "add", addDiff)]);
      },
      file: "a.txt",
    },
    "a file that the agent wrote over, and calls new, when nobody looked before": {
      arrange: async () => {
        edit({ "a.txt": "agent" });
        const turn = turnOf("one", [fileChange("a.txt", "add", addDiff)]);
        await store.finalizeTurn("chat", turn, folder, "computer");
        return turn;
      },
      file: "a.txt",
    },
    "a file that the user made while the agent only looked": {
      arrange: () => {
        const items = [
          { ...command, command: "git status" },
          { id: "read", type: "dynamicToolCall", tool: "Read" },
          fileChange("b.txt", "add"),
        ];
        return runTurn("one", () => edit({ "a.txt": "mine", "b.txt": "agent" }), items);
      },
      file: "a.txt",
    },
    "a large file in the place of one that the turn deleted": {
      arrange: async () => {
        edit({ "a.txt": "old" });
        const turn = await runTurn("one", () => edit({ "a.txt": null }));
        edit({ "a.txt": "mine" });
        grow("a.txt");
        return turn;
      },
      file: "a.txt",
    },
    "an added file that has grown too large to keep": {
      arrange: async () => {
        const turn = await runTurn("one", () => edit({ "a.txt": "new" }));
        grow("a.txt");
        return turn;
      },
      file: "a.txt",
    },
    "a file that was too large to keep before the turn": {
      arrange: () => {
        edit({ "a.txt": "" });
        grow("a.txt");
        return runTurn("one", () => edit({ "a.txt": "small" }));
      },
      file: "a.txt",
    },
  };
  test.each(Object.entries(cases))("%s", async (_name, { arrange, file }) => {
    const turn = await arrange();
    const content = read(file);
    await restore([turn]);
    expect(read(file)).toBe(content);
    expect(await statuses([turn])).not.toContain("clean");
  });

  test("text in another encoding is no text to merge", async () => {
    const latin = (text: string) => writeFileSync(at("a.txt"), text, "latin1");
    latin("é\n2\n3\n4\n");
    const turn = await runTurn("one", () => latin("é\nagent\n3\n4\n"));
    latin("é\nagent\n3\nuser\n");
    await restore([turn]);
    expect(readFileSync(at("a.txt"), "latin1")).toBe("é\nagent\n3\nuser\n");
  });

  test("a link stays, and its file is restored", async () => {
    writeFileSync(join(root, "target"), "1");
    symlinkSync(join(root, "target"), at("link"));
    const work = async () => {
      await store.capturePaths("chat", folder, ["link"]);
      writeFileSync(at("link"), "2");
    };
    await restore([await runTurn("one", work, [fileChange("link", "update")])]);
    expect(readFileSync(join(root, "target"), "utf8")).toBe("1");
    expect(lstatSync(at("link")).isSymbolicLink()).toBe(true);
  });

  test("a link that the turn put in a file's place is never written through", async () => {
    edit({ "a.txt": "a", "b.txt": "b" });
    const turn = await runTurn("one", () => {
      rmSync(at("a.txt"));
      symlinkSync("b.txt", at("a.txt"));
    });
    expect(await statuses([turn])).toEqual(["conflict"]);
    await restore([turn], "force");
    expect([read("a.txt"), read("b.txt")]).toEqual(["a", "b"]);
  });
});

test("what the user writes between two undone turns stays", async () => {
  edit({ "a.txt": "1\n2\n3\n4\n5\n" });
  const first = await runTurn("one", () =>
    edit({ "a.txt": "1\nagent\n3\n4\n5\n", "notes.md": "agent\n" }),
  );
  edit({ "a.txt": "1\nagent\n3\nuser\n5\n", "notes.md": "agent\nuser\n" });
  const second = await runTurn("two", () =>
    edit({ "a.txt": "1\nagent\n3\nuser\n5\nmore\n", "notes.md": "agent\nuser\nmore\n" }),
  );
  expect(await statuses([first, second])).toEqual(["mergeable", "conflict"]);
  await restore([first, second]);
  expect([read("a.txt"), read("notes.md")]).toEqual(["1\n2\n3\nuser\n5\n", "agent\nuser\nmore\n"]);
});

test("what the user writes in the agent's files while it works stays, if no command can have written it", async () => {
  const agentsWork = { "a.txt": "agent\n2\n3\n", "b.txt": "agent\n", "c.txt": "\tagent\n" };
  const items = [
    fileChange("a.txt", "update", "@@ -1,2 +1,2 @@\n-1\n+agent\n 2"),
    fileChange("b.txt", "add", "agent\n"),
    fileChange("c.txt", "add", "+  agent"),
  ];
  const undo = async (work: Record<string, string>) => {
    edit({ "a.txt": "1\n2\n3\n" });
    const turn = await runTurn("one", () => edit(work), items);
    const found = await statuses([turn]);
    await restore([turn]);
    return [...found, read("a.txt"), read("b.txt"), read("c.txt")];
  };
  const undone = ["clean", "clean", "clean", "1\n2\n3\n", null, null];
  expect(await undo(agentsWork)).toEqual(undone);
  const beside = { ...agentsWork, "a.txt": "agent\nuser\n3\n" };
  const left = ["conflict", "clean", "clean", "agent\nuser\n3\n", null, null];
  expect(await undo(beside)).toEqual(left);
  const both = { ...agentsWork, "a.txt": "agent\n2\nuser\n", "b.txt": "agent\nuser\n" };
  const kept = ["mergeable", "conflict", "clean", "1\n2\nuser\n", "agent\nuser\n", null];
  expect(await undo(both)).toEqual(kept);
});

test("files that an agent moved come back, or stay where they are, and what it took back itself stays so", async () => {
  edit({ "a.txt": "1\n2\n", "b.txt": "1\n" });
  const kind = { type: "update", move_path: at("new/a.txt") };
  const diff = `@@ -1,2 +1,2 @@\n 1\n-2\n+3\n\n\nMoved to: ${at("new/a.txt")}`;
  const moved = { id: "move", type: "fileChange", changes: [{ path: at("a.txt"), kind, diff }] };
  const back = [["-1\n+2"], ["-2\n+1"]].map(([lines]) =>
    fileChange("b.txt", "update", `@@ -1 +1 @@\n${lines}`),
  );
  const undo = async (text: string) => {
    const first = await runTurn("one", () => {}, back);
    const work = () => edit({ "a.txt": null, "new/a.txt": text });
    await restore([first, await runTurn("two", work, [moved])]);
    return [read("a.txt"), read("new/a.txt"), read("b.txt")];
  };
  expect(await undo("1\n3\n")).toEqual(["1\n2\n", null, "1\n"]);
  expect(await undo("1\n3\nuser\n")).toEqual(["1\n2\n", "1\n3\nuser\n", "1\n"]);
  edit({ "new/a.txt": null });
  const turn = await runTurn("one", () => edit({ "a.txt": null, "c.txt": "1\n2\n" }));
  edit({ "a.txt": "user\n" });
  await restore([turn]);
  expect([read("a.txt"), read("c.txt")]).toEqual(["user\n", "1\n2\n"]);
});

test("a file that is saved while it is restored keeps what was saved", async () => {
  edit({ "a.txt": "1", "b.txt": "1" });
  const turn = await runTurn("one", () => edit({ "a.txt": "2", "b.txt": "2", "c.txt": "2" }));
  const secure = store.blobs.secure.bind(store.blobs);
  let saves = 0;
  vi.spyOn(store.blobs, "secure").mockImplementation(async (bytes) => {
    await secure(bytes);
    saves += 1;
    edit({ "a.txt": `mine ${saves}`, "c.txt": `mine ${saves}` });
  });
  expect(await restore([turn], "force")).toMatchObject({
    restoredFilesCount: 1,
    skippedConflictCount: 2,
    skippedFiles: ["a.txt", "c.txt"],
  });
  expect([read("a.txt"), read("b.txt"), read("c.txt")]).toEqual(["mine 3", "1", "mine 3"]);
});

test("what a restore replaces can be found again, also where its copy was damaged", async () => {
  edit({ "a.txt": "1" });
  const turn = await runTurn("one", () => edit({ "a.txt": "2" }));
  edit({ "a.txt": "mine" });
  const { hash } = await store.files.snapshotFile(at("a.txt"));
  writeFileSync(store.blobs.blobPath(hash ?? ""), "lost");
  await restore([turn], "force");
  expect([read("a.txt"), store.blobs.readText(hash)]).toEqual(["1", "mine"]);
});

test("a killed restore is taken back at the next start, unless somebody has written since, and long names are no hindrance", async () => {
  const name = `${"長".repeat(83)}.txt`;
  edit({ [name]: "1", "b.txt": "1", "old/c.txt": "1" });
  const turn = await runTurn("one", () => edit({ [name]: "2", "b.txt": "2", "old/c.txt": null }));
  const commit = () => {
    edit({ "b.txt": "mine" });
    cpSync(join(root, "support"), join(root, "killed"), { recursive: true });
    void new CheckpointStore(join(root, "killed")).recover(
      () => false,
      async () => undefined,
    );
    throw new Error("The program was killed.");
  };
  const restored = store.executeRestore({
    chat: chatOf([turn]),
    turnId: "one",
    mode: "smart",
    commit,
  });
  await expect(restored).rejects.toThrow("killed");
  expect([read(name), read("b.txt"), read("b (1).txt")]).toEqual(["2", "mine", "2"]);
  expect(readdirSync(folder).toSorted()).toEqual(["b (1).txt", "b.txt", "old", name]);
  expect(readdirSync(join(root, "killed/checkpoints/restoring"))).toEqual([]);
});

test("what a command may have written stays until the user says whose it is, and what it removed comes back", async () => {
  edit({ "a.txt": "1", "b.txt": "1", "large.bin": "" });
  grow("large.bin");
  const work = () => edit({ "a.txt": "2", "b.txt": null, "c.txt": "mine", "large.bin": null });
  const turn = await runTurn("one", work, [command]);
  const { files, hasConflicts } = await store.planRestore(chatOf([turn]), "one");
  expect(hasConflicts).toBe(true);
  expect(files.map(({ status, doubt = "" }) => `${status} ${doubt}`.trim())).toEqual([
    "conflict unnamed",
    "clean",
    "conflict unnamed",
    "conflict no-copy",
  ]);
  const names = ["a.txt", "b.txt", "c.txt", "large.bin"];
  await restore([turn]);
  expect(names.map(read)).toEqual(["2", "1", "mine", null]);
  expect(await restore([turn], "force")).toMatchObject({ skippedFiles: ["large.bin"] });
  expect(names.map(read)).toEqual(["1", "1", null, null]);
});

test("a short text of the user's isn't taken for the agent's because a command holds it by chance", async () => {
  const items = [{ ...command, command: "cat .env; PORT=3000 npm start" }];
  const turn = await runTurn("one", () => edit({ ".env": "PORT=3000\n" }), items);
  expect(await statuses([turn])).toEqual(["conflict"]);
});

test("where files and folders took each other's places, what is there stays, and all else comes back", async () => {
  edit({ "a.txt": "1", "docs/b.txt": "1", tool: "1" });
  const times = new WritingTimes();
  times.note(command);
  const turn = turnOf("one", [command]);
  await store.beginTurn("chat", folder, "folder");
  rmSync(at("docs"), { recursive: true });
  rmSync(at("tool"));
  edit({ "a.txt": null, docs: "2", "tool/c.txt": "2" });
  await store.finalizeTurn("chat", turn, folder, "folder", times);
  const skippedFiles = ["docs/b.txt", "tool"];
  expect(await restore([turn], "force")).toMatchObject({ skippedFiles });
  expect(["a.txt", "docs", "tool/c.txt"].map(read)).toEqual(["1", "2", "2"]);
});

test("what changed while no command ran is nobody's work but the user's", async () => {
  edit({ "a.txt": "1", "b.txt": "1" });
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 60_000 });
  const times = new WritingTimes();
  times.note({ ...command, status: "inProgress" });
  vi.setSystemTime(Date.now() + 10_000);
  times.note({ ...command, status: "completed" });
  vi.useRealTimers();
  const turn = turnOf("one", [command]);
  await store.beginTurn("chat", folder, "folder");
  edit({ "a.txt": "mine", "b.txt": null });
  await store.finalizeTurn("chat", turn, folder, "folder", times);
  expect(turn.checkpoint?.files.map(({ relativePath }) => relativePath)).toEqual(["b.txt"]);
});

test("a folder that a command moved goes back with its files, which look as old as they are", async () => {
  edit({ "src/a.txt": "1" });
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 10_000 });
  const times = new WritingTimes();
  times.note(command);
  const turn = turnOf("one", [command]);
  await store.beginTurn("chat", folder, "folder");
  renameSync(at("src"), at("lib"));
  await store.finalizeTurn("chat", turn, folder, "folder", times);
  await restore([turn], "force");
  expect(readdirSync(folder, { recursive: true })).toEqual(["src", join("src", "a.txt")]);
});

test("changes beyond the files that are kept are known, and so is what a turn did before the program was killed", async () => {
  edit(Object.fromEntries(Array.from({ length: 4010 }, (_, index) => [`${index}.txt`, "1"])));
  await store.beginTurn("chat", folder, "folder", "one");
  edit(Object.fromEntries(readdirSync(folder).map((name) => [name, "22"])));
  const turn = turnOf("one", [command]);
  const reopened = new CheckpointStore(join(root, "support"));
  const save = vi.fn<() => void>();
  await reopened.recover(
    () => false,
    async () => ({ turn, save }),
  );
  expect(save).toHaveBeenCalledOnce();
  const files = turn.checkpoint?.files ?? [];
  expect([files.length, files.filter(({ beforeHash }) => beforeHash).length]).toEqual([4010, 4000]);
  expect(readdirSync(join(root, "support/checkpoints/running"))).toEqual([]);
});

test("a change that was stopped before it happened is no conflict for the earlier ones", async () => {
  edit({ "a.txt": "1" });
  const first = await runTurn("one", () => edit({ "a.txt": "2" }));
  const stopped = fileChange("a.txt", "update", "@@ -1 +1 @@\n-2\n+3", "interrupted");
  const second = await runTurn("two", () => {}, [stopped]);
  expect(await statuses([first, second])).toEqual(["clean"]);
  edit({ "a.txt": "mine" });
  expect(await statuses([first, second])).toEqual(["conflict"]);
});

test("where nobody looked before, only files that the items name are recorded, and none as new without proof", async () => {
  edit({ "a.txt": "1\n2\n", "b.txt": "b\n", "c.txt": "c\n", "d.txt": "d" });
  const turn = turnOf("one", [
    fileChange("a.txt", "update", "@@ -1,2 +1,2 @@\n 1\n-0\n+2"),
    { id: "helper", type: "collaborationAgent", items: [fileChange("b.txt", "add", "b\n")] },
    fileChange("c.txt", "add", "something else"),
  ]);
  await store.finalizeTurn("chat", turn, folder, "folder");
  const files = turn.checkpoint?.files.map(({ kind, beforeHash }) => [
    kind,
    store.blobs.readText(beforeHash),
  ]);
  expect(files).toEqual([
    ["update", "1\n0\n"],
    ["update", null],
    ["update", null],
  ]);
});

test("a plan names the chat that wrote a file since, and the one at work in the folder", async () => {
  edit({ "a.txt": "1" });
  const mine = await runTurn("one", () => edit({ "a.txt": "2" }));
  const theirs = await runTurn("two", () => edit({ "a.txt": "3" }));
  const other = { id: "other", title: "Other", cwd: folder, updatedAt: "", turns: [theirs] };
  const plan = await store.planRestore(chatOf([mine]), "one", [{ ...other, status: "waiting" }]);
  expect(plan).toMatchObject({
    hasConflicts: true,
    busyConflictChatTitle: "Other",
    files: [{ status: "conflict", modifiedByChatId: "other" }],
  });
  expect((await store.planRestore(chatOf([mine]), "missing")).totalFiles).toBe(0);
});

test("undoing keeps what another chat did in the same files while the turn ran", async () => {
  edit({ "a.txt": "1\n2\n3\n4\n5\n", "b.txt": "1\n" });
  const change = (path: string, line: number, from: string, to: string) =>
    fileChange(path, "update", `@@ -${line} +${line} @@\n-${from}\n+${to}`);
  const theirs = turnOf("two", [change("a.txt", 5, "5", "theirs"), fileChange("c.txt", "add")]);
  const mine = await runTurn(
    "one",
    () => edit({ "a.txt": "mine\n2\nmy\n4\ntheirs\n", "b.txt": "mine\n", "c.txt": "theirs" }),
    [ownCommand, change("a.txt", 1, "1", "mine"), change("a.txt", 3, "3", "my")],
  );
  mine.completedAt = theirs.completedAt = "2026-01-01T00:01:00.000Z";
  const other = { id: "other", title: "Other", cwd: folder, updatedAt: "", turns: [theirs] };
  const others = [{ ...other, status: "idle" as const }];
  const undo = (mode: RestoreMode) =>
    store.executeRestore({ chat: chatOf([mine]), turnId: "one", mode, others });
  expect(await undo("smart")).toMatchObject({ restoredFilesCount: 2, skippedConflictCount: 0 });
  expect([read("a.txt"), read("b.txt"), read("c.txt")]).toEqual([
    "1\n2\n3\n4\ntheirs\n",
    "1\n",
    "theirs",
  ]);
  await undo("force");
  expect([read("a.txt"), read("c.txt")]).toEqual(["1\n2\n3\n4\n5\n", "theirs"]);
});
