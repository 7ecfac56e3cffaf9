import { expect, test } from "vitest";
import { mayNavigate, rendererEntry } from "./page-entry.ts";

const rendererUrl = "http://127.0.0.1:4185/";
const development = { pageFolder: "/pages", packaged: false, rendererUrl };

test.each([
  [
    { ...development, chatId: "c 1" },
    { kind: "url", url: `${rendererUrl}?chat=c+1` },
  ],
  [
    { ...development, ofAccount: true },
    { kind: "url", url: `${rendererUrl}assistant.html` },
  ],
  [
    { ...development, packaged: true, chatId: "c" },
    { kind: "file", path: "/pages/index.html", query: { chat: "c" } },
  ],
  [
    { ...development, rendererUrl: "http://localhost:4185", ofAccount: true },
    { kind: "file", path: "/pages/assistant.html", query: {} },
  ],
])(
  "pages come from the disk, and from the one development server while they are worked on",
  (options, entry) => {
    expect(rendererEntry(options)).toEqual(entry);
  },
);

test("only a development page may lead itself somewhere, and only to itself", () => {
  const served = rendererEntry(development);
  const addresses = [
    `${rendererUrl}?chat=x#a`,
    `${rendererUrl}other`,
    "https://a.test/",
    "nonsense",
  ];
  expect(addresses.map((address) => mayNavigate(served, address))).toEqual([
    true,
    false,
    false,
    false,
  ]);
  const page = rendererEntry({ ...development, packaged: true });
  expect(mayNavigate(page, "https://app.zundra.invalid/")).toBe(false);
});
