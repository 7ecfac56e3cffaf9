import type { ExtensionsSnapshot, ManagedToolServer } from "@zundra/protocol/records/extensions";
import { expect, test } from "vitest";
import { needsSignIn, shownServers } from "./server-view.ts";

const saved = (name: string, more: Partial<ManagedToolServer> = {}): ManagedToolServer => ({
  name,
  enabled: true,
  envKeys: [],
  headerKeys: [],
  oauthConnected: false,
  ...more,
});
const connector = (id: string) => ({ id, icon: "", titleKey: "", descKey: "" });

test("what the program offers stands apart from what is the user's own, whatever its name", () => {
  const list = {
    officialMcp: ["github", "linear", "memory", "notion"].map(connector),
    curatedPlugins: [{ mcpNames: ["notion", "figma"] }],
    managedMcp: [
      saved("github", { isOffered: true }),
      saved("linear"),
      saved("notion", { isOffered: true }),
      saved("figma"),
      saved("soil"),
    ],
    mcp: { data: [{ name: "github" }, { name: "beds" }] },
  } as unknown as ExtensionsSnapshot;
  const { connectors, custom } = shownServers(list);
  expect(connectors.map(({ name }) => name)).toEqual(["github", "memory"]);
  expect(custom.map(({ name }) => name)).toEqual(["linear", "figma", "soil", "beds"]);
});

const url = "https://a.example";
test.each([
  [{ saved: saved("a", { url }) }, false],
  [{ saved: saved("a", { url }), status: { name: "a", authStatus: "notLoggedIn" } }, true],
  [{ saved: saved("a", { url }), status: { name: "a", hasFailed: true } }, true],
  [
    { saved: saved("a", { url, headerKeys: ["X"] }), status: { name: "a", hasFailed: true } },
    false,
  ],
  [{ saved: saved("a", { url }), status: { name: "a", authStatus: "x", tools: { b: 1 } } }, false],
  [{ saved: saved("a", { url, enabled: false }) }, false],
  [{ saved: saved("a"), status: { name: "a", hasFailed: true } }, false],
])("whether a server wants a sign-in is known once it was asked: %#", (server, expected) => {
  expect(needsSignIn({ name: "a", ...server })).toBe(expected);
});
