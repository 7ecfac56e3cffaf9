import { expect, test } from "vitest";
import { resolveZundraMcpServers } from "./engine-servers.ts";

test("the engine gets the servers that are switched on", () => {
  const url = "https://a.b/mcp";
  const servers = {
    off: { name: "off", url, enabled: false },
    web: { name: "web", url, headers: {} },
    here: { name: "here", command: "npx", env: { A: "1" } },
  };
  expect(resolveZundraMcpServers(servers)).toEqual({
    web: { url },
    here: {
      command: "npx",
      args: [],
      env: expect.objectContaining({ A: "1", GEMINI_API_KEY: "" }),
    },
  });
});

test.each([
  ["constructor", { command: "a" }, "server name"],
  ["a b", { command: "a" }, "server name"],
  ["a", { name: "b", command: "a" }, "server name"],
  ["a", { command: "a", url: "https://a.b" }, "transport"],
  ["a", {}, "transport"],
  ["a", { url: "http://a.b" }, "require HTTPS"],
])("a server %s of %j is refused", (name, server, message) => {
  expect(() => resolveZundraMcpServers({ [name]: { name, ...server } })).toThrow(message);
});
