import { expect, test } from "vitest";
import { englishLabels } from "../in-page/overlay/labels.ts";
import { describeKeys, parseAccelerator } from "./accelerators.ts";

test.each([
  { text: "CmdOrCtrl+Shift+N", platform: "linux", held: "control shift", shown: "Ctrl+Shift+N" },
  { text: "CmdOrCtrl+Shift+N", platform: "darwin", held: "shift meta", shown: "⇧⌘N" },
  { text: "CmdOrCtrl+,", platform: "win32", held: "control", shown: "Ctrl+," },
  { text: "CmdOrCtrl+Plus", platform: "linux", held: "control", shown: "Ctrl++" },
  { text: "F11", platform: "linux", held: "", shown: "F11" },
] as const)("$text on $platform is $shown", ({ text, platform, held, shown }) => {
  const chord = parseAccelerator(text, platform);
  const { key: _, ...modifiers } = chord;
  const pressed = Object.entries(modifiers).filter(([, isHeld]) => isHeld);
  expect(pressed.map(([name]) => name).join(" ")).toBe(held);
  expect(describeKeys(chord, englishLabels, platform)).toBe(shown);
});

test.each(["", "Ctrl+", "Ctrl+A+B", "Hyper+A"])('"%s" is refused', (text) => {
  expect(() => parseAccelerator(text, "linux")).toThrow("is not an accelerator");
});
