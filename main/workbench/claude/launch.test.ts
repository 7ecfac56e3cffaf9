import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { RuntimeToolServer, RuntimeTurnInput } from "../contracts/runtime-contract.ts";
import { claudeEnvironment } from "./environment.ts";
import type { ClaudeTool } from "./installation.ts";
import { geminiVariables, turnArguments, writeTurnFiles } from "./turn-arguments.ts";
import { userMessage } from "./user-message.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-claude-launch-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
});
const folders = () => ({ root: folder, config: folder, user: join(folder, "user") });

const turn = (changes: Partial<RuntimeTurnInput>) =>
  ({
    prompt: "Hello",
    routingPrompt: "Hello",
    model: "gemini-4-neon",
    effort: "minimal",
    permission: "full",
    executionMode: "default",
    readOnly: false,
    attachments: [],
    extraDirs: [],
    skills: [],
    mcpServers: {},
    ...changes,
  }) as unknown as RuntimeTurnInput;

const argumentsOf = (changes: Partial<RuntimeTurnInput>) => {
  const files = { toolServers: "servers.json", skillPlugin: undefined };
  return turnArguments(turn(changes), { id: "s", isNew: false }, folders(), files);
};

test("a turn that may only look has no rights, whatever the chat allows", () => {
  const full = "--dangerously-skip-permissions";
  expect(argumentsOf({})).toEqual(expect.arrayContaining([full, "--effort=low", "--resume=s"]));
  for (const changes of [{ readOnly: true }, { executionMode: "plan" as const }]) {
    expect(argumentsOf(changes)).toContain("--permission-mode=manual");
    expect(argumentsOf(changes)).not.toContain(full);
  }
});

test("nobody pays for a tool but who is meant", async () => {
  const foreign = ["ANTHROPIC_API_KEY", "CLAUDE_CODE_USE_BEDROCK", "CLAUDECODE", "GEMINI_API_KEY"];
  for (const name of foreign) vi.stubEnv(name, "theirs");
  onTestFinished(() => void vi.unstubAllEnvs());
  const tool = { launcher: "/tools/claude" } as ClaudeTool;
  const own = await claudeEnvironment({ tool, folders: folders() });
  for (const name of foreign) expect(own[name]).toBeUndefined();
  expect(own.NO_PROXY).toMatch(/127\.0\.0\.1,localhost,::1$/);
  const service = { address: "http://gateway", token: "token" };
  const onGemini = await claudeEnvironment({ tool, folders: folders(), service });
  expect(onGemini).toMatchObject({
    ANTHROPIC_API_KEY: "token",
    ANTHROPIC_BASE_URL: "http://gateway",
  });
  expect(geminiVariables(turn({ searchOwner: "o", effort: "auto" }))).toMatchObject({
    ANTHROPIC_CUSTOM_HEADERS: "X-Zundra-Search-Owner: o\nX-Zundra-Effort: auto",
  });
});

test.each<[string, Partial<RuntimeToolServer>, string]>([
  ["constructor", { command: "x" }, "Invalid registered MCP server name."],
  ["both", { command: "x", url: "https://x" }, "needs one command or HTTPS URL"],
  ["plain", { url: "http://x" }, "Remote MCP servers require HTTPS."],
])("the tool server %j stops the start, and leaves nothing", (name, server, message) => {
  const mcpServers = { off: { name: "a b", enabled: false }, [name]: { name, ...server } };
  expect(() => writeTurnFiles(turn({ mcpServers }), folders())).toThrow(message);
  expect(readdirSync(folder)).toEqual([]);
});

const text = (words: string) => ({ type: "text", text: words });

test("the agent reads what belongs to the message, and no command of the tool", async () => {
  const picture = join(folder, "a.PNG");
  writeFileSync(picture, Buffer.from("89504e470d0a1a0a", "hex"));
  writeFileSync(join(folder, "b.png"), "no picture");
  const reference = { kind: "file", token: "@c", startLine: 3, endLine: 9 };
  const attachments = [
    { kind: "image", path: picture },
    { kind: "image", path: join(folder, "b.png") },
    { kind: "file", path: "/c", reference },
  ] as ChatAttachment[];
  expect(await userMessage(turn({ prompt: "/clear", attachments }), "Before")).toEqual([
    text("Before"),
    text(" /clear"),
    { type: "image", source: expect.objectContaining({ media_type: "image/png" }) },
    text(`Attached file: ${join(folder, "b.png")}`),
    text("User-selected file reference: /c (lines 3–9)"),
  ]);
  expect(await userMessage(turn({ prompt: "/compact" }))).toEqual([text("/compact")]);
  const planned = await userMessage(turn({ executionMode: "plan", hasWorkspaceContext: true }));
  expect(planned).toEqual([text(expect.stringMatching(/^PLAN MODE \([^]*Hello$/) as string)]);
});
