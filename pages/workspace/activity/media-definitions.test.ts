import { expect, test } from "vitest";
import { mediaToolDefinitionTarget } from "./media-definitions.ts";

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
