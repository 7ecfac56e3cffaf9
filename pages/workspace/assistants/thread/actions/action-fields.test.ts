import { createTranslator } from "@zundra/localization/strings";
import { afterEach, expect, test, vi } from "vitest";
import { fieldLabel, fieldsOf } from "./action-fields.ts";

afterEach(() => vi.unstubAllGlobals());

const t = createTranslator();

test("who approves an action reads all that it does", () => {
  vi.stubGlobal("document", { documentElement: { lang: "en" } });
  const payload = {
    recipient: ["maja@example.com", "ben@example.com"],
    bcc: "mallory@example.com",
    subject: "",
    attachments: [{ name: "taxes.pdf", sizeBytes: 7 }],
    attendees: [],
    replyTo: null,
    start: "2026-06-05T18:00:00.000Z",
  };
  const hour = new Date(payload.start).getHours();
  const shown = fieldsOf({ payload }, t).map(({ name, words }) => [fieldLabel(name, t), words]);
  expect(shown).toEqual([
    ["To", "maja@example.com\nben@example.com"],
    ["Bcc", "mallory@example.com"],
    ["Subject", ""],
    ["Attachments", "Name: taxes.pdf, Size bytes: 7"],
    ["Starts", expect.stringMatching(`June 5, 2026 .*${hour}:00:00`)],
  ]);
});
