import { expect, test } from "vitest";
import { serviceForTests } from "../service-for-tests.ts";

const all = serviceForTests();

test("of two texts typed at once none is lost", async () => {
  const id = "a".repeat(64);
  const type = (origin: string, draft: string, baseUpdatedAt = "") => {
    const entry = {
      key: "chat:1",
      module: "work",
      agent: "zundra",
      selected: "chat",
      stagedChatId: null,
      draft,
      attachments: [],
      projectId: null,
      config: { model: "m", effort: "high", permission: "edit", scope: "scratch", cwd: null },
    };
    const operations = [{ id, key: "chat:1", baseUpdatedAt, entry }];
    return all.client.ask("PATCH /v1/workspace/drafts", { origin, operations });
  };
  await type("desk", "Dear");
  await type("phone", "Hello");
  const { data } = await type("phone", "Hello there");
  const texts = data.cells.map(({ entry }: { entry: { key: string; draft: string } }) => [
    entry.key.replace(/[0-9a-f]{24}$/, "…"),
    entry.draft,
  ]);
  expect(texts).toEqual([
    ["chat:1", "Hello there"],
    ["chat:new:recovered-…", "Dear"],
  ]);
});
