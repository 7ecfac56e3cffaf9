import { placeTooltip, tooltipMargin } from "./place-tooltip.ts";
import { dominantReadingScript } from "../reading/reading-script.ts";
import { boundaryOf, tooltipKind, tooltipText, wantedSide } from "./tooltip-target.ts";

export const tooltipId = "zundra-tooltip";

export function createTooltipElement(): HTMLElement {
  const element = document.createElement("div");
  element.id = tooltipId;
  element.className = tooltipId;
  element.role = "tooltip";
  // It is heard as the description of its target, and needn't be found a second time.
  element.ariaHidden = "true";
  element.hidden = true;
  return element;
}

/** An address breaks anywhere, and would leave its box half empty. */
function fitToLines(element: HTMLElement) {
  const range = document.createRange();
  range.selectNodeContents(element);
  const widest = Math.max(...Array.from(range.getClientRects(), ({ width }) => width));
  const { paddingLeft, paddingRight } = getComputedStyle(element);
  const wanted = widest + Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight) + 1;
  if (wanted < element.offsetWidth) element.style.width = `${wanted}px`;
}

/** Writes the target's text into the tooltip and puts it beside the target. */
export function fillTooltip(element: HTMLElement, target: HTMLElement): void {
  const text = tooltipText(target);
  const kind = tooltipKind(target, text);
  const { lang, "data-reading-script": script } = dominantReadingScript(text);
  if (element.textContent !== text) element.textContent = text;
  element.dataset.kind = kind;
  element.lang = lang;
  element.dir = kind === "label" ? "auto" : "ltr";
  if (script) element.dataset.readingScript = script;
  else delete element.dataset.readingScript;

  const boundary = boundaryOf(target);
  const widest = Math.min(kind === "url" ? 360 : 480, boundary.width - 2 * tooltipMargin);
  element.style.width = "";
  element.style.maxWidth = `${widest}px`;
  element.style.maxHeight = `${boundary.height - 2 * tooltipMargin}px`;
  if (kind === "url" && text.length <= 4096) fitToLines(element);

  const { width, height } = element.getBoundingClientRect();
  const place = placeTooltip(
    target.getBoundingClientRect(),
    width,
    height,
    boundary,
    wantedSide(target),
  );
  element.style.left = `${place.left}px`;
  element.style.top = `${place.top}px`;
  element.dataset.side = place.side;
}
