import { expect, test } from "vitest";
import { type ContentRequest, refusalOf } from "../../../../tests/doubles/gemini-refusals.ts";
import { leaveOutPictures } from "../gemini/picture-limit.ts";
import { seal } from "../gemini/signatures.ts";
import { translate, type TranslationOrder } from "./translate.ts";

const settings = {
  automaticModel: "gemini-4-neon",
  hasAutomaticEffort: false,
  canSearch: true,
  isReplay: false,
};

/** What the Gemini API gets; fails when it would refuse that. */
function translated(agent: TranslationOrder["agent"], request: object | string): ContentRequest {
  const json = typeof request === "string" ? request : JSON.stringify(request);
  const translation = translate({ agent, settings }, Buffer.from(json));
  const body = JSON.parse(Buffer.from(translation.json).toString()) as ContentRequest;
  expect(refusalOf(translation.model, body)).toBeUndefined();
  return body;
}

const model = "gemini-4-neon";
const signature = Buffer.from(JSON.stringify([model, ""])).toString("base64");
const say = (role: string, ...content: object[]) => ({ role, content });
const call = (id: string, name = "Read") => ({ type: "tool_use", id, name, input: {} });
const result = (id: string, content: unknown = id) => ({
  type: "tool_result",
  tool_use_id: id,
  content,
});
const thought = (text: string) => ({ type: "thinking", thinking: "", signature: text });
const prompt = say("user", { type: "text", text: "Go on." });

const claude = (...messages: object[]) => translated("claude", { model, messages });
const partsOf = ({ contents = [] }: ContentRequest) => contents.map(({ parts = [] }) => parts);

test("Claude's calls keep their signature, and their results come in the order of the calls", () => {
  const kept = thought(seal({ model, signature }));
  const [, calls, results] = partsOf(
    claude(
      prompt,
      say("assistant", kept, call("a"), call("b")),
      say("user", result("b"), result("a")),
    ),
  );
  expect(calls).toEqual([
    { functionCall: { name: "Read", args: {} }, thoughtSignature: signature },
    { functionCall: { name: "Read", args: {} } },
  ]);
  expect(results!.map((part) => part.functionResponse?.response)).toEqual([
    { output: "a" },
    { output: "b" },
  ]);
});

test.each([
  ["without a signature", []],
  ["with one of another model", [thought(seal({ model: "gemini-4-argon", signature }))]],
  ["with a thought of another maker", [thought("EqQBCkYIBxgCKkA")]],
])("a call %s is taken all the same", (_, before) => {
  const messages = [prompt, say("assistant", ...before, call("a")), say("user", result("a"))];
  expect(partsOf(claude(...messages))[1]).toMatchObject([{ functionCall: { name: "Read" } }]);
});

const picture = (type: string) => ({
  type: "image",
  source: { type: "base64", media_type: type, data: "AAAA" },
});

test("a call that nobody answered, a strange picture and a system's word leave no gap", () => {
  const [, , answers] = partsOf(
    claude(
      prompt,
      say("assistant", call("a"), call("b")),
      say("user", result("a", [picture("image/png"), picture("image/gif")])),
      say("system", { type: "text", text: "It is late." }),
    ),
  );
  expect(answers).toMatchObject([
    {
      functionResponse: {
        response: { output: expect.stringContaining("image/gif") },
        parts: [{ inlineData: { mimeType: "image/png" } }],
      },
    },
    { functionResponse: { response: { error: expect.any(String) } } },
    { text: "It is late." },
  ]);
});

test("an older model gets a budget to think, and pictures beside the results", () => {
  const data = { type: "base64", media_type: "image/png", data: "AAAA" };
  const request = {
    model: "gemini-2.5-pro",
    messages: [
      prompt,
      say("assistant", call("a")),
      say("user", result("a", [{ type: "image", source: data }])),
    ],
  };
  const { contents, generationConfig } = translated("claude", request);
  expect(generationConfig?.thinkingConfig).toEqual({ includeThoughts: true, thinkingBudget: 8192 });
  expect(contents!.at(-1)!.parts).toMatchObject([{ functionResponse: {} }, { inlineData: {} }]);
});

