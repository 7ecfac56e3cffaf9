import { expect, test } from "vitest";
import { embedExits, embedFailure, embedLink } from "./embed-links.ts";

const film = "https://www.youtube-nocookie.com/embed/dQw4w9WgXcQ?rel=0";
const map = "https://www.google.com/maps?q=Oslo&output=embed";
const place = "https://maps.google.com/maps/place/Oslo";
const watch = "https://www.youtube.com/watch?v=dQw4w9WgXcQ";
const signIn = "https://accounts.google.com/ServiceLogin?service=youtube";

test.each([
  ["zundra-media-a", film, watch, true],
  ["zundra-media-a", film, signIn, true],
  ["zundra-media-a", film, film, false],
  ["zundra-media-a", film, "https://www.youtube.com:8443/watch", false],
  ["zundra-media-a", film, "https://shop.example/", false],
  ["zundra-media-a", "https://shop.example/", watch, false],
  ["other", film, watch, false],
  ["zundra-map-b", map, place, true],
  ["zundra-map-b", map, watch, false],
])("%s at %s may open %s: %s", (name, address, asked, isOpened) => {
  expect(embedLink({ name, address }, asked)).toBe(isOpened ? asked : undefined);
});

test("a frame stays with what can be shown in it", () => {
  const addresses = [film, map, watch, place, signIn, "https://www.youtube.com/signin?next=%2F"];
  expect(addresses.filter((address) => !embedExits.test(address))).toEqual([film, map, watch]);
});

const failed = (name: string, address: string, code = 403) =>
  embedFailure({ name, address, code })?.url;

test("a page hears which player or map has failed, and of no other frame", () => {
  expect(failed("zundra-media-a", film)).toBe("zundra-media:zundra-media-a");
  expect(failed("zundra-media-a", "chrome-error://chromewebdata/", -2)).toBeDefined();
  expect(failed("zundra-map-b", map)).toBe("zundra-map:zundra-map-b");
  expect(failed("zundra-map-b", place)).toBeUndefined();
  expect(failed("preview", film)).toBeUndefined();
});
