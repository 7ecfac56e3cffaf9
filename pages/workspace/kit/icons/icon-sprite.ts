import type { IconNode } from "lucide";
import { fileDrawings, iconDrawings } from "../../facts/icons/icon-drawings.ts";

const spriteId = "zundra-icon-sprite";

function elementText([tag, attributes]: IconNode[number]): string {
  const written = Object.entries(attributes).map(([name, value]) => ` ${name}="${value}"`);
  return `<${tag}${written.join("")}></${tag}>`;
}

const symbolText = ([name, drawing]: [string, IconNode]) =>
  `<symbol id="i-${name}" viewBox="0 0 24 24">${drawing.map(elementText).join("")}</symbol>`;

let content: string | undefined;

/** Written as the browser writes it back, so that a sprite in the page can be compared with it. */
function spriteContent(): string {
  content ??= [
    ...Object.entries(iconDrawings),
    ...Object.entries(fileDrawings).map(([kind, drawing]): [string, IconNode] => [
      `file-${kind}`,
      drawing,
    ]),
  ]
    .map(symbolText)
    .join("");
  return content;
}

function newSprite(page: Document): Element {
  const sprite = page.createElementNS("http://www.w3.org/2000/svg", "svg");
  sprite.id = spriteId;
  for (const [name, value] of Object.entries({
    "aria-hidden": "true",
    focusable: "false",
    width: "0",
    height: "0",
  })) {
    sprite.setAttribute(name, value);
  }
  // Without `display: none`, which would also hide what the symbols refer to.
  sprite.style.position = "absolute";
  page.body.prepend(sprite);
  return sprite;
}

let installed: Element | undefined;

/** Puts the drawings into the page, once. Cheap enough for every icon to call. */
export function IconSprite(page: Document | undefined = globalThis.document): void {
  if (installed?.isConnected && installed.ownerDocument === page) return;
  if (!page?.body) return;
  installed = page.getElementById(spriteId) ?? newSprite(page);
  if (installed.innerHTML !== spriteContent()) installed.innerHTML = spriteContent();
}