test("texts pass through unchanged, escaped or not", () => {
  const text = "„Grüße“ 😀 \u0000 C:\\users \ud83d";
  const plain = JSON.stringify({ model, messages: [say("user", { type: "text", text })] });
  const escaped = plain.replace(/[\u0080-\uffff]/g, (character) => {
    return `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`;
  });
  for (const json of [plain, escaped])
    expect(partsOf(translated("claude", json))).toEqual([[{ text }]]);
});

test("Claude's wishes for the answer are passed on", () => {
  const schema = { type: "object" };
  const { generationConfig, toolConfig, tools } = translated("claude", {
    model,
    messages: [prompt],
    max_tokens: 100,
    thinking: { type: "adaptive" },
    output_config: { effort: "max", format: { type: "json_schema", schema } },
    tools: [{ name: "Read", input_schema: schema }],
    tool_choice: { type: "tool", name: "Read" },
  });
  expect(generationConfig).toEqual({
    maxOutputTokens: 100,
    responseMimeType: "application/json",
    responseJsonSchema: schema,
    thinkingConfig: { includeThoughts: true, thinkingLevel: "xhigh" },
  });
  expect(toolConfig).toMatchObject({ functionCallingConfig: { allowedFunctionNames: ["Read"] } });
  expect(tools).toMatchObject([{ functionDeclarations: [{ parametersJsonSchema: schema }] }]);
});

const message = (role: string, text: string) => ({
  type: "message",
  role,
  content: [{ type: "input_text", text }],
});
const tool = (name: string) => ({ type: "function", name, parameters: { type: "object" } });

test("Codex's tools are functions, and what came before the first word are instructions", () => {
  const { systemInstruction, contents, tools } = translated("codex", {
    model,
    input: [
      message("developer", "Be brief."),
      message("user", "Go on."),
      { type: "custom_tool_call", call_id: "a", name: "apply_patch", input: "*** Begin Patch" },
      { type: "custom_tool_call_output", call_id: "a", output: "Done" },
      message("developer", "Be quick."),
    ],
    tools: [
      tool("exec_command"),
      { type: "custom", name: "apply_patch", format: { definition: "start: patch" } },
      { type: "namespace", name: "mcp__notes", tools: [tool("find"), tool("a".repeat(70))] },
      { type: "web_search" },
      { type: "image_generation" },
    ],
  });
  expect(systemInstruction).toEqual({ parts: [{ text: "Be brief." }] });
  expect(contents!.at(-1)!.parts).toMatchObject([{ functionResponse: {} }, { text: "Be quick." }]);
  expect(contents![1]!.parts).toMatchObject([
    { functionCall: { args: { input: "*** Begin Patch" } } },
  ]);
  const [declared] = tools as { functionDeclarations: { name: string }[] }[];
  expect(declared!.functionDeclarations.map(({ name }) => name)).toEqual([
    "exec_command",
    "apply_patch",
    "mcp__notes__find",
    expect.stringMatching(/^t\w+_a+$/),
    "web_search",
  ]);
});

const show = (megabytes: number) => {
  const image_url = `data:image/png;base64,${"A".repeat(megabytes * 1_000_000)}`;
  return { type: "input_image", image_url };
};

test("a request that is too large loses its oldest pictures, but not the user's newest", () => {
  const look = (call_id: string) => [
    { type: "function_call", call_id, name: "read_images", arguments: "{}" },
    { type: "function_call_output", call_id, output: [show(6)] },
  ];
  const { contents } = translated("codex", {
    model,
    input: [
      message("user", "Look."),
      ...look("a"),
      message("assistant", "A cat."),
      { type: "message", role: "user", content: [show(9)] },
      ...look("b"),
      ...look("c"),
    ],
  });
  const [, ...shown] = contents!.filter(({ role }) => role === "user");
  const texts = shown.map(({ parts }) => JSON.stringify(parts));
  expect(texts.map((text) => Math.floor(text.length / 1_000_000))).toEqual([0, 9, 0, 6]);
  expect(texts.map((text) => text.includes("left out"))).toEqual([true, false, true, false]);
});

test("even the user's own pictures go when they could never be sent", () => {
  const [first, second] = ["AAAA", "BBBB"].map((data) => ({
    inlineData: { mimeType: "image/png", data },
  }));
  const [said] = leaveOutPictures([{ role: "user", parts: [first!, second!] }], 1);
  expect(said!.parts).toEqual([{ text: expect.stringContaining("left out") }, second]);
});
