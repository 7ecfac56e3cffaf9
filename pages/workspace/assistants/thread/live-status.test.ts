import { expect, test } from "vitest";
import { assistantLiveStatus } from "./live-status.ts";

const item = (fields: object) => ({
  id: "i",
  type: "mcpToolCall",
  status: "inProgress",
  ...fields,
});

test.each([
  ["waiting", [], "waitingDecision"],
  ["running", [], "typing"],
  ["running", [item({ type: "agentMessage" })], "typing"],
  ["running", [item({ tool: "browser_open" })], "searchingWeb"],
  ["running", [item({ tool: "list_events" }), item({ type: "userMessage" })], "checkingCalendar"],
  ["running", [item({ tool: "run", progressNote: "Reads a REPO" })], "reviewingProjects"],
  ["running", [item({ tool: "run" })], "workingOnRequest"],
  ["running", [item({ tool: "search", status: "completed" })], "typing"],
  ["idle", [], undefined],
])("a chat that is %s at %j tells %s", (status, items, label) => {
  const turns = [{ status: status === "idle" ? "completed" : "inProgress", items }] as const;
  const told = assistantLiveStatus({ status, turns })?.label;
  expect(told).toBe(label && `assistants.im.${label}`);
});
