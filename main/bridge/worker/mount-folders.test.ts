import { expect, test } from "vitest";
import { nameAmong } from "./mount-folders.ts";

test.each<[name: string, isFound: boolean, names: string[], stored: string]>([
  ["new.txt", false, [], "new.txt"],
  ["Note.txt", true, ["note.txt"], "Note.txt"],
  ["caf\u00E9", false, ["cafe\u0301"], "cafe\u0301"],
  ["a~1.txt", true, ["a~1.txt"], "a~1.txt"],
])("%j, found %j among %j, is %j", (name, isFound, names, stored) => {
  expect(nameAmong(() => names, name, isFound)).toBe(stored);
});

test.each([
  ["ID_RSA~1", "id_rsa.old"],
  [".\u017Fsh", ".ssh"],
])("%j doesn't lead to %j, although the disk finds it", (name, secret) => {
  expect(() => nameAmong(() => [secret], name, true)).toThrow("scope");
});
