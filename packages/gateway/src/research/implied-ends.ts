interface Rule {
  /** What ends where one of these begins. */
  begins: ReadonlySet<string>;
  ends: ReadonlySet<string>;
  /** Nothing outside of these ends. */
  within: ReadonlySet<string>;
}

const names = (text: string): ReadonlySet<string> => new Set(text.split(" "));

const cells = names("td th");
const rules: readonly Rule[] = [
  {
    begins: names(
      "address article aside blockquote center details dialog dir div dl fieldset figcaption figure footer form h1 h2 " +
        "h3 h4 h5 h6 header hgroup hr main menu nav ol p pre search section summary table ul li dd dt",
    ),
    ends: names("p"),
    within: names("button caption object table td template th"),
  },
  { begins: names("li"), ends: names("li"), within: names("menu ol ul") },
  { begins: names("dd dt"), ends: names("dd dt"), within: names("dl") },
  { begins: cells, ends: cells, within: names("table tr") },
  { begins: names("tr"), ends: names("td th tr"), within: names("table") },
  {
    begins: names("tbody tfoot thead"),
    ends: names("caption colgroup tbody td tfoot th thead tr"),
    within: names("table"),
  },
];

const headNames = names(
  "base basefont bgsound link meta noframes noscript script style template title",
);

/**
 * How many of the open elements stay open when another begins. HTML leaves out many ends: those of paragraphs, list
 * items, cells and the page's head.
 */
export function stillOpen(open: readonly string[], tag: string): number {
  if (open.at(-1) === "head") return headNames.has(tag) ? open.length : open.length - 1;
  let left = open.length;
  for (const { begins, ends, within } of rules) {
    if (!begins.has(tag) || ![...ends].some((name) => open.includes(name))) continue;
    for (let index = open.length - 1; index >= 0; index -= 1) {
      const name = open[index] ?? "";
      if (within.has(name)) break;
      if (ends.has(name)) left = Math.min(left, index);
    }
  }
  return left;
}
