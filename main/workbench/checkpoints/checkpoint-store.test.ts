import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { CheckpointStore } from "./checkpoint-store.ts";
import type { RestoreMode } from "./restore.ts";

const limit = 4 * 1024 * 1024;
let root: string;
let folder: string;
let store: CheckpointStore;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "checkpoints-"));
  folder = join(root, "project");
  mkdirSync(folder);
  store = new CheckpointStore(join(root, "support"), () => false);
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const at = (name: string) => join(folder, name);
const read = (name: string) => (existsSync(at(name)) ? readFileSync(at(name), "utf8") : null);

/** Writes the files; null removes one. */
function edit(files: Record<string, string | null>): void {
  for (const [name, text] of Object.entries(files)) {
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

/** A turn whose agent does `work` in the chat's folder. */
function runTurn(id: string, work: () => void, items?: TurnItem[]): TurnRecord {
  const turn = turnOf(id, items);
  store.beginTurn("chat", folder, "folder");
  work();
  store.finalizeTurn("chat", turn, folder, "folder");
  return turn;
}

function fileChange(path: string, kind: string, diff?: string, status = "completed"): TurnItem {
  return { id: path, type: "fileChange", status, changes: [{ path, kind, ...(diff && { diff }) }] };
}

const chatOf = (turns: TurnRecord[]) => ({ id: "chat", cwd: folder, turns });
const restore = (turns: TurnRecord[], mode: RestoreMode = "smart") =>
  store.executeRestore(chatOf(turns), turns[0]?.id ?? "", mode);
const statuses = (turns: TurnRecord[]) =>
  store.planRestore(chatOf(turns), turns[0]?.id ?? "").files.map((file) => file.status);

test("contents are kept under their hash, up to 4 MiB, for their owner alone", () => {
  edit({ "a.txt": "hello\n", full: "", over: "" });
  truncateSync(at("full"), limit);
  truncateSync(at("over"), limit + 1);
  const { hash } = store.files.snapshotFile(at("a.txt"));
  expect(hash).toBe("5891b5b522d5df086d0ff0b110fbd9d21bb4fc7163af34d08286a2e846f6be03");
  const blob = join(root, "support/checkpoints/blobs/58", hash ?? "");
  expect(statSync(blob).mode & 0o777).toBe(0o600);
  expect(store.files.snapshotFile(at("full")).hash).not.toBeNull();
  expect(store.files.snapshotFile(at("over"))).toEqual({ exists: true, hash: null });

  writeFileSync(blob, "");
  expect(store.blobs.readBlob(hash)).toBeNull();
  store.files.snapshotFile(at("a.txt"));
  expect(store.blobs.readBlob(hash)?.toString()).toBe("hello\n");
});

test("a turn's checkpoint tells what it added, changed and deleted, and undoing brings all of it back", () => {
  edit({ "keep.txt": "k", "old/gone.sh": "g", "text.txt": "1", "node_modules/x.js": "1" });
  chmodSync(at("old/gone.sh"), 0o750);
  const first = runTurn(
    "one",
    () =>
      edit({
        "new/deep/a.txt": "a",
        "old/gone.sh": null,
        "text.txt": "2",
        "node_modules/x.js": "2",
      }),
    [fileChange("old/gone.sh", "add")],
  );
  const second = runTurn("two", () => edit({ "text.txt": "3" }));
  const kinds = first.checkpoint?.files.map((file) => `${file.kind} ${file.relativePath}`);
  expect(kinds).toEqual(["add new/deep/a.txt", "delete old/gone.sh", "update text.txt"]);
  expect(statuses([first, second])).toEqual(["clean", "clean", "clean"]);

  const { plan, ...counts } = restore([first, second]);
  expect(counts).toEqual({ restoredFilesCount: 3, mergedFilesCount: 0, skippedConflictCount: 0 });
  expect([read("text.txt"), read("old/gone.sh"), existsSync(at("new"))]).toEqual(["1", "g", false]);
  expect(statSync(at("old/gone.sh")).mode & 0o777).toBe(0o750);
  expect(statuses([first, second])).toEqual(Array(plan.totalFiles).fill("already-restored"));
});

describe("a restore keeps what others changed since", () => {
  const lines = "1\n2\n3\n4\n";
  test.each([
    { later: "1\nagent\n3\nuser\n", status: "mergeable", smart: "1\n2\n3\nuser\n" },
    { later: "1\nagent\nuser\n4\n", status: "mergeable", smart: "1\n2\nuser\n4\n" },
    { later: "1\nuser\n3\n4\n", status: "conflict", smart: "1\nuser\n3\n4\n" },
    { later: null, status: "conflict", smart: null },
  ])("$status: $later", ({ later, status, smart }) => {
    edit({ "a.txt": lines });
    const turn = runTurn("one", () => edit({ "a.txt": lines.replace("2", "agent") }));
    edit({ "a.txt": later });
    expect(statuses([turn])).toEqual([status]);
    restore([turn]);
    expect(read("a.txt")).toBe(smart);
    restore([turn], "force");
    expect(read("a.txt")).toBe(lines);
  });
});

describe("a restore never removes or replaces what it cannot give back", () => {
  const addDiff = "@@ -0,0 +1 @@\n+agent";
  const cases: Record<string, { arrange: () => TurnRecord; file: string }> = {
    "the user's own file, which a declined change would have added": {
      arrange: () => {
        edit({ "a.txt": "mine" });
        return turnOf("one", [fileChange("a.txt", "add", undefined, "declined")]);
      },
      file: "a.txt",
    },
    "a file that the agent added and the user rewrote, without a checkpoint": {
      arrange: () => {
        edit({ "a.txt": "mine" });
        return turnOf("one", [fileChange("a.txt", "add", addDiff)]);
      },
      file: "a.txt",
    },
    "a large file in the place of one that the turn deleted": {
      arrange: () => {
        edit({ "a.txt": "old" });
        const turn = runTurn("one", () => edit({ "a.txt": null }));
        edit({ "a.txt": "mine" });
        grow("a.txt");
        return turn;
      },
      file: "a.txt",
    },
    "an added file that has grown too large to keep": {
      arrange: () => {
        const turn = runTurn("one", () => edit({ "a.txt": "new" }));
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
  test.each(Object.entries(cases))("%s", (_name, { arrange, file }) => {
    const turn = arrange();
    const content = read(file);
    restore([turn]);
    expect(read(file)).toBe(content);
    expect(statuses([turn])).not.toContain("clean");
  });

  test("text in another encoding is no text to merge", () => {
    const latin = (text: string) => writeFileSync(at("a.txt"), text, "latin1");
    latin("é\n2\n3\n4\n");
    const turn = runTurn("one", () => latin("é\nagent\n3\n4\n"));
    latin("é\nagent\n3\nuser\n");
    restore([turn]);
    expect(readFileSync(at("a.txt"), "latin1")).toBe("é\nagent\n3\nuser\n");
  });

  test("a link stays, and its file is restored", () => {
    writeFileSync(join(root, "target"), "1");
    symlinkSync(join(root, "target"), at("link"));
    const work = () => {
      store.capturePaths("chat", folder, ["link"]);
      writeFileSync(at("link"), "2");
    };
    restore([runTurn("one", work, [fileChange("link", "update")])]);
    expect(readFileSync(join(root, "target"), "utf8")).toBe("1");
    expect(lstatSync(at("link")).isSymbolicLink()).toBe(true);
  });

  test("a link that the turn put in a file's place is never written through", () => {
    edit({ "a.txt": "a", "b.txt": "b" });
    const turn = runTurn("one", () => {
      rmSync(at("a.txt"));
      symlinkSync("b.txt", at("a.txt"));
    });
    expect(statuses([turn])).toEqual(["conflict"]);
    restore([turn], "force");
    expect([read("a.txt"), read("b.txt")]).toEqual(["a", "b"]);
  });
});

test("a change that was stopped before it happened is no conflict for the earlier ones", () => {
  edit({ "a.txt": "1" });
  const first = runTurn("one", () => edit({ "a.txt": "2" }));
  const stopped = fileChange("a.txt", "update", "@@ -1 +1 @@\n-2\n+3", "interrupted");
  const second = runTurn("two", () => {}, [stopped]);
  expect(statuses([first, second])).toEqual(["clean"]);
  edit({ "a.txt": "mine" });
  expect(statuses([first, second])).toEqual(["conflict"]);
});

test("where nobody looked before, only files that the items name are recorded, and none as new without proof", () => {
  edit({ "a.txt": "1\n2\n", "b.txt": "b\n", "c.txt": "c\n", "d.txt": "d" });
  const turn = turnOf("one", [
    fileChange("a.txt", "update", "@@ -1,2 +1,2 @@\n 1\n-0\n+2"),
    { id: "helper", type: "collaborationAgent", items: [fileChange("b.txt", "add", "b\n")] },
    fileChange("c.txt", "add", "something else"),
  ]);
  store.finalizeTurn("chat", turn, folder, "folder");
  const files = turn.checkpoint?.files.map(({ kind, beforeHash }) => [
    kind,
    store.blobs.readText(beforeHash),
  ]);
  expect(files).toEqual([
    ["update", "1\n0\n"],
    ["add", null],
    ["update", null],
  ]);
});

test("a plan names the chat that wrote a file since, and the one at work in the folder", () => {
  edit({ "a.txt": "1" });
  const mine = runTurn("one", () => edit({ "a.txt": "2" }));
  const theirs = runTurn("two", () => edit({ "a.txt": "3" }));
  const other = { id: "other", title: "Other", cwd: folder, updatedAt: "", turns: [theirs] };
  const plan = store.planRestore(chatOf([mine]), "one", [{ ...other, status: "waiting" }]);
  expect(plan).toMatchObject({
    hasConflicts: true,
    busyConflictChatTitle: "Other",
    files: [{ status: "conflict", modifiedByChatId: "other" }],
  });
  expect(store.planRestore(chatOf([mine]), "missing").totalFiles).toBe(0);
});
