import { t } from "@zundra/localization/strings";
import { expect, test } from "vitest";
import { failureReason } from "./failure-of.ts";
import { mediaToolDefinitionTarget } from "./media-definitions.ts";
import { describeToolActivity } from "./tool-activity.ts";

const view = (path: string, root?: string) => {
  const item = { type: "dynamicToolCall", tool: "view_file", arguments: { path } };
  return mediaToolDefinitionTarget(item, root);
};

test("reading how our own tools work is not reading the user's files", () => {
  const home = "/home/me/runtime/zundra/sdk/1/chat";
  expect(view(`${home}/zundra_tools/web_search.json`)).toEqual({ tool: "web_search" });
  expect(view(`${home}/zundra_tools/web_search.json`, home)).toBeUndefined();
  expect(view(`${home}/zundra_tools`)).toBeUndefined();
});

test("the transcript names the tool that the agent has read about, and says when it couldn't", () => {
  const path = "/home/me/runtime/zundra/sdk/1/chat/zundra_tools/web_search.json";
  const item = { id: "1", type: "dynamicToolCall", tool: "view_file", arguments: { path } };
  const { title, subtitle, icon } = describeToolActivity(item, t);
  expect([icon, title, subtitle]).toEqual(["package", "Built-in media tools", "web search"]);
  expect(failureReason({ ...item, status: "failed", error: "ENOENT" }, t)).toContain(
    "couldn’t read",
  );
  expect(failureReason({ ...item, status: "declined", error: "No" }, t)).toContain("was declined");
});
