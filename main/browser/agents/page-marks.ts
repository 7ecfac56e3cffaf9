import { firstQuad } from "./page-input.ts";
import type { Send } from "./page-reader.ts";
import type { PageReferences } from "./page-references.ts";

const mostMarks = 60;

/** Draws the references above their controls. Page code neither sees nor reaches them. */
export async function marksScript(
  send: Send,
  references: PageReferences,
  id: string,
): Promise<string> {
  const marked = references.all.slice(0, mostMarks).map(async ([name, { backendNodeId }]) => {
    const quad = await firstQuad(send, backendNodeId);
    if (!quad) return [];
    const xs = quad.filter((_side, index) => index % 2 === 0);
    const ys = quad.filter((_side, index) => index % 2 === 1);
    const [x, y] = [Math.min(...xs), Math.min(...ys)];
    return [{ name, x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y }];
  });
  const marks = (await Promise.all(marked)).flat();
  return `((marks, id) => {
    const host = document.createElement("div");
    host.id = id;
    host.style.cssText = "all: initial; position: fixed; inset: 0; pointer-events: none; z-index: 2147483647";
    const root = host.attachShadow({ mode: "closed" });
    for (const { name, x, y, width, height } of marks) {
      if (width < 1 || height < 1 || x >= innerWidth || y >= innerHeight || x + width <= 0 || y + height <= 0) continue;
      const box = document.createElement("div");
      box.style.cssText = "position: fixed; box-sizing: border-box; border: 1px solid #dc323c; left: " + x + "px; top: " +
        y + "px; width: " + width + "px; height: " + height + "px";
      const label = document.createElement("span");
      label.textContent = name;
      label.style.cssText = "position: absolute; inset: 0 auto auto 0; color: #fff; background: #b91c2b; font: 11px system-ui";
      box.append(label);
      root.append(box);
    }
    document.documentElement.append(host);
  })(${JSON.stringify(marks)}, ${JSON.stringify(id)})`;
}

export const withoutMarks = (id: string): string =>
  `document.getElementById(${JSON.stringify(id)})?.remove()`;
