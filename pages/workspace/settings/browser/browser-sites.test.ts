import { expect, test } from "vitest";
import { groupBrowserSites, parseSiteAddress } from "./browser-sites.ts";

test("sites are told from the platforms that keep something, each with all of its names", () => {
  const domains = [
    ".Seeds.example",
    "www.seeds.example",
    "mail.google.com",
    "radio.example",
    "a b",
  ];
  const { platforms, others } = groupBrowserSites(domains.map((domain) => ({ domain })));
  expect([...platforms]).toEqual(["google"]);
  expect(others).toEqual([
    { domain: "radio.example", domains: ["radio.example"] },
    { domain: "seeds.example", domains: ["seeds.example", "www.seeds.example"] },
  ]);
});

test.each([
  ["Radio.example/live", "https://radio.example/live"],
  ["HTTP://localhost:8080", "http://localhost:8080/"],
  ["ftp://radio.example", undefined],
  ["https://ada:secret@radio.example", undefined],
  ["two words", undefined],
])("%j leads to %j", (text, address) => expect(parseSiteAddress(text)?.href).toBe(address));
