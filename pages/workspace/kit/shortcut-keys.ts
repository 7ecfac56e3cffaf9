/** Where keys that write signs stand on an American keyboard. */
const signs: Readonly<Record<string, string>> = {
  "\\": "Backslash",
  ",": "Comma",
  ".": "Period",
  "[": "BracketLeft",
  "]": "BracketRight",
};

/**
 * Whether the key is that of a shortcut. Letters and digits the browser tells for every keyboard, as
 * for copying; where a key writes another sign, its place tells.
 */
export function isShortcutKey(
  { key, code, keyCode }: Pick<KeyboardEvent, "key" | "code" | "keyCode">,
  wanted: string,
): boolean {
  const place = signs[wanted];
  if (!place) return keyCode === wanted.toUpperCase().charCodeAt(0);
  return key === wanted || (key > "~" && code === place);
}

/** On a Mac, Control with a letter moves and deletes in every text field. */
export const isTextCommand = ({ ctrlKey, metaKey, key, target }: KeyboardEvent): boolean =>
  document.documentElement.dataset.platform === "mac" &&
  ctrlKey &&
  !metaKey &&
  /^[a-z]$/i.test(key) &&
  target instanceof Element &&
  target.closest("input, textarea, [contenteditable]") !== null;
