import { CONVERSATION_TITLE_INSTRUCTION } from "@zundra/protocol/conversation-title";
import { expect, test } from "vitest";
import { localizeNativeTitleRequest } from "./title-requests.ts";

const prefix = "You are a conversation title generator.";
const format =
  "Respond with ONLY a short conversation title (3-5 words, title-cased, no prefix) describing the USER's intent.";

const bytes = (request: unknown) => new TextEncoder().encode(JSON.stringify(request));
const parse = (body: Uint8Array): unknown => JSON.parse(new TextDecoder().decode(body));

test.each([
  ["Fix the login page", "Match the language of the original user request."],
  ["修复登录页面", "The conversation title must be in Chinese."],
])("the engine's title request asks for the user's language: %s", (prompt, language) => {
  const part = { text: `${prefix} Be brief. ${format} Now.` };
  const body = bytes({
    contents: [],
    systemInstruction: { role: "system", parts: [part, { text: format }, part] },
    generationConfig: {
      temperature: 0,
      maxOutputTokens: 9,
      thinkingConfig: { thinkingBudget: 5, includeThoughts: true },
    },
  });
  const text = expect.stringMatching(
    new RegExp(`^${prefix} Be brief. ${CONVERSATION_TITLE_INSTRUCTION} Now.\n${language}`),
  );
  expect(parse(localizeNativeTitleRequest(body, prompt))).toEqual({
    contents: [],
    systemInstruction: { role: "system", parts: [{ text }, { text: format }, { text }] },
    generationConfig: {
      temperature: 0,
      maxOutputTokens: 128,
      thinkingConfig: { thinkingLevel: "minimal", includeThoughts: false },
    },
  });
});

test.each([
  {},
  { systemInstruction: { parts: prefix } },
  { systemInstruction: { parts: [{ text: prefix }, { text: ` ${prefix}${format}` }, null] } },
])("any other request stays the same bytes: %j", (request) => {
  const body = bytes(request);
  expect(localizeNativeTitleRequest(body, "Hi")).toBe(body);
});
