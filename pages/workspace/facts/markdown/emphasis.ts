/**
 * Where emphasis opens and closes. The usual rule goes by the blanks between words, which Chinese,
 * Japanese, Thai and others don't write: between their characters every run of stars may do both.
 */

const wideScripts = ["Han", "Hira", "Kana", "Hang", "Bopo", "Thai", "Laoo", "Mymr", "Khmr", "Tibt"];
const widePunctuation = String.raw`[\u2018-\u201f\u3000-\u303f\uff00-\uffef]`;
const wide = String.raw`[${wideScripts.map((name) => String.raw`\p{Script=${name}}`).join("")}\u3000-\u303f\uff00-\uffef]`;
const punctuation = String.raw`(?![~*])[\p{P}\p{S}]`;
const letter = String.raw`(?:[^\s\p{P}\p{S}]|~)`;

/**
 * Looks for the run that closes an emphasis; each alternative begins with the character before it.
 * Of the groups that hold the run, 1 and 2 can only close, 3 and 4 only open, 5 and 6 do either.
 */
export const starCloser = new RegExp(
  [
    String.raw`^[^_*]*?__[^_*]*?\*[^_*]*?(?=__)`,
    String.raw`[^*]+(?=[^*])`,
    String.raw`${punctuation}(\*+)(?=~*(?:\s|$))`,
    String.raw`${letter}(\*+)(?!\*)(?=~*(?:[\s\p{P}\p{S}]|$))`,
    String.raw`(?:\s(?=\*+~*${letter})|(?!${widePunctuation})${punctuation}(?=\*+~*(?!${wide})${letter}))(\*+)`,
    String.raw`\s(\*+)(?!\*)(?=~*${punctuation})`,
    String.raw`${punctuation}(\*+)(?!\*)(?=~*(?:${punctuation}|${letter}))`,
    String.raw`${letter}(\*+)(?=~*${letter})`,
  ].join("|"),
  "gu",
);

const opening = /^(?:\*+|_+)([\p{P}\p{S}])/u;
const isWide = new RegExp(`^${wide}$`, "u");
const isWidePunctuation = new RegExp(`^${widePunctuation}$`, "u");

/** Whether a run before a sign may open although it follows a letter. */
export function opensAfterLetter(source: string, before: string): boolean {
  const sign = opening.exec(source)?.[1];
  return sign !== undefined && (isWide.test(before) || isWidePunctuation.test(sign));
}
