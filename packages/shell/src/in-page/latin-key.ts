/** A key as a `KeyboardEvent` tells it. */
export interface Key {
  key: string;
  code: string;
  keyCode: number;
}

/** The signs of an American keyboard, for layouts that write no ASCII with their keys. */
const signsByCode: Readonly<Record<string, string>> = {
  Comma: ",",
  Period: ".",
  Slash: "/",
  Semicolon: ";",
  Quote: "'",
  BracketLeft: "[",
  BracketRight: "]",
  Backslash: "\\",
  Backquote: "`",
  Minus: "-",
  Equal: "=",
};

/**
 * What the key means in a command, in lower case. Letters and digits the browser tells for every
 * keyboard, also where the key writes a Greek letter or "&".
 */
export function latinKeyOf({ key, code, keyCode }: Key): string {
  const told = String.fromCharCode(keyCode);
  const isForeign = key > "~";
  return (/[A-Z\d]/.test(told) ? told : (isForeign && signsByCode[code]) || key).toLowerCase();
}
