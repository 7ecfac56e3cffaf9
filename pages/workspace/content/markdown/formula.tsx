import { useLayoutEffect, useRef } from "react";
import type { MathToken } from "../../facts/markdown/tokens.ts";
import { LoadedPart, useLoadedPart } from "../../kit/loaded-part.ts";

const typesetter = new LoadedPart(() => import("./typeset.ts"));

interface FormulaProps {
  token: MathToken;
  /** It stands in a line of text, and not between paragraphs. */
  inline?: boolean;
}

/** A formula; what is none, or none yet, is shown as it was written. */
export function Formula({ token, inline = false }: FormulaProps) {
  const { text, raw, display } = token;
  const typesetting = useLoadedPart(typesetter);
  const place = useRef<HTMLDivElement & HTMLSpanElement>(null);

  useLayoutEffect(() => {
    const element = place.current;
    if (!element) return;
    const formula = document.createElement("span");
    let isWrong = !typesetting;
    try {
      typesetting?.typeset(text, formula, display);
    } catch {
      isWrong = true;
    }
    if (isWrong) element.textContent = typesetting ? raw : text.trim();
    else element.replaceChildren(...formula.childNodes);
    element.classList.toggle("math-fallback", isWrong);
  }, [typesetting, text, raw, display]);

  const Place = display && !inline ? "div" : "span";
  return <Place ref={place} className={display ? "math math-display" : "math"} />;
}
