import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { unwrapFailure } from "@zundra/gateway/gateways/gateway-failure";
import { createOpenAIProviderGateway } from "@zundra/gateway/openai-gateway";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { realCodex } from "../real-codex.ts";
import { openCodex } from "./codex-session.ts";
import { startGeminiGateway } from "./gemini-gateway.ts";

beforeAll(async () => {
  await realCodex();
}, 180_000);

test("Codex works with a Gemini model, searches the web inside its answers and goes on after a restart", async () => {
  const { gemini, address, searches } = await startGeminiGateway(createOpenAIProviderGateway);
  const folder = mkdtempSync(join(tmpdir(), "zundra-project-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const codex = await openCodex(address, folder);

  const patch = "*** Begin Patch\n*** Add File: a.txt\n+“tidy”\n*** End Patch";
  gemini.script("Tidy up", [
    { thought: "First I look.", calls: [{ name: "exec_command", args: { cmd: "echo äöü" } }] },
    { thought: "How is it done?", calls: [{ name: "web_search", args: { queries: ["tidying"] } }] },
    {
      calls: [
        { name: "web_search", args: { queries: ["desks"] } },
        { name: "apply_patch", args: { input: patch } },
      ],
    },
    { text: "All is tidy." },
  ]);
  const sources = [{ url: "https://tidy.test/", title: "Tidying" }];
  gemini.script("Search the web", [{ text: "Begin with the desk.", sources }]);
  gemini.script("What did you do", [{ text: "I tidied up." }]);
  const [first, second] = await codex("Tidy up", "What did you do?");

  expect(first).toMatchObject({ status: "completed" });
  expect(first!.items.filter(({ type }) => type !== "reasoning")).toMatchObject([
    { type: "userMessage" },
    { type: "commandExecution", aggregatedOutput: "äöü\n" },
    { type: "webSearch", id: searches[0]!.entry.id },
    { type: "webSearch", id: searches[2]!.entry.id },
    { type: "fileChange", status: "completed" },
    { type: "agentMessage", text: "All is tidy." },
  ]);
  expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe("“tidy”\n");
  expect(searches[1]!.entry).toMatchObject({ text: "Begin with the desk.", sources });
  expect(second!.items.at(-1)).toMatchObject({ text: "I tidied up." });

  const [third] = await codex("What did you do?");
  expect(third!.items.at(-1)).toMatchObject({ text: "I tidied up." });
  const { contents = [] } = gemini.contentRequests().at(-1)!;
  const steps = contents.map(({ parts = [] }) =>
    parts.flatMap((part) => part.functionResponse?.name ?? []).join(" "),
  );
  expect(steps.filter(Boolean)).toEqual(["exec_command", "web_search", "web_search apply_patch"]);
});

test("Codex ends a turn at once with our words when trying again is no use", async () => {
  const { gemini, address } = await startGeminiGateway(createOpenAIProviderGateway);
  const codex = await openCodex(address, tmpdir());
  gemini.script("Pay", [{ failure: { status: 402, message: "No credit is left." } }]);
  gemini.script("Tell", [
    (attempt) =>
      attempt === 1 ? { text: "Once upon a time", ending: "breaks off" } : { text: "The end." },
  ]);
  gemini.script("Speak", [{ thought: "What should I say?" }]);
  gemini.script("Go on", [
    {
      failure: {
        status: 400,
        message: "The input token count (9) exceeds the maximum number of tokens allowed (8).",
      },
    },
  ]);
  const [pay, tell, silent, long] = await codex("Pay", "Tell", "Speak", "Go on");
  expect(pay).toMatchObject({
    status: "failed",
    error: { message: "[zundra:credits] No credit is left." },
  });
  expect(tell!.items.at(-1)).toMatchObject({ text: "The end." });
  expect(silent!.error).toEqual(
    expect.objectContaining({ message: "[zundra:response-failed] The model gave no answer." }),
  );
  expect(unwrapFailure(long!.error!.message)).toContain("too long for the model");
});
