import temml from "temml";
import "./typeset.css";

/** Larger things would leave their place, and more definitions of definitions take too long. */
const limits = { maxSize: [20, 250] as [ems: number, points: number], maxExpand: 500 };

/** Sets a formula into an element; throws where it is none. */
export function typeset(formula: string, element: HTMLElement, displayMode: boolean): void {
  const rules = { throwOnError: true, trust: false, wrap: "tex" } as const;
  temml.render(formula, element, { displayMode, ...rules, ...limits });
}
