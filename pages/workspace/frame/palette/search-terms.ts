const mostTerms = 20;

/** The words of a query; what stands in quotes is one. */
const wordsOf = (query: string): string[] =>
  (query.match(/"[^"]+"|\S+/g) ?? [])
    .map((word) => word.replace(/^"|"$/g, ""))
    .filter(Boolean)
    .slice(0, mostTerms);

/** The form in which texts are compared: full-width and capital letters are like any other. */
const fold = (text: string): string => text.normalize("NFKC").toLocaleLowerCase();

/** Tests whether a text holds all words of the query. */
export function queryTest(query: string): (text: string) => boolean {
  const terms = wordsOf(fold(query));
  return (text) => {
    const folded = fold(text);
    return terms.every((term) => folded.includes(term));
  };
}

/** The text in pieces, of which every second one was searched for. */
export function splitByQuery(text: string, query: string): string[] {
  const words = wordsOf(query)
    .toSorted((a, b) => b.length - a.length)
    .map((word) => word.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`));
  return words.length > 0 ? text.split(new RegExp(`(${words.join("|")})`, "iu")) : [text];
}
