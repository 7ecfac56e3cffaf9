import { t } from "@zundra/localization/strings";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import type { ShownItem } from "../turn/turn-items.ts";
import { mediaReaderOf } from "./turn-media.ts";

const call = (id: string, tool: string, mediaResult: object): ShownItem => ({
  id,
  type: "mcpToolCall",
  tool,
  status: "completed",
  mediaResult,
});
const film = { url: "https://youtu.be/dQw4w9WgXcQ" };
const [rose, tulip] = [{ path: "/p/rose.png" }, { path: "/p/tulip.png" }];

test("each search of a turn shows what no other one does, and tells of the rest", () => {
  const items = [
    call("1", "search_images", { images: [rose] }),
    call("2", "search_images", { images: [rose], otherImages: [tulip] }),
    call("3", "search_video", { videos: [film] }),
    call("4", "search_video", { videos: [film] }),
    call("5", "search_images", {
      batchResults: [{ id: "a", status: "completed", images: [tulip, rose] }],
    }),
  ];
  const steps = items.map((item) => ({ item, isNote: false, hasLaterStep: true }));
  const { searches, resolve } = mediaReaderOf({} as TurnRecord).read(steps, t);
  const shown = [...searches].map(([id, media]) => [
    id,
    [...(media.images ?? []), ...(media.otherImages ?? []), ...(media.videos ?? [])].length,
    media.repeatedCount,
  ]);
  expect(shown).toEqual([
    ["1", 1, 0],
    ["2", 0, 2],
    ["3", 1, 0],
    ["4", 0, 1],
    ["5:a", 1, 1],
  ]);
  // An answer may name a picture that only a later search shows.
  expect(resolve({ type: "image", href: "/p/rose.png", text: "" } as never)).toBeDefined();
});
