import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createClaudeGateway } from "@zundra/gateway/claude-gateway";
import { unwrapFailure } from "@zundra/gateway/gateways/gateway-failure";
import { functionName } from "@zundra/gateway/gemini/tool-names";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { realClaude } from "../real-claude.ts";
import { openClaude } from "./claude-session.ts";
import { startGeminiGateway } from "./gemini-gateway.ts";

beforeAll(async () => {
  await realClaude();
}, 180_000);

function projectFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "zundra-project-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

const pixel =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

test("Claude Code works with a Gemini model, and goes on after a restart", async () => {
  const { gemini, address, usage, searches } = await startGeminiGateway(createClaudeGateway);
  const folder = projectFolder();
  writeFileSync(join(folder, "dot.png"), pixel, "base64");
  // Together longer than the name that a function of Gemini's may have.
  const server = "a_tool_server_whose_name_says_what_it_is_for_in_many_words";
  const program = join(
    import.meta.dirname,
    "../../node_modules/@modelcontextprotocol/server-everything/dist/index.js",
  );
  const servers = { [server]: { type: "stdio", command: process.execPath, args: [program] } };
  const claude = openClaude(address, folder);

  gemini.script("Tidy up", [
    {
      thought: "First I look.",
      text: "I look around.",
      calls: [
        { name: "Read", args: { file_path: join(folder, "dot.png") } },
        { name: functionName(`mcp__${server}__echo`), args: { message: "äöü" } },
      ],
    },
    { calls: [{ name: "WebSearch", args: { query: "tidying" } }] },
    { calls: [{ name: "Write", args: { file_path: join(folder, "a.txt"), content: "“tidy”" } }] },
    { thought: "That was all.", text: "All is tidy." },
  ]);
  const sources = [{ url: "https://tidy.test/", title: "Tidying" }];
  gemini.script("Perform a web search", [{ text: "Begin with the desk.", sources }]);
  const first = await claude("Tidy up", "--mcp-config", JSON.stringify({ mcpServers: servers }));
  expect(first).toMatchObject({ result: "All is tidy.", isError: false });
  expect(first.asked).toEqual([`mcp__${server}__echo`, "WebSearch", "Write"]);
  expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe("“tidy”");
  expect(searches).toEqual([
    { owner: "owner", entry: expect.objectContaining({ text: "Begin with the desk.", sources }) },
  ]);

  gemini.script("What did you do", [{ text: "I tidied up." }]);
  expect(await claude("What did you do?")).toMatchObject({ result: "I tidied up." });
  const { contents = [] } = gemini.contentRequests().at(-1)!;
  const results = contents.flatMap(({ parts = [] }) =>
    parts.flatMap((part) => part.functionResponse ?? []),
  );
  expect(results).toMatchObject([
    { name: "Read", parts: [{ inlineData: { mimeType: "image/png", data: pixel } }] },
    { response: { output: "Echo: äöü" } },
    { response: { output: expect.stringContaining("https://tidy.test/") } },
    { name: "Write" },
  ]);
  expect(usage).toHaveLength(gemini.contentRequests().length);
});

test("Claude Code ends a turn at once when trying again is no use, and tries again when it is", async () => {
  const { gemini, address } = await startGeminiGateway(createClaudeGateway);
  const claude = openClaude(address, projectFolder());
  gemini.script("Pay", [{ failure: { status: 402, message: "No credit is left." } }]);
  const { isError, result = "" } = await claude("Pay");
  expect(isError).toBe(true);
  expect(unwrapFailure(result)).toBe("[zundra:credits] No credit is left.");
  expect(gemini.requests).toHaveLength(1);
  gemini.script("Speak", [{ thought: "What should I say?" }]);
  const silent = await claude("Speak");
  expect(unwrapFailure(silent.result!)).toBe("[zundra:response-failed] The model gave no answer.");

  gemini.script("Tell", [
    (attempt) =>
      attempt === 1 ? { text: "Once upon a time", ending: "breaks off" } : { text: "The end." },
  ]);
  expect(await claude("Tell")).toMatchObject({ isError: false, result: "The end." });
});
