import { expect, test } from "vitest";
import { nameAmong } from "./mount-folders.ts";

test.each<[name: string, isFound: boolean, names: string[], what: string | undefined]>([
  ["new.txt", false, [], "new.txt"],
  ["Note.txt", true, ["note.txt"], "Note.txt"],
  ["caf\u00e9", false, ["cafe\u0301"], "cafe\u0301"],
  ["a~1.txt", true, ["a~1.txt"], "a~1.txt"],
  ["ID_RSA~1", true, ["id_rsa.old"], undefined],
  [".\u017fsh", true, [".ssh"], undefined],
])("%j, found %j among %j, is %j", (name, isFound, names, what) => {
  const look = () => nameAmong(() => names, name, isFound);
  if (what === undefined) expect(look).toThrow("scope");
  else expect(look()).toBe(what);
});
