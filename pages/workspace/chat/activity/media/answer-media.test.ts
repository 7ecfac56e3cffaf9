import { expect, test, vi } from "vitest";
import { mediaEntriesOfMarkdown } from "./answer-media.ts";
import type { DrawMedia, MediaReference, ResolveMedia } from "./answer-media.ts";

const resolve: ResolveMedia<MediaReference> = ({ href }) => {
  const [, kind, key] = /^(image|place|playback):(.*)$/.exec(href) ?? [];
  return kind && key ? { kind: kind as "image", keys: [key] } : undefined;
};
const draw: DrawMedia<MediaReference> = (references) =>
  references.map(({ keys }) => keys[0]).join("+");

const read = (text: string, seen = new Set<string>()) => {
  const { tokens, blocks } = mediaEntriesOfMarkdown(text, resolve, seen, draw);
  return tokens
    .filter(({ type }) => type !== "space")
    .map((token) => {
      const { hide, after } = blocks.get(token) ?? {};
      return `${hide ? "hidden " : ""}${typeof after === "string" ? after : ""}`.trim();
    });
};

test.each([
  [
    "pictures in a row stand together",
    "![a](image:a)\n\n![b](image:b)\n\nThen.",
    ["hidden", "hidden a+b", ""],
  ],
  ["another kind begins anew", "![a](image:a)\n\n[p](place:p)", ["hidden a", "p"]],
  ["each is shown once", "See [a](image:a).\n\n![a](image:a)", ["a", "hidden"]],
  ["words around a picture stay", "Look: ![a](image:a)", ["a"]],
  ["other links hide nothing", "![a](image:a) [b](https://b.org)", ["a"]],
])("%s", (_, text, expected) => {
  expect(read(text)).toEqual(expected);
});

test("a player stands below the list item or the cell that names it", () => {
  const text = "- one\n- [film](playback:f)\n\n| a | b |\n|---|---|\n| x | [song](playback:s) |";
  const { blocks } = mediaEntriesOfMarkdown(text, resolve, new Set(), draw);
  expect([...blocks.values()].map(({ after }) => after)).toEqual(["f", "s"]);
  expect([...blocks.keys()].map((key) => ("task" in key ? "item" : "cell"))).toEqual([
    "item",
    "cell",
  ]);
});

test("in a growing answer what stands is neither looked up nor drawn again", () => {
  const [resolveOnce, drawOnce] = [vi.fn<typeof resolve>(resolve), vi.fn<typeof draw>(draw)];
  const start = "![a](image:a)\n\nOne.\n\nTwo.\n\nThree.\n\nFour.\n\n";
  for (let length = 0; length < 40; length++) {
    const text = start + "and so on ".repeat(8).slice(0, length);
    mediaEntriesOfMarkdown(text, resolveOnce, new Set(), drawOnce, true);
  }
  expect(resolveOnce).toHaveBeenCalledOnce();
  expect(drawOnce).toHaveBeenCalledOnce();
});
