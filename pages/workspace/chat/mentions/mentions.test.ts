import type { ChatAttachment, ContextReference } from "@zundra/protocol/records/attachment";
import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { beforeEach, expect, test, vi } from "vitest";
import type { DeviceRow } from "../../facts/devices/device-rows.ts";
import {
  referenceLabel,
  referencePathTooltip,
  referenceSourceId,
} from "../../facts/paths/references.ts";
import type { ChatRow } from "../../store/snapshot.ts";
import { mentionedPlaces } from "./mention-lists.ts";
import { type MentionInput, mentionModel } from "./mention-model.ts";
import {
  findMentionTokens,
  removeMentionToken,
  splitMentionAttachments,
} from "./mention-tokens.ts";

beforeEach(() => vi.stubGlobal("document", { documentElement: { lang: "en" } }));

const attachment = (
  token: string,
  more: Partial<ChatAttachment> = {},
  reference: Partial<ContextReference> = {},
): ChatAttachment => ({
  id: `${token} ${more.name ?? ""}`,
  name: "notes.txt",
  path: "/p/notes.txt",
  kind: "file",
  size: 1,
  reference: { kind: "file", token, ...reference },
  ...more,
});

test.each([
  ["see @ab.", ["@ab"]],
  ["see x@a", []],
  ['see @"a b"c', ['@"a b"']],
  ["@a and @ab", ["@a", "@ab"]],
])("in %j these are mentions: %j", (text, tokens) => {
  const attachments = ["@a", "@ab", '@"a b"'].map((token) => attachment(token));
  expect(findMentionTokens(text, attachments).map(({ token }) => token)).toEqual(tokens);
});

test("of two attachments with one mention the second shows nowhere", () => {
  const [first, second] = ["one", "two"].map((name) => attachment("@a", { name }));
  const other = attachment("@b");
  const split = splitMentionAttachments("@a", [first, second, other] as ChatAttachment[]);
  expect([...split.inlineByToken.values()]).toEqual([first]);
  expect(split.standalone).toEqual([other]);
});

test.each([
  ["x @a y", "x y"],
  ["x @a", "x"],
  ["@a @a", ""],
  ["@ab", "@ab"],
])("%j without its mention is %j", (text, rest) => {
  expect(removeMentionToken(text, "@a")).toBe(rest);
});

test("an attachment says what it stands for", () => {
  const lines = { startLine: 2, endLine: 5 };
  expect(referenceLabel(attachment("@a", {}, lines))).toBe("notes.txt · L2–5");
  expect(referenceLabel(attachment("@a", { name: "Trip.TXT" }, { kind: "conversation" }))).toBe(
    "Trip",
  );
  const address = { path: "zundra-context-reference:project/p1" };
  const { reference: _none, ...bare } = attachment("", address);
  expect(referenceSourceId(bare)).toBe("p1");
  expect(referencePathTooltip(bare.path)).toBeUndefined();
  expect(referencePathTooltip("/p/a ", "a")).toBe("/p/a");
});

const now = Date.parse("2026-06-01T00:00Z");
const daysAgo = (days: number) => new Date(now - days * 86_400_000).toISOString();

function modelOf(chats: Partial<ChatRow>[], input: Partial<MentionInput> = {}, projectCount = 0) {
  const projects = Array.from({ length: projectCount }, (_none, index) => ({
    id: `p${index}`,
    name: `Project ${index}`,
    cwd: `/p/${index}`,
    createdAt: daysAgo(90 + index),
  })) as ProjectRecord[];
  const rows = chats.map((chat, index) => ({ id: `c${index}`, title: `Chat ${index}`, ...chat }));
  const whole: MentionInput = {
    mentionQuery: "",
    selectedTab: "recent",
    currentChatId: null,
    chats: rows as ChatRow[],
    projects,
    mentionFiles: [],
    chatCanvasFiles: [],
    now,
    ...input,
  };
  return mentionModel(whole, mentionedPlaces(whole.chats, projects, null), (key) => key);
}

