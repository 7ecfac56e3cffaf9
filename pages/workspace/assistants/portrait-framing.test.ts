import { expect, test } from "vitest";
import { portraitAspect } from "./portrait-framing.ts";

type Colour = readonly [red: number, green: number, blue: number, alpha: number];

const clear: Colour = [0, 0, 0, 0];
const white: Colour = [255, 255, 255, 255];
const ink: Colour = [40, 40, 60, 255];

/** A figure of ten by sixteen pixels in a square picture, its left edge at `left`. */
function picture(ground: (x: number, y: number) => Colour, left: number, side = 40): Uint8Array {
  const isFigure = (x: number, y: number) => x >= left && x < left + 10 && y >= 12 && y < 28;
  const colours = Array.from({ length: side * side }, (_, at) => {
    const [x, y] = [at % side, Math.floor(at / side)];
    return isFigure(x, y) ? ink : ground(x, y);
  });
  return Uint8Array.from(colours.flat());
}

const checkered = (x: number, y: number): Colour => ((x + y) % 2 ? white : ink);

test.each([
  ["stands on clear ground", picture(() => clear, 5), { centerX: 0.25, method: "alpha" }],
  ["stands on plain ground", picture(() => white, 20), { centerX: 0.625, method: "background" }],
  ["is lost in a busy picture", picture(checkered, 5), { centerX: 0.5, method: "geometric" }],
  ["isn't there", picture(() => white, 99), { centerX: 0.5, method: "geometric" }],
  ["fills the middle", picture(() => clear, 15), { centerX: 0.5, method: "alpha" }],
])("finds where a figure stands that %s", (_name, pixels, profile) => {
  expect(portraitAspect(pixels, 40, 40)).toEqual({ ...profile, aspect: 1 });
});

test("measures nothing larger than it says, and no broken picture", () => {
  const unknown = { centerX: 0.5, aspect: 1, method: "geometric" };
  expect(
    portraitAspect(
      picture(() => clear, 0, 161),
      161,
      161,
    ),
  ).toEqual(unknown);
  expect(
    portraitAspect(
      picture(() => clear, 0),
      40,
      20,
    ),
  ).toEqual(unknown);
});
