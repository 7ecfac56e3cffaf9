import { expect, test } from "vitest";
import { hasRichMediaResult, mediaResultOf } from "./media-result.ts";
import type { MediaItem } from "./media-result.ts";

const said = (value: unknown) => ({ content: [{ type: "text", text: JSON.stringify(value) }] });

test.each<[string, MediaItem, unknown]>([
  [
    "its data",
    { result: { structuredContent: { images: [{ path: "a" }, "b"] } } },
    [{ path: "a" }],
  ],
  [
    "the last record that it spells out",
    { result: said({ images: [{ path: "a" }] }) },
    [{ path: "a" }],
  ],
  [
    "what our service told, which is final where images were counted",
    {
      mediaResult: { images: [{ path: "a" }] },
      result: said({ images: [{ path: "b" }], imageCounts: {} }),
    },
    [{ path: "b" }],
  ],
  ["nothing of mere words", { result: said({ note: "hello" }) }, undefined],
])("what a call found is %s", (_, item, images) => {
  expect(mediaResultOf(item)?.images).toEqual(images);
});

test.each<[string, MediaItem, boolean]>([
  ["pictures", { name: "search_images", mediaResult: { images: [{ path: "a" }] } }, true],
  ["a chart", { name: "render_chart", mediaResult: { kind: "chartjs" } }, true],
  ["a document", { name: "x", mediaResult: { action: "create_doc", documentId: "1" } }, true],
  [
    "a failed chart",
    { name: "render_chart", status: "failed", mediaResult: { kind: "chartjs" } },
    false,
  ],
  [
    "pictures that a model looked at",
    { name: "read_images", mediaResult: { images: [{}] } },
    false,
  ],
  [
    "pages that were read",
    { name: "read_url", mediaResult: { items: [{ retrievalStatus: "read" }] } },
    false,
  ],
  [
    "pages that a search names",
    { name: "web_search", mediaResult: { items: [{ url: "a" }] } },
    false,
  ],
])("a turn shows %s in a place of its own: %s", (_, item, isShown) => {
  expect(hasRichMediaResult(item)).toBe(isShown);
});
