import highlighter from "highlight.js/lib/common";
import cmake from "highlight.js/lib/languages/cmake";
import dart from "highlight.js/lib/languages/dart";
import dockerfile from "highlight.js/lib/languages/dockerfile";
import elixir from "highlight.js/lib/languages/elixir";
import glsl from "highlight.js/lib/languages/glsl";
import haskell from "highlight.js/lib/languages/haskell";
import latex from "highlight.js/lib/languages/latex";
import nginx from "highlight.js/lib/languages/nginx";
import powershell from "highlight.js/lib/languages/powershell";
import protobuf from "highlight.js/lib/languages/protobuf";
import scala from "highlight.js/lib/languages/scala";
import type { CodeNode } from "./code-nodes.ts";

const more = {
  cmake,
  dart,
  dockerfile,
  elixir,
  glsl,
  haskell,
  latex,
  nginx,
  powershell,
  protobuf,
  scala,
};

interface OpenPiece {
  scope?: string;
  language?: string;
  children: CodeNode[];
}

/** Keeps what was found as pieces; the highlighter's own way would also write it as HTML. */
class PieceEmitter {
  readonly root: OpenPiece = { children: [] };
  readonly #open = [this.root];

  get #last(): OpenPiece {
    return this.#open.at(-1) ?? this.root;
  }

  addText(text: string): void {
    if (text) this.#last.children.push(text);
  }

  openNode(scope: string): void {
    const piece = { scope, children: [] };
    this.#last.children.push(piece);
    this.#open.push(piece);
  }

  closeNode(): void {
    this.#open.pop();
  }

  startScope(scope: string): void {
    this.openNode(scope);
  }

  endScope(): void {
    this.closeNode();
  }

  __addSublanguage({ root }: PieceEmitter, language: string): void {
    this.#last.children.push({ ...root, ...(language && { language }) });
  }

  toHTML(): string {
    return "";
  }

  finalize(): void {}
}

export const codeHighlighter = highlighter;
codeHighlighter.configure({ __emitter: PieceEmitter });
for (const [name, language] of Object.entries(more)) {
  codeHighlighter.registerLanguage(name, language);
}

/** What the highlighter found in a code, as nested pieces. */
export function highlightTree(code: string, language: string): CodeNode[] {
  const result = codeHighlighter.highlight(code, { language, ignoreIllegals: true });
  if (result.errorRaised) throw result.errorRaised;
  return (result._emitter as unknown as Pick<PieceEmitter, "root">).root.children;
}