const labels = (model: ReturnType<typeof modelOf>) => model.items.map(({ label }) => label);

test("the recent ones are those of two weeks, unless these are too few", () => {
  const old = Array.from({ length: 10 }, (_none, index) => ({ updatedAt: daysAgo(20 + index) }));
  const fresh = Array.from({ length: 3 }, (_none, index) => ({ updatedAt: daysAgo(index) }));
  expect(modelOf([...fresh, ...old]).items).toHaveLength(3);
  expect(modelOf([...fresh.slice(1), ...old]).items).toHaveLength(8);
});

test("the first projects with chats are open, until the user says otherwise", () => {
  const chats = Array.from({ length: 6 }, (_none, index) => ({
    scope: "folder" as const,
    cwd: `/p/${index}`,
    projectId: `p${index}`,
    updatedAt: daysAgo(index),
  }));
  const projectExpandOverrides = new Map([["p0", false]]);
  const tab = { selectedTab: "projects" } as const;
  expect([...modelOf(chats, tab, 6).expandedProjectIds]).toEqual(["p0", "p1", "p2", "p3", "p4"]);
  const model = modelOf(chats, { ...tab, projectExpandOverrides }, 6);
  expect([...model.expandedProjectIds]).toEqual(["p1", "p2", "p3", "p4", "p5"]);
  expect(labels(model).slice(0, 3)).toEqual(["Project 0", "Project 1", "Chat 1"]);
});

test("a word before a colon says what is looked for", () => {
  const found = [
    { id: "1", kind: "file", label: "src/pdf.ts", path: "/p/src/pdf.ts" },
    { id: "2", kind: "skill", label: "pdf" },
  ] as const;
  const ask = (mentionQuery: string, more: Partial<MentionInput> = {}) =>
    modelOf([{ title: "PDF", updatedAt: daysAgo(1) }], {
      mentionQuery,
      mentionFiles: found,
      ...more,
    });
  expect(labels(ask("pdf"))).toEqual(["PDF", "src/pdf.ts"]);
  expect(labels(ask("files:pdf"))).toEqual(["src/pdf.ts"]);
  expect(labels(ask("skills:"))).toEqual(["pdf"]);
  expect(labels(ask("Chat:p"))).toEqual(["PDF"]);
  expect(ask("files:", { mentionFiles: [] }).activeTab).toBe("recent");
});

test("computers of the account stand below the projects, and are found by their names", () => {
  const devices: DeviceRow[] = [
    { deviceId: "d1", deviceName: "Studio", platform: "macos", online: true },
    { deviceId: "d2", deviceName: "Phone", platform: "ios", clientKind: "mobile" },
    { deviceId: "d3", platform: "linux" },
  ];
  const { sections } = modelOf([], { selectedTab: "projects", devices }, 1);
  expect(sections.map(({ key }) => key)).toEqual(["projects", "devices"]);
  expect(sections[1]?.items.map(({ label }) => label)).toEqual(["Linux", "Studio"]);
  expect(labels(modelOf([], { mentionQuery: "device:stu", devices }))).toEqual(["Studio"]);
  expect(labels(modelOf([], { mentionQuery: "stu", devices }))).toEqual(["Studio"]);
});

test("other assistants are found by their names, and marked in the text", () => {
  const fern = {
    id: "bot_1",
    name: "Fern",
    slug: "garden",
    soulMarkdown: "# Waters",
    updatedAt: now,
  };
  const mates = [fern] as unknown as PersonalBot[];
  const found = modelOf([{ title: "Ferns" }], { mentionQuery: "mates:gar", mates });
  expect(found.items).toMatchObject([{ kind: "assistant", label: "Fern", detail: "Waters" }]);
  expect(modelOf([], { mentionQuery: "mates:fern" }).activeTab).toBe("recent");
  const marked = findMentionTokens("@Fern, ask @garden.", [], mates);
  expect(marked).toMatchObject([{ kind: "assistant" }, { token: "@garden" }]);
});
