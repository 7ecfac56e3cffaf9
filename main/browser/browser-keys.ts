import type { EventArguments } from "@zundra/protocol/page-api/types";
import type { WebKey } from "@zundra/shell/views";

type Shortcut = EventArguments<"browser:shortcut">[0]["action"];

/** What a key does that the user presses in a page of the web. */
export type KeyAction = { shortcut: Shortcut } | { command: string };

const withCommandKey: Readonly<Record<string, KeyAction>> = {
  f: { shortcut: "find" },
  l: { shortcut: "focus-address" },
  w: { shortcut: "close-tab" },
  r: { command: "reload" },
  "[": { command: "back" },
  "]": { command: "forward" },
  "=": { command: "zoom-in" },
  "+": { command: "zoom-in" },
  "-": { command: "zoom-out" },
  "0": { command: "zoom-reset" },
};

const withAlt: Readonly<Record<string, KeyAction>> = {
  ArrowLeft: { command: "back" },
  ArrowRight: { command: "forward" },
};

const withoutCache: KeyAction = { command: "reload-anew" };

const isPress = ({ type, composing }: WebKey) => type === "down" && !composing;

export const isPlainEscape = (key: WebKey): boolean =>
  isPress(key) &&
  key.key === "Escape" &&
  !(key.repeat || key.alt || key.ctrl || key.meta || key.shift);

export function actionOf(
  key: WebKey,
  isMac = process.platform === "darwin",
): KeyAction | undefined {
  if (!isPress(key)) return undefined;
  const [command, other] = isMac ? [key.meta, key.ctrl] : [key.ctrl, key.meta];
  if (command && !other && !key.alt) {
    const name = key.key.toLowerCase();
    if (name === "f5" || (name === "r" && key.shift)) return withoutCache;
    // On many keyboards the plus sign needs it.
    return key.shift && name !== "+" ? undefined : withCommandKey[name];
  }
  if (key.key === "F5" && !other && !key.alt) {
    return key.shift ? withoutCache : { command: "reload" };
  }
  return key.alt && !command && !key.shift ? withAlt[key.key] : undefined;
}
