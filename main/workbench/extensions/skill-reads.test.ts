import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { privateHome } from "../engine/home/private-files.ts";
import { syncZundraExtensions, zundraSkillSources } from "./engine-home.ts";
import {
  describeRecordedZundraSkillRead,
  describeZundraSkillRead,
  hasReadSkillFile,
} from "./skill-reads.ts";

let root: string;
let home: string;
let copy: string;
beforeEach(async () => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-skills-")));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const place = { version: "1.5.9", chatId: "chat", cwd: "/w" };
  home = await privateHome(join(root, "runtime/zundra"), place);
  write(join(root, "skills/tidy/SKILL.md"));
  write(join(root, "skills/tidy/a/b.md"));
  write(join(home, ".gemini/antigravity-cli/builtin/skills/group/own/SKILL.md"));
  const skills = [{ path: join(root, "skills/tidy") }];
  copy = (await syncZundraExtensions(home, { skills }))[0]!.path;
});

function write(path: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "text");
}
const read = (given: unknown, tool = "view_file") =>
  ({ id: "1", type: "dynamicToolCall", tool, arguments: given }) as TurnItem;
const live = (item: TurnItem) => describeZundraSkillRead(item, home, zundraSkillSources(home));

test("a read of a copy is shown as one of the user's skill", () => {
  const filePath = join(copy, "a/b.md");
  const reference = {
    name: "tidy",
    sourcePath: join(root, "skills/tidy/a/b.md"),
    filePath,
    relativePath: "a/b.md",
  };
  const address = pathToFileURL(filePath).href;
  for (const [readPath, given] of [
    [filePath, { AbsolutePath: filePath }],
    [address, JSON.stringify({ Arguments: { AbsolutePath: address } })],
  ]) {
    const item = live(read(given));
    expect(item.skillReference).toEqual({ ...reference, readPath });
    expect(describeRecordedZundraSkillRead(read(given), root, "chat")).toEqual(item);
    expect(describeRecordedZundraSkillRead(item, root, "chat")).toBe(item);
  }
});

test("the engine's own skills have their name", () => {
  const path = join(home, ".gemini/antigravity-cli/builtin/skills/group/own/c/d.md");
  expect(live(read({ path })).skillReference).toMatchObject({
    name: "own",
    relativePath: "c/d.md",
  });
});

test("nothing else is one", () => {
  const path = join(copy, "SKILL.md");
  const others = [
    read({ path }, "write_file"),
    read({ path: "SKILL.md" }),
    read("{"),
    read({ path: copy }),
    read({ path: join(root, "skills/tidy/SKILL.md") }),
    read({ path: join(home, ".gemini/antigravity-cli/builtin/skills/x.md") }),
  ];
  for (const item of others) expect(live(item)).toBe(item);
  const item = read({ path });
  expect(describeRecordedZundraSkillRead(item, root, "other")).toBe(item);
});

test("a file in the engine's home may be shown once it was read as a skill's, and no other", () => {
  const path = join(copy, "a/b.md");
  const settings = join(home, ".zundra-extensions.json");
  const completed = (given: string) => ({ ...live(read({ path: given })), status: "completed" });
  const items = [
    { id: "helper", type: "agent", items: [completed(path)] },
    { ...read({ path: settings }), status: "completed", skillReference: { filePath: settings } },
  ];
  const chat = { id: "chat", turns: [{ transport: "acp", items }] } as unknown as ChatRecord;
  expect([path, settings].map((file) => hasReadSkillFile(chat, root, file))).toEqual([true, false]);
});
