import { expect, test } from "vitest";
import { deedOf, questionForUser, refusalOf, replyTo } from "./questions.ts";

const command = (params: object) => ({
  method: "item/commandExecution/requestApproval",
  params: { ...params },
});
const permissions = {
  method: "item/permissions/requestApproval",
  params: { permissions: { a: 1 } },
};
const questions = {
  method: "item/tool/requestUserInput",
  params: { questions: [{ id: "colour" }, { id: "size" }] },
};
const form = { method: "mcpServer/elicitation/request", params: { mode: "form" } };
const toolCall = {
  method: "mcpServer/elicitation/request",
  params: {
    serverName: "mail",
    _meta: {
      codex_approval_kind: "mcp_tool_call",
      tool_title: "Send mail",
      tool_params: { to: "a" },
    },
  },
};

test.each([
  [command({ command: "/bin/bash -lc 'rg --files | head'" }), "runReading"],
  [command({ command: "/bin/bash -lc ls" }), "runReading"],
  [command({ command: "/bin/bash -lc 'ls; rm x'" }), "run"],
  [command({ command: "/bin/bash -lc 'git status'" }), "run"],
  [command({ command: `/bin/bash -lc "cat 'a b'"` }), "run"],
  [command({ command: "/tmp/bash -lc 'ls -l'" }), "run"],
  [command({ command: "/bin/sh -c ls", additionalPermissions: { network: true } }), "run"],
  [{ method: "item/fileChange/requestApproval", params: { itemId: "a" } }, "change"],
  [{ method: "item/fileChange/requestApproval", params: { grantRoot: "/" } }, "run"],
  [permissions, "run"],
  [toolCall, "useServer"],
  [questions, undefined],
  [form, undefined],
])("%j wants leave for %s", (question, kind) => {
  expect(deedOf(question)?.kind).toBe(kind);
});

test.each([
  [command({}), { decision: "acceptForSession" }, { decision: "acceptForSession" }],
  [command({}), {}, { decision: "decline" }],
  [permissions, { decision: "accept" }, { permissions: { a: 1 }, scope: "turn" }],
  [permissions, { decision: "acceptForSession" }, { permissions: {}, scope: "turn" }],
  [
    questions,
    { decision: "accept", answers: { colour: "red" } },
    { answers: { colour: { answers: ["red"] }, size: { answers: [] } } },
  ],
  [form, { decision: "accept", content: { a: 1 } }, { action: "accept", content: { a: 1 } }],
  [form, { decision: "cancel" }, { action: "decline" }],
  [
    toolCall,
    { decision: "acceptForSession" },
    { action: "accept", content: {}, _meta: { persist: "session" } },
  ],
] as const)("the user's answer reaches as far as it says: %j, %j", (question, answer, result) => {
  expect(replyTo(question, answer)).toEqual({ result });
});

test("a call of the user's tools is asked about as such, by the name of the tool", () => {
  const call = {
    id: "1",
    type: "mcpToolCall",
    server: "mail",
    tool: "send",
    arguments: { to: "a" },
  };
  const { method, params } = questionForUser(toolCall, [call]);
  expect(method).toBe("item/tool/requestApproval");
  expect(params).toMatchObject({ toolName: "send", serverName: "mail", input: { to: "a" } });
  expect(questionForUser(toolCall, []).params).toMatchObject({ toolName: "Send mail" });
});

test("what nobody can answer is refused", () => {
  expect(refusalOf({ method: "attestation/generate", params: {} })).toMatch(/does not provide/);
  expect(refusalOf({ ...form, params: { mode: "openai/userVerification" } })).toMatch(/device/);
  expect(refusalOf(form)).toBeUndefined();
});
