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

export const codeHighlighter = highlighter;
for (const [name, language] of Object.entries(more)) {
  codeHighlighter.registerLanguage(name, language);
}

/** What the highlighter found in a code, as nested pieces. */
export function highlightTree(code: string, language: string): CodeNode[] {
  const result = codeHighlighter.highlight(code, { language, ignoreIllegals: true });
  if (result.errorRaised) throw result.errorRaised;
  return (result._emitter as unknown as { rootNode: { children: CodeNode[] } }).rootNode.children;
}
