/** Longer pauses begin a new word, in milliseconds. */
const pause = 1000;

let typed = "";
let last = -pause;

type Press = Pick<KeyboardEvent, "key" | "timeStamp" | "ctrlKey" | "metaKey" | "altKey">;

/**
 * Which of the names begins with the letters that were typed one after the other. The same letter
 * again and again walks through the names that begin with it.
 */
export function placeForLetter(
  { key, timeStamp, ctrlKey, metaKey, altKey }: Press,
  names: readonly string[],
  current: number,
): number | undefined {
  if (key.length !== 1 || ctrlKey || metaKey || altKey) return undefined;
  if (timeStamp - last >= pause) typed = "";
  // Where no word was begun, it presses the item.
  if (key === " " && !typed) return undefined;
  last = timeStamp;
  const letter = key.toLowerCase();
  if (typed !== letter) typed += letter;
  const start = typed.length === 1 ? current + 1 : Math.max(current, 0);
  const order = names.map((_name, step) => (start + step) % names.length);
  return order.find((place) => names[place]?.toLowerCase().startsWith(typed));
}
