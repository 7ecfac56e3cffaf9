import { useEffect, useRef } from "react";
import { useWorkspace } from "../../store/workspace-context.tsx";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { useIsInCanvas } from "../is-in-canvas.ts";
import { codeLanguageLabel } from "../../facts/artifacts/languages.ts";
import type { Code } from "./read-code.ts";

/** A code that can be opened beside the chat. */
export interface CodePlace {
  code: Code;
  chatId: string;
  title: string;
}

function itemOf({ code: { language, code, kind }, chatId, title }: CodePlace): CanvasItem {
  return {
    id: `block:${chatId}:${language}:${code.slice(0, 48).replace(/\s+/g, "_")}`,
    kind,
    title,
    subtitle: kind === "mermaid" ? "Mermaid" : codeLanguageLabel(language),
    language: language.toLowerCase(),
    content: code,
    chatId,
  };
}

/** Opens a code beside the chat; nothing for kinds that can't be shown there. */
export function useCodeOpener(place: CodePlace): (() => void) | undefined {
  const { store } = useWorkspace();
  if (place.code.kind === "code") return undefined;
  return () => store.canvas.openCanvas(itemOf(place), "preview");
}

/** Whether the canvas shows a code. While it does, it follows the text that arrives. */
export function useFollowedCode(place: CodePlace): boolean {
  const { store } = useWorkspace();
  const item = itemOf(place);
  const isShown = useIsInCanvas(item.id);
  const { code } = place.code;
  const lastCode = useRef(code);
  useEffect(() => {
    // Another block may begin alike: only what this one has said since counts.
    const hasGrown = lastCode.current !== code;
    lastCode.current = code;
    const viewMode = store.getSnapshot().canvasViewMode ?? undefined;
    if (isShown && hasGrown) store.canvas.openCanvas(item, viewMode);
  });
  return isShown;
}
