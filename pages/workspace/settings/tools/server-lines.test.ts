import { expect, test } from "vitest";
import { parseArguments, parseEnvLines, parseHeaderLines } from "./server-lines.ts";

test.each([
  [parseEnvLines, " A=1\r\n\n_b= x=y \nA=2", { A: "2", _b: " x=y" }],
  [parseEnvLines, "A=1\nB", undefined],
  [parseEnvLines, "1A=1", undefined],
  [parseHeaderLines, "X-Own :  a: b\nbearer t", { "X-Own": "a: b", Authorization: "bearer t" }],
  [parseHeaderLines, "Bearer", undefined],
  [parseHeaderLines, "X-Own:", undefined],
  [parseArguments, "-y\r\n  \n --a b ", ["-y", " --a b "]],
])("%o reads %j as %j", (parse, text, expected) => {
  expect(parse(text)).toEqual(expected);
});
