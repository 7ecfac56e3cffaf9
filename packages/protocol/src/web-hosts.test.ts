import { expect, test } from "vitest";
import { extractHostname, isLoopbackHost, isYouTubeHost, siteHost } from "./web-hosts.ts";

test.each([
  ["https://www.Example.com./a?b", "www.example.com", "example.com"],
  ["www.example.com", "www.example.com", "example.com"],
  ["[::1]", "[::1]", "[::1]"],
  ["ftp://example.com", null, null],
  ["ada@example.com", null, null],
  ["", null, null],
  [undefined, null, null],
])("the host of %j", (text, host, site) => {
  expect([extractHostname(text), siteHost(text)]).toEqual([host, site]);
});

test("pages of this computer and of YouTube are known by their hosts", () => {
  const local = ["localhost", "a.localhost.", "127.0.0.1", "[::1]", "127.0.0.2", "alocalhost"];
  expect(local.map(isLoopbackHost)).toEqual([true, true, true, true, false, false]);
  const videos = ["https://m.youtube.com/watch", "youtu.be", "notyoutube.com"];
  expect(videos.map(isYouTubeHost)).toEqual([true, true, false]);
});
