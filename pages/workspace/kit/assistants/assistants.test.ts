import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { expect, test } from "vitest";
import {
  assistantDisplayName,
  assistantSummary,
  inboxAddress,
  isMailBriefingTrigger,
  normaliseAssistant,
} from "../../facts/assistant-words.ts";
import { defaultPortraitFor, portraitOf, portraitPresets } from "./portraits.ts";

const wearing = (avatar: string, more: Partial<PersonalBot> = {}) => ({
  id: "bot_1",
  avatar,
  roleKind: "specialist" as const,
  ...more,
});

test("everybody has a face, and keeps it", () => {
  expect(portraitOf(wearing("ink-owl"))).toBe("ink-owl");
  expect(portraitOf(wearing("zoo-otter"))).toBe("ink-birch");
  expect(portraitOf(wearing("gone", { roleKind: "chief-of-staff" }))).toBe("ink-quill");
  expect(portraitOf(wearing("gone", { id: "" }))).toBe("ink-harbor");
  expect(portraitOf(wearing("gone", { id: "b" }))).toBe(portraitPresets[3]);

  expect(defaultPortraitFor([])).toBe("ink-quill");
  const chief = wearing("custom", { roleKind: "chief-of-staff" });
  expect(defaultPortraitFor([chief, wearing("ink-harbor")])).toBe("ink-meadow");
  expect(defaultPortraitFor(portraitPresets.map((preset) => wearing(preset)))).toBe("ink-harbor");
});

test.each([
  ["research", "Research"],
  [" iPhone helper ", "iPhone helper"],
  ["", "Daily assistant"],
])("the name %j is shown as %j", (name, shown) => {
  expect(assistantDisplayName(name, "specialist")).toBe(shown);
});

test("the chief of staff of earlier versions reads as today's", () => {
  const soulMarkdown =
    "Organize the owner’s requests, prepare private briefings and delegate read-only tasks to explicitly selected assistants";
  const chief = { name: "Chief of Staff", roleKind: "chief-of-staff", soulMarkdown } as PersonalBot;
  expect(normaliseAssistant(chief)).toMatchObject({
    name: "Daily assistant",
    soulMarkdown: "Plan priorities, draft responses, and stay on top of daily work.",
  });
  const own = { ...chief, name: "Quill", soulMarkdown: "Helps." };
  expect(normaliseAssistant(own)).toBe(own);
});

test("the first line that says something tells what an assistant does", () => {
  expect(assistantSummary("\n---\n## Plans the week\nand more")).toBe("Plans the week");
  expect(assistantSummary("x".repeat(120))).toBe(`${"x".repeat(107)}…`);
  expect(assistantSummary(" \n# ")).toBe("");
});

test("only addresses of the assistants' own domain are theirs", () => {
  expect(inboxAddress("Ada+fern@ZUNDRA.example")).toBe("Ada@zundra.example");
  expect(inboxAddress("ada@example.org")).toBe("");
});

test("what an assistant does with mail by itself is nobody's task", () => {
  const duty = { id: "1", kind: "trigger", enabled: true };
  const title = " Prepare useful private briefings from verified mail";
  expect(isMailBriefingTrigger({ ...duty, title })).toBe(true);
  expect(isMailBriefingTrigger({ ...duty, title: `${title}boxes` })).toBe(false);
  expect(isMailBriefingTrigger({ ...duty, title, kind: "schedule" })).toBe(false);
});
