import { createTranslator } from "@zundra/localization/strings";
import { expect, test } from "vitest";
import { readableText, UserError, userErrorText } from "./user-error.ts";

const german = createTranslator("de", {
  "error.attachmentTooLarge": "Anhänge müssen kleiner als 40 MB sein.",
  "local.dialog.taken": "„{name}“ gibt es schon.",
});

test("a sentence for the user is read in their language, whatever its message came through", () => {
  const { message } = new UserError("error.attachmentTooLarge");
  expect(message).toContain("Attachments must be files under 40 MB.");
  expect(userErrorText(`Error invoking remote method 'x': ${message}`, german)).toBe(
    "Anhänge müssen kleiner als 40 MB sein.",
  );
});

test("names in a sentence come through whole", () => {
  const { message } = new UserError("local.dialog.taken", { name: 'a] "b" %]\n' });
  expect(userErrorText(message, german)).toBe('„a] "b" %]\n“ gibt es schon.');
});

test.each([
  ["ENOENT", "ENOENT"],
  ["[zundra:text:toString] x", "[zundra:text:toString] x"],
  ["[zundra:text:local.dialog.taken:%7B] x", "„{name}“ gibt es schon."],
])("%j is read as it can be", (message, text) => {
  expect(readableText(message, german)).toBe(text);
});
