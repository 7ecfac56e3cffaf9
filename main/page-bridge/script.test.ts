import { expect, test } from "vitest";
import type { PageApi } from "@zundra/protocol/page-api/types";
import { pageBridgeScript } from "./script.ts";

test("the script publishes the page's object, and carries no schema", async () => {
  const script = pageBridgeScript();
  const published = new Map<string, object>();
  const transport = {
    call: async (channel: string) => channel,
    publish: (name: string, value: object) => void published.set(name, value),
    arguments: [],
    platform: "linux",
  };
  // oxlint-disable-next-line typescript/no-implied-eval -- as the shell runs it
  new Function("transport", script)(transport);

  const zundra = published.get("zundra") as PageApi;
  await expect(zundra.chats.list()).resolves.toBe("chats:list");
  expect(Object.isFrozen(zundra)).toBe(true);
  expect(script).not.toContain("Zod");
});
