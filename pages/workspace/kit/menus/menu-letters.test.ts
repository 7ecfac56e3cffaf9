import { expect, test } from "vitest";
import { placeForLetter } from "./menu-letters.ts";

test("typed letters lead to the name that begins with them, and one letter through all of its names", () => {
  const names = ["System default", "Dansk", "Deutsch", "English", "Español"];
  let time = 0;
  const type = (letters: string, from: number, pause = 100) =>
    letters.split("").reduce((place, key) => {
      time += pause;
      const none = { ctrlKey: false, metaKey: false, altKey: false };
      return placeForLetter({ key, timeStamp: time, ...none }, names, place) ?? place;
    }, from);
  expect(names[type("deu", 0)]).toBe("Deutsch");
  time += 2000;
  expect(names[type("ee", 0)]).toBe("Español");
  time += 2000;
  expect(names[type("system d", 3)]).toBe("System default");
  time += 2000;
  expect(type(" ", 2)).toBe(2);
});
