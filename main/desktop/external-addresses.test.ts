import { testSettings } from "@zundra/protocol/settings";
import { expect, test } from "vitest";
import { checkedExternalAddress } from "./external-addresses.ts";

const feed = `webcal://api.zundra.test/v1/cal/${"a".repeat(43)}.ics`;

test.each([
  "https://example.org/",
  "http://example.org/a?b",
  feed,
  "mailto:Ada.Bot+1@zundra.example",
])("%s is opened", (address) => {
  expect(checkedExternalAddress(address, testSettings.web)).toBe(new URL(address).href);
});

test.each([
  "file:///etc/passwd",
  "https://user@example.org/",
  "javascript:alert(1)",
  "mailto:ada@zundra.example@elsewhere.test",
  "mailto:ada@elsewhere.test",
  "mailto:ada?bcc=eve@zundra.example",
  `${feed}?x`,
  feed.replace("api.", "other."),
])("%s is refused", (address) => {
  expect(() => checkedExternalAddress(address, testSettings.web)).toThrow(
    "This link can't be opened.",
  );
});

test("no mail and no feed without a cloud of our own", () => {
  const web = { ...testSettings.web, calendarHost: "", inboxMailDomain: "" };
  for (const address of ["mailto:ada@", `webcal:///v1/cal/${"a".repeat(43)}.ics`]) {
    expect(() => checkedExternalAddress(address, web)).toThrow("This link can't be opened.");
  }
});
