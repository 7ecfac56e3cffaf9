import { expect, test } from "vitest";
import type { MentionItem } from "../../mentions/mention-items.ts";
import { browsed, mentionChoice, typedMention } from "./mention-choice.ts";

const file = (label: string): MentionItem => ({
  kind: "file",
  id: label,
  label,
  path: `/p/${label}`,
});

test.each<[MentionItem, query: string, text: string, reference?: object]>([
  [file("a.ts"), "a", "@a.ts ", { kind: "file", token: "@a.ts" }],
  [file("a.ts"), "a.ts#L10-L20", "@a.ts#L10-L20 ", { startLine: 10, endLine: 20 }],
  [file("a.ts"), "a.ts#L7", "@a.ts#L7 ", { startLine: 7, endLine: 7 }],
  [file("my notes.md"), "my", '@"my notes.md" ', { token: '@"my notes.md"' }],
  [{ kind: "folder", id: "s", label: "src/" }, "s", "@src ", { kind: "folder", token: "@src" }],
  [{ kind: "skill", id: "s", label: "deck" }, "d", "@skill:deck ", { kind: "skill" }],
  [{ kind: "agent", id: "0123456789", label: "Scout" }, "s", "@agent:Scout#01234567 "],
  [{ kind: "assistant", id: "b", label: "My Fern" }, "f", '@"My Fern" '],
  [{ kind: "conversation", id: "c1", label: "Old chat" }, "o", "", { sourceId: "c1" }],
  [{ kind: "device", id: "d1", label: "Studio" }, "s", "", { kind: "device", sourceId: "d1" }],
])("choosing %o for “%s” writes “%s”", (item, query, text, reference) => {
  const choice = mentionChoice(item, query);
  expect(choice.text).toBe(text);
  expect({ ...choice.attach?.reference }).toMatchObject(reference ?? {});
});

test("a folder is looked into with its path ready for more", () => {
  expect(browsed({ kind: "folder", id: "s", label: "src/" })).toBe("@src/");
  expect(browsed({ kind: "folder", id: "s", label: "my src" })).toBe('@"my src/');
});

test("a mention is found where it stands, also in a long text", () => {
  const before = "me@home.org said ".repeat(10_000);
  expect(typedMention(`${before}@rea`, before.length + 4)).toEqual({
    query: "rea",
    start: before.length,
    end: before.length + 4,
  });
  expect(typedMention("ada@example.org", 15)).toBeUndefined();
});
