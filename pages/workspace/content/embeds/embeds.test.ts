import { detectMediaEmbed } from "@zundra/protocol/media-embeds";
import { expect, test } from "vitest";
import { normalizeMediaClock, seekUrl, youTubeSignInUrl } from "./embed-addresses.ts";
import { readFrameNews } from "./frame-height.ts";
import { EmbedLoadScheduler } from "./load-scheduler.ts";

const embedOf = (address: string) => detectMediaEmbed(address)!;

test("four players load at a time, and of those that wait the most wanted and newest is next", () => {
  const scheduler = new EmbedLoadScheduler();
  const granted: string[] = [];
  const keys = Object.fromEntries("abcdefg".split("").map((name) => [name, {}]));
  const request = (name: string, priority: number, eager = false) =>
    scheduler.request(keys[name]!, { priority, eager, onGrant: () => granted.push(name) });
  expect(["a", "b", "c", "d"].map((name) => request(name, 1))).toEqual([true, true, true, true]);
  expect(["e", "f", "g"].map((name) => request(name, 1))).toEqual([false, false, false]);
  scheduler.updatePriority(keys.e!, 2);
  scheduler.updatePriority(keys.f!, 0);
  scheduler.complete(keys.a!);
  scheduler.complete(keys.b!);
  expect(granted.join("")).toBe("abcdeg");
  expect(scheduler.pendingCount).toBe(0);
  expect(request("f", 1, true)).toBe(true);
});

test.each([
  ["https://vimeo.com/76979871", /autoplay=1#t=90s$/],
  ["https://geo.dailymotion.com/player/x1.html?video=x8abc", /startTime=90$/],
  ["https://www.bilibili.com/video/BV1xx411c7mD", /autoplay=1.*&t=90$/],
])("%s begins at 1:30", (address, expected) => {
  expect(seekUrl(embedOf(address), 90.7)).toMatch(expected);
});

test.each([
  [
    "https://www.instagram.com/p/abc/",
    '{"type":"MEASURE","details":{"height":5000}}',
    { height: 1600 },
  ],
  ["https://www.threads.com/t/abc", "40", { height: 80 }],
  ["https://www.threads.com/t/abc", "40px", {}],
  ["https://bsky.app/profile/did:web:a.org/post/b1", { id: "other", height: 200 }, {}],
  ["https://bsky.app/profile/did:web:a.org/post/b1", { id: "me", height: 200.2 }, { height: 201 }],
])("what the player of %s says: %j", (address, data, news) => {
  expect(readFrameNews(embedOf(address), data, "me")).toEqual(news);
});

const page = "https://www.youtube.com/watch?v=aaaaaaaaaaa";
test.each([
  ["https://accounts.google.com/ServiceLogin", /continue=.*next%3D.*watch.*/],
  [
    "https://www.youtube.com/signin?next=%2Fembed%2Faaa",
    /next=https%3A%2F%2Fwww.youtube.com%2Fwatch/,
  ],
  ["https://accounts.google.com/x?continue=https%3A%2F%2Fmail.example%2F", /mail\.example%2F$/],
  ["https://evil.example/signin", /^https:\/\/evil\.example\/signin$/],
])("a sign-in at %s comes back to the film", (address, expected) => {
  expect(youTubeSignInUrl(address, page)).toMatch(expected);
});

test("a clock's text", () => {
  const clocks = ["3:20", " 1:02:03 ", "3:2", 372, 3723.9, 0, -1, null].map(normalizeMediaClock);
  expect(clocks).toEqual(["3:20", "1:02:03", "", "6:12", "1:02:03", "", "", ""]);
});
