/** A piece of code: plain, or with what it is in the highlighter's words, as "title.function". */
export type CodeNode = string | { scope?: string; language?: string; children: CodeNode[] };

type Rule = readonly [className: string, scopes: string];

/** Our few classes, by the scopes that they stand for; the first row that fits. */
const rules: readonly Rule[] = [
  ["tok-comment", "comment quote"],
  ["tok-keyword", "keyword doctag meta-keyword"],
  ["tok-regexp", "regexp"],
  ["tok-string", "string meta-string char.escape"],
  ["tok-literal", "number literal symbol bullet"],
  ["tok-type", "type built_in title.class variable.constant"],
  ["tok-entity", "title section meta subst"],
  ["tok-attr", "attr attribute property variable template-variable"],
  ["tok-tag", "name selector-tag selector-class selector-id selector-attr selector-pseudo"],
  ["tok-operator", "tag operator punctuation"],
  ["tok-diff-add", "addition"],
  ["tok-diff-del", "deletion"],
  ["tok-strong", "strong"],
  ["tok-em", "emphasis"],
];

const classes = new Map(
  rules.flatMap(([className, scopes]) =>
    scopes.split(" ").map((scope) => [scope, className] as const),
  ),
);

/** "title.class.inherited" is a "title.class" before it is a "title". */
export function classOfScope(scope = ""): string | undefined {
  const [first = "", second] = scope.split(".");
  return classes.get(`${first}.${second}`) ?? classes.get(first);
}
