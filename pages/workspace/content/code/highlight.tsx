import type { ReactNode } from "react";
import { codeLanguageOf } from "../../facts/artifacts/languages.ts";
import { LoadedPart, useLoadedPart } from "../../kit/loaded-part.ts";
import { classOfScope } from "./code-nodes.ts";
import type { CodeNode } from "./code-nodes.ts";
import { lightTokenize } from "./light-tokenizer.ts";

const highlighter = new LoadedPart(() => import("./highlighter.ts"));

/** Fetches the highlighter, and draws whoever uses it again when it has come; tells whether it has. */
export const useHighlighter = (): boolean => useLoadedPart(highlighter) !== undefined;

/** The highlighter needs 29 ms for so many characters. */
const mostHighlighted = 80_000;

/** Lets go of what was put in first. */
class OldestOut<Value> extends Map<string, Value> {
  readonly #limit: number;

  constructor(limit: number) {
    super();
    this.#limit = limit;
  }

  override set(key: string, value: Value): this {
    const [oldest] = this.keys();
    if (this.size >= this.#limit && oldest !== undefined) this.delete(oldest);
    return super.set(key, value);
  }
}

const lines = new OldestOut<CodeNode[]>(1800);
const blocks = new OldestOut<CodeNode[]>(160);

/** Where the colours of a code are kept; nowhere for long ones. */
function cacheFor(code: string): Map<string, CodeNode[]> | undefined {
  if (!code.includes("\n")) return code.length <= 320 ? lines : undefined;
  return code.length <= 16_000 ? blocks : undefined;
}

function treeOf(code: string, language: string | undefined, isPassing = false): CodeNode[] {
  const cache = isPassing ? undefined : cacheFor(code);
  const key = `${language ?? ""}\0${code}`;
  const known = cache?.get(key);
  if (known) return known;

  const isLight = language === undefined || code.length > mostHighlighted;
  const tree = isLight ? lightTokenize(code) : highlightedTree(code, language);
  // Without the highlighter these are not its colours.
  if (isLight || highlighter.get()) cache?.set(key, tree);
  return tree;
}

function highlightedTree(code: string, language: string): CodeNode[] {
  try {
    return highlighter.get()?.highlightTree(code, language) ?? lightTokenize(code);
  } catch {
    return lightTokenize(code);
  }
}

const classOf = (scope: string | undefined) =>
  scope?.startsWith("tok-") ? scope : classOfScope(scope);

/** Code as coloured runs; `hint` is what follows the fence, or a file name. */
export function highlightCode(code: string, hint?: string): ReactNode[] {
  if (code.trim() === "") return [code];
  return drawNodes(treeOf(code, codeLanguageOf(hint)));
}

export function drawNodes(tree: readonly CodeNode[], keys = { key: 0 }): ReactNode[] {
  const nodes: ReactNode[] = [];
  for (const node of tree) {
    if (typeof node === "string") {
      if (node !== "") nodes.push(node);
      continue;
    }
    const children = drawNodes(node.children, keys);
    const className = classOf(node.scope);
    if (!className || children.length === 0) nodes.push(...children);
    else {
      nodes.push(
        <span key={keys.key++} className={className}>
          {children}
        </span>,
      );
    }
  }
  return nodes;
}

/** The pieces of each line. What `isPassing` will not be seen again, and is not remembered. */
export function codeLines(code: string, hint?: string, isPassing = false): CodeNode[][] {
  const language = codeLanguageOf(hint);
  const isWhole = language !== undefined && code.length <= mostHighlighted && code.trim() !== "";
  return isWhole
    ? splitLines(treeOf(code, language, isPassing))
    : code.split("\n").map((line) => (line ? treeOf(line, undefined) : []));
}

function splitLines(tree: readonly CodeNode[]): CodeNode[][] {
  const found: CodeNode[][] = [[]];
  const walk = (nodes: readonly CodeNode[], scopes: readonly string[]) => {
    for (const node of nodes) {
      if (typeof node !== "string") {
        walk(node.children, node.scope ? [...scopes, node.scope] : scopes);
        continue;
      }
      for (const [index, text] of node.split("\n").entries()) {
        if (index > 0) found.push([]);
        const piece = scopes.reduceRight<CodeNode>(
          (inner, scope) => ({ scope, children: [inner] }),
          text,
        );
        if (text) found.at(-1)?.push(piece);
      }
    }
  };
  walk(tree, []);
  return found;
}
