/** Searches in the text that a page shows. */
const name = "zundra-found";
const activeName = `${name}-active`;

/** More of them would make the page slow, and nobody counts them. */
const mostMatches = 2000;

const styles = `::highlight(${name}) { background: #ffe27a; color: #000 }
  ::highlight(${activeName}) { background: #ff9632; color: #000 }`;

interface Highlights {
  set(name: string, highlight: object): void;
  delete(name: string): void;
}
declare const Highlight: new (...ranges: Range[]) => object;
const { highlights } = CSS as unknown as { highlights: Highlights };

let sheet: CSSStyleSheet | undefined;
let matches: Range[] = [];
let searched = "";

export const isFinding = () => searched !== "";

function isShown(node: Node): boolean {
  const parentElement = node.parentElement ?? (node.getRootNode() as ShadowRoot).host;
  if (!parentElement || parentElement.closest("script, style, noscript, textarea")) return false;
  return parentElement.checkVisibility({ visibilityProperty: true });
}

const isInline = (element: Element | null) =>
  element !== null && getComputedStyle(element).display.startsWith("inline");

/** With that of components, which have trees of their own. */
function* readTexts(root: Node): Generator<Text> {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (node instanceof Text) yield node;
    else if (node instanceof Element && node.shadowRoot) yield* readTexts(node.shadowRoot);
  }
}

/** Text that stands in one line may lie in several elements. */
function* readBlocks(): Generator<Text[]> {
  let block: Text[] = [];
  let owner: Element | null = null;
  for (const node of readTexts(document.body)) {
    if (!isShown(node)) continue;
    let element = node.parentElement;
    while (isInline(element)) element = element?.parentElement ?? null;
    if (element !== owner && block.length > 0) {
      yield block;
      block = [];
    }
    owner = element;
    block.push(node);
  }
  if (block.length > 0) yield block;
}

function placeOf(block: readonly Text[], at: number): [Text, number] {
  let rest = at;
  for (const node of block) {
    if (rest <= node.length) return [node, rest];
    rest -= node.length;
  }
  const last = block.at(-1) as Text;
  return [last, last.length];
}

function findAll(text: string): Range[] {
  const pattern = new RegExp(
    text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&").replace(/\s+/g, "\\s+"),
    "giu",
  );
  const found: Range[] = [];
  for (const block of readBlocks()) {
    const whole = block.map(({ data }) => data).join("");
    for (const match of whole.matchAll(pattern)) {
      const range = new Range();
      range.setStart(...placeOf(block, match.index));
      range.setEnd(...placeOf(block, match.index + match[0].length));
      if (found.push(range) === mostMatches) return found;
    }
  }
  return found;
}

/** The first match that isn't above what the user sees. */
function nearest(): number {
  const at = matches.findIndex((range) => range.getBoundingClientRect().bottom > 0);
  return Math.max(0, at);
}

export function search(text: string): { matches: number; nearest: number } {
  searched = text;
  matches = text === "" ? [] : findAll(text);
  if (!sheet) {
    sheet = new CSSStyleSheet();
    sheet.replaceSync(styles);
    document.adoptedStyleSheets.push(sheet);
  }
  highlights.set(name, new Highlight(...matches));
  return { matches: matches.length, nearest: nearest() };
}

export function showMatch(at: number): void {
  const range = matches[at];
  highlights.set(activeName, new Highlight(...(range ? [range] : [])));
  range?.startContainer.parentElement?.scrollIntoView({ block: "center", inline: "nearest" });
}

export function endFind(): void {
  searched = "";
  matches = [];
  highlights.delete(name);
  highlights.delete(activeName);
  getSelection()?.removeAllRanges();
}
