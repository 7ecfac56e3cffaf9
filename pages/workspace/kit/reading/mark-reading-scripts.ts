import {
  dominantReadingScript,
  readingScriptRuns,
  scriptLanguageTag,
  textDirection,
} from "./reading-script.ts";
import type { ReadingRun } from "./reading-script.ts";

const blocks = "p, h1, h2, h3, h4, h5, h6, li, td, th, blockquote, summary, table, ul, ol";
const withOwnDirection = "blockquote, table, ul, ol";
const untouched = "pre, code, kbd, samp, script, style, svg, math, .math, .reading-run";

const languageAround = (element: Element | null) =>
  element?.closest("[lang]")?.getAttribute("lang");

function markBlock(block: Element) {
  const text = block.textContent;
  const { lang, "data-reading-script": script } = dominantReadingScript(text);
  const marks = {
    dir: block.matches(withOwnDirection) ? textDirection(text) : "auto",
    lang: scriptLanguageTag(script, languageAround(block)) ?? lang,
    "data-reading-script": script,
  };
  for (const [name, value] of Object.entries(marks)) {
    if (value && !block.hasAttribute(name)) block.setAttribute(name, value);
  }
}

const isPlain = ({ script }: ReadingRun) => script === "latin" || script === "common";

function runNode({ text, script, lang }: ReadingRun, around: string | null | undefined): Node {
  const span = document.createElement("span");
  span.className = "reading-run";
  span.dataset.textScript = script;
  const inherited = scriptLanguageTag(script, around);
  // What a Chinese character looks like is known only from the language around it.
  if (inherited ?? script !== "han") span.lang = inherited ?? lang;
  span.textContent = text;
  return span;
}

function markText(node: Text) {
  const runs = readingScriptRuns(node.data);
  if (runs.every(isPlain) || node.parentElement?.closest(untouched)) return;
  const around = languageAround(node.parentElement);
  node.replaceWith(...runs.map((run) => (isPlain(run) ? run.text : runNode(run, around))));
}

/** Marks the writing systems in HTML that is already clean. */
export function markReadingScripts(html: string): string {
  if (typeof document === "undefined") return html;
  const template = document.createElement("template");
  template.innerHTML = html;
  for (const block of template.content.querySelectorAll(blocks)) markBlock(block);

  const walker = document.createTreeWalker(template.content, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  texts.forEach(markText);
  return template.innerHTML;
}
