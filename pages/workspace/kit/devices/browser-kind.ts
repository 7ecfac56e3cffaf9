export type BrowserKind = "chrome" | "safari" | "firefox" | "opera" | "generic";

const marks: readonly (readonly [BrowserKind, RegExp])[] = [
  ["chrome", /\b(?:chrome|chromium)\b/],
  ["safari", /\bsafari\b/],
  ["firefox", /\bfirefox\b/],
  ["opera", /\bopera\b/],
];

/** The browser that a device's name speaks of. */
export function browserKind(deviceName = ""): BrowserKind {
  const name = deviceName.toLowerCase();
  return marks.find(([, words]) => words.test(name))?.[0] ?? "generic";
}
