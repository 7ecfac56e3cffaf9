import { expect, test, vi } from "vitest";
import { classifyHref, classifyImageSource, classifyLink } from "./link-safety.ts";

const attachment = "zundra-attachment:0f8fad5b-d9cb-469f-a165-70867728950e";

test.each([
  ["https://A.example/x", "external https://a.example/x"],
  ["notes/plan.md#L10-L20", "file notes/plan.md"],
  ["docs/a%20b.md:12", "file docs/a b.md"],
  [attachment, `file ${attachment}`],
  ["file:///Users/me/a.txt", "file /Users/me/a.txt"],
  ["file:///a/100%25.txt", "file /a/100%.txt"],
  ["file:///a/Ticket%20%2312", "file /a/Ticket #12"],
  ["notes/12%3A30#L4", "file notes/12:30"],
])("the link %s may be opened", (href, target) => {
  expect(Object.values(classifyHref(href)).join(" ")).toBe(target);
});

test.each([
  "",
  "#top",
  "%23top",
  "mailto:x",
  "ftp&colon;x",
  "javascript%3Aalert(1)",
  " java\nscript:alert(1)",
  "&#106;avascript:alert(1)",
  "https://user:pass@a.example/",
  "C:/code/a.txt",
  "%zz",
  "file:///a.txt?x",
])("the link %j is blocked", (href) => {
  expect(classifyLink(href)).toEqual({ kind: "blocked" });
  expect(classifyHref(href)).toEqual({ kind: "blocked" });
});

// Windows would send the user's name and password there.
test.each([
  "//server/share/a.png",
  String.raw`\\server\share\a.png`,
  String.raw`/\server\share\a.png`,
  "&bsol;&bsol;server/a.png",
  "%5C%5Cserver/a.png",
  "%20%2F%2Fserver/a.png",
  "sandbox:////server/a.png",
  "file://server/share/a.png",
  "file:////server/share/a.png",
  "file:///%5Cserver/share/a.png",
])("%s leads to no other computer", (address) => {
  expect(classifyLink(address)).toEqual({ kind: "blocked" });
  expect(classifyHref(address)).toEqual({ kind: "blocked" });
  expect(classifyImageSource(address)).toEqual({ kind: "blocked" });
});

const onWindows = { documentElement: { dataset: { platform: "win32" } } };

test.each([
  [String.raw`C:\Users\me\b.ts:12`, String.raw`file C:\Users\me\b.ts`],
  ["C:/Users/me/a%20b.png", "file C:/Users/me/a b.png"],
  ["file:///C:/Users/me/b.png", "file C:/Users/me/b.png"],
  ["C:javascript", "blocked"],
  ["javascript:/alert(1)", "blocked"],
  [String.raw`\\server\share\a.png`, "blocked"],
])("on Windows %s is %s", (address, result) => {
  vi.stubGlobal("document", onWindows);
  expect(Object.values(classifyHref(address)).join(" ")).toBe(result);
  const image = classifyImageSource(address.replace(/:\d+$/, ""));
  expect(Object.values(image).join(" ")).toBe(result);
  vi.unstubAllGlobals();
});

test.each([
  ["sandbox:/mnt/data/chart.png", "file /mnt/data/chart.png"],
  ["out/a%20b.png", "file out/a b.png"],
  ["%23chart.png", "file #chart.png"],
  ["https://a.example/x.png", "direct https://a.example/x.png"],
  ["data:image/png;base64,AAAA", "direct data:image/png;base64,AAAA"],
  ["data:image/svg+xml;base64,AAAA", "blocked"],
  ["http://a.example/x.png", "blocked"],
  ["https://user@a.example/x.png", "blocked"],
])("the image %s is %s", (source, result) => {
  expect(Object.values(classifyImageSource(source)).join(" ")).toBe(result);
});
