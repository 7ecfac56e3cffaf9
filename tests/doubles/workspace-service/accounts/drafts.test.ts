import type { DraftEntry } from "@zundra/protocol/records/drafts";
import { expect, test } from "vitest";
import { serviceForTests } from "../service-for-tests.ts";

const all = serviceForTests();

const entryOf = (draft: string): DraftEntry => ({
  key: "chat:1",
  module: "work",
  agent: "zundra",
  selected: "chat",
  stagedChatId: null,
  draft,
  attachments: [],
  projectId: null,
  config: { model: "m", effort: "high", permission: "edit", scope: "scratch", cwd: null },
});
const idOf = (number: number) => `${number}`.padStart(64, "0");

async function type(origin: string, draft: string | null, id = 1) {
  const entry = draft === null ? null : entryOf(draft);
  const operations = [{ id: idOf(id), key: "chat:1", baseUpdatedAt: "", entry }];
  return (await all.client.ask("PATCH /v1/workspace/drafts", { origin, operations })).data;
}

test("of two texts typed at once none is lost", async () => {
  await type("desk", "Dear");
  await type("phone", "Hello");
  await type("phone", "Hello there");
  // Who hasn't seen a text can't delete it.
  const { cells } = await type("desk", null);
  const texts = cells.map(({ entry }: { entry: DraftEntry }) => [
    entry.key.replace(/[0-9a-f]{24}$/, "…"),
    entry.draft,
  ]);
  expect(texts).toEqual([
    ["chat:1", "Hello there"],
    ["chat:new:recovered-…", "Dear"],
  ]);
});

test("an account that has all the drafts it can have keeps them as they are", async () => {
  const drafts = Array.from({ length: 1000 }, (_, number) => number);
  const entry = entryOf("Dear");
  all.ada.drafts.change(
    "desk",
    drafts.map((number) => ({ id: idOf(number), key: "chat:1", entry })),
  );
  expect((await type("desk", "One more", 1000)).error.code).toBe("draft_limit");
  expect((await type("desk", null, 7)).cells).toHaveLength(1000);
  expect((await type("desk", "One more", 1000)).cells).toHaveLength(1001);
});
