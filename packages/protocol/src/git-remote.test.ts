import { expect, test } from "vitest";
import { normalizeGitRemoteUrl } from "./git-remote.ts";

test("one repository has one name, whichever address leads to it", () => {
  const addresses = [
    "git@Example.com:team/app.git",
    "example.com:team/app",
    "ssh://git@example.com:22/team/app.git",
    "https://user:secret@example.com/team/app.git/",
    "git://example.com/team/app",
  ];
  expect(new Set(addresses.map(normalizeGitRemoteUrl))).toEqual(new Set(["example.com/team/app"]));
  expect(normalizeGitRemoteUrl("https://example.com:8443/app")).toBe("example.com:8443/app");
});

test.each(["", "/srv/app.git", "../app", "C:\\app", "C:/app", "file:///srv/app", "host:../../a"])(
  "%j is no repository on a server",
  (address) => expect(normalizeGitRemoteUrl(address)).toBeUndefined(),
);
