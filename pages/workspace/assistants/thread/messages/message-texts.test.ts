import { expect, test } from "vitest";
import { assistantQuote, quotedText } from "./message-texts.ts";

const photo = { id: "a", name: "leaf.jpg", path: "/leaf.jpg", kind: "image", size: 1 } as const;

const turn = (user: string, agent: string) => ({
  id: "t",
  items: [
    { id: "1", type: "userMessage", displayText: " ", text: user, attachments: [photo] },
    { id: "2", type: "agentMessage", text: agent },
    { id: "3", type: "agentMessage", text: "" },
  ],
});

test.each([
  ["user", "Two\n\nleaves", "", { excerpt: "Two leaves", attachmentName: "leaf.jpg" }],
  ["user", "", "", { excerpt: "leaf.jpg", attachmentName: "leaf.jpg" }],
  ["assistant", "", "", { excerpt: "…" }],
  ["user", "Two leaves", " two\nwords ", { excerpt: "two words", selectedText: "two words" }],
] as const)("a quote of the %s's side of %j holds what was said", (role, said, chosen, quote) => {
  expect(assistantQuote(turn(said, ""), role, "Ada", chosen)).toMatchObject(quote);
});

test("a quote keeps the beginning of a long message, and more of what was chosen", () => {
  const quote = assistantQuote(turn("", "a".repeat(2000)), "assistant", "F", "b".repeat(2000));
  expect([quote.excerpt.length, quote.selectedText?.length]).toEqual([240, 1000]);
});

test("a quoted file is told by its name, unless words were chosen", () => {
  const quote = { turnId: "t", role: "user", excerpt: "Look", attachmentName: "a.pdf" } as const;
  expect(quotedText(quote)).toBe("📎 a.pdf · Look");
  expect(quotedText({ ...quote, selectedText: "at this" })).toBe("at this");
});
