import { expect, it } from "vitest";
import { groundingRedirectUrl, isPublicReadUrl, withoutGroundingPointers } from "./addresses.ts";
import { settings } from "./settings.ts";

it.each([
  "https://example.com/a?b#c",
  "http://8.8.8.8:81/",
  "https://[2606:4700::1111]/",
  "https://münchen.de",
])("%s is public", (address) => {
  expect(isPublicReadUrl(address)).toBe(true);
});

it.each([
  "ftp://example.com/",
  "https://user@example.com/",
  "http://localhost/",
  "http://printer/",
  "http://a.localhost./",
  "http://router.local/",
  "http://2130706433/",
  "http://0x7f.1/",
  "http://１２７.0.0.1/",
  "http://169.254.169.254/",
  "http://172.31.0.1/",
  "http://100.64.0.1/",
  "http://255.255.255.255/",
  "http://[::1]/",
  "http://[::ffff:8.8.8.8]/",
  "http://[fe80::1]/",
  "http://[fd00::1]/",
  "http://[64:ff9b::a00:1]/",
  "http://[2002:a00:1::]/",
  "example.com",
  undefined,
])("%s is not public", (address) => {
  expect(isPublicReadUrl(address)).toBe(false);
});

it("accepts only links that stand for a search result", () => {
  const host = settings.google.redirectHost;
  const link = `https://${host}/grounding-api-redirect/AbC`;
  expect(groundingRedirectUrl(link.replace(host, host.toUpperCase()))).toBe(link);
  const others = [
    `http://${host}/grounding-api-redirect/a`,
    `https://${host}:8443/grounding-api-redirect/a`,
    `https://u@${host}/grounding-api-redirect/a`,
    `https://${host}/other`,
    `https://${host}.example.com/grounding-api-redirect/a`,
    link + "a".repeat(16_000),
  ];
  expect(others.map(groundingRedirectUrl)).toEqual(others.map(() => undefined));
});

it("cuts marks without a list to point to, and no link", () => {
  const text = "Rust is fast [cite: 1, 3]. See [cite: 1](https://example.com) [cite].";
  expect(withoutGroundingPointers(text)).toBe(
    "Rust is fast. See [cite: 1](https://example.com) [cite].",
  );
});
