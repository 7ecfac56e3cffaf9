import { expect, test } from "vitest";
import { cleanTerminalText, highlightShellCommand } from "./terminal-text.ts";

const escape = "\u001b";

test.each([
  ["colours", `${escape}[1;31mred${escape}[0m plain`, "[ansi-red ansi-bold:red][: plain]"],
  ["colours that aren't shown", `${escape}[38;5;1;3mhi${escape}[23m!`, "[ansi-italic:hi][:!]"],
  ["titles and links", `${escape}]0;secret\u0007a${escape}]8;;http://x\u001b\\b`, "[:ab]"],
  ["moves", `50%${escape}[2K\r100%\u0008`, "[:50%][:\n100%]"],
  ["half a sequence", `done${escape}[3`, "[:done]"],
])("reads %s", (_name, text, expected) => {
  const { parts, plain } = cleanTerminalText(text);
  expect(parts.map((part) => `[${part.classes}:${part.text}]`).join("")).toBe(expected);
  expect(plain).toBe(parts.map((part) => part.text).join(""));
});

test("colours a command without changing it", () => {
  const command = `FOO=1 git log --oneline 'a b' | head -n3 > "x`;
  const runs = highlightShellCommand(command);
  expect(runs.map(({ text }) => text).join("")).toBe(command);
  expect(runs.filter(({ classes }) => classes).map(({ text }) => text)).toEqual([
    "FOO",
    "--oneline",
    "'a b'",
    "|",
    "-n3",
    ">",
  ]);
});
