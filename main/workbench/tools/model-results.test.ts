import type { ToolCallResult } from "@zundra/protocol/tool-results";
import { expect, test } from "vitest";
import { contentForAgent, prepareToolResponse } from "./model-results.ts";

const answer = (structuredContent?: Record<string, unknown>, isError = false): ToolCallResult => ({
  content: [{ type: "text", text: "Words" }],
  ...(structuredContent && { structuredContent }),
  isError,
});

const prepared = (tool: string, fields: Record<string, unknown>, isError = false) => {
  const { content } = prepareToolResponse(tool, answer(fields, isError));
  const texts = content.map((part) => (part as { text: string }).text);
  return { texts, json: JSON.parse(texts.at(-1)!) as Record<string, never> };
};

test("pages of a search are numbered, each once, without those that only Google can name", () => {
  const google = "https://vertexaisearch.cloud.google.com/grounding-api-redirect/abc";
  const [a, b] = [{ url: "https://a.example/" }, { url: "https://b.example/", title: "B" }];
  const { json } = prepared("web_search", {
    text: "Rain. [cite: 1]",
    sources: [a, { url: google }, b, a],
    queryResults: [{ query: "q", status: "completed", sources: [b, { url: google }, b] }],
  });
  expect(json).toMatchObject({
    text: "Rain.",
    sources: [a, b],
    queryResults: [{ query: "q", sourceNumbers: [2] }],
  });
});

const video = (url: string) => ({ url, title: url });

test("each picture and video of a batch comes once", () => {
  const [a, b] = [{ path: "/a.png" }, { path: "/b.png" }];
  const images = prepared("search_images", {
    batchResults: [
      { id: "1", images: [a], otherImages: [b] },
      { id: "2", images: [b], otherImages: [a] },
    ],
  });
  expect(images.json).toMatchObject({
    images: [
      { batchId: "1", path: "/a.png" },
      { batchId: "2", path: "/b.png" },
    ],
    otherImages: [],
  });
  const videos = prepared("search_video", {
    videos: [
      video("https://youtu.be/aaaaaaaaaaa"),
      video("https://www.youtube.com/watch?v=aaaaaaaaaaa"),
    ],
  });
  expect(videos.json).toMatchObject({ videoCount: 1 });
});

test("what the agent can do about a failed search isn't lost", () => {
  const failed = prepared("search_images", { images: [], error: { code: "x" } }, true);
  expect(failed.texts[0]).toBe("Words");
});

test("other records stand beside the words, once, and without what lies in a file", () => {
  const read = prepareToolResponse("read_url", answer({ text: "Words", items: [1] }));
  expect(read.content).toEqual([
    { type: "text", text: "Words" },
    { type: "text", text: '{"items":[1]}' },
  ]);
  expect(prepareToolResponse("read_url", read)).toBe(read);
  expect(prepared("render_chart", { htmlPath: "/a", html: "<p>" }).json).toEqual({
    htmlPath: "/a",
  });
  for (const plain of [answer(), answer({ tasks: [] })]) {
    expect(prepareToolResponse("schedule_task", plain)).toBe(plain);
  }
});

const words = (text: string) => ({ type: "text" as const, text });

test("what an agent wouldn't take whole is cut at its end, and says so", () => {
  const picture = { type: "image" as const, data: "", mimeType: "image/png" };
  const long = "ä 🦆\n".repeat(10_000);
  const told = contentForAgent([words("Found:"), words(long), picture, words("More")], {
    note: "A note",
    mail: "A letter",
  });
  expect(told).toHaveLength(5);
  const [first, cut, ...others] = told;
  expect([first, ...others]).toEqual([
    words("Found:"),
    picture,
    words("A note"),
    words("A letter"),
  ]);
  const { text } = cut as { text: string };
  expect(text).toMatch(/🦆\n\[The answer was cut here/);
  expect(Buffer.byteLength(text)).toBeLessThan(45_200);
});
