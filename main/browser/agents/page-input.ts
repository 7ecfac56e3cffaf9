import type { Send } from "./page-reader.ts";
import type { PageControl } from "./page-references.ts";

export interface Point {
  x: number;
  y: number;
}

const modifiers: Readonly<Record<string, number>> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };
const keyCodes: Readonly<Record<string, number>> = {
  Enter: 13,
  Tab: 9,
  Escape: 27,
  Backspace: 8,
  Delete: 46,
  ArrowUp: 38,
  ArrowDown: 40,
  ArrowLeft: 37,
  ArrowRight: 39,
  Home: 36,
  End: 35,
  Space: 32,
};

/** Calls a function on the element, in a world in which the page can't change what elements tell. */
export async function callOn<Result>(
  send: Send,
  { backendNodeId }: Pick<PageControl, "backendNodeId">,
  script: string,
  ...args: unknown[]
): Promise<Result> {
  const { frameTree } = await send<{ frameTree: { frame: { id: string } } }>("Page.getFrameTree");
  const { executionContextId } = await send<{ executionContextId: number }>(
    "Page.createIsolatedWorld",
    { frameId: frameTree.frame.id, worldName: "page-input" },
  );
  const { object } = await send<{ object: { objectId: string } }>("DOM.resolveNode", {
    backendNodeId,
    executionContextId,
  });
  const { objectId } = object;
  try {
    const { result, exceptionDetails } = await send<{
      result: { value: Result };
      exceptionDetails?: unknown;
    }>("Runtime.callFunctionOn", {
      objectId,
      functionDeclaration: script,
      arguments: args.map((value) => ({ value })),
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error("This page control can’t be used.");
    return result.value;
  } finally {
    await send("Runtime.releaseObject", { objectId }).catch(() => {});
  }
}

/** The middle of the control, scrolled into view. Fails when something else would be hit there. */
async function pointOf(send: Send, control: PageControl): Promise<Point> {
  const { backendNodeId } = control;
  await send("DOM.scrollIntoViewIfNeeded", { backendNodeId }).catch(() => {});
  const quad = await firstQuad(send, backendNodeId);
  if (!quad) throw new Error("This page control is not visible.");
  const point = centreOf(quad);
  const hit = await send<{ backendNodeId: number }>("DOM.getNodeForLocation", {
    x: Math.round(point.x),
    y: Math.round(point.y),
    includeUserAgentShadowDOM: true,
  }).catch(() => undefined);
  if (hit?.backendNodeId !== backendNodeId && !(await isOnTop(send, control, point))) {
    throw new Error("This page control is covered. Request a fresh snapshot.");
  }
  return point;
}

type Quad = readonly [number, number, number, number, number, number, number, number];

export async function firstQuad(send: Send, backendNodeId: number): Promise<Quad | undefined> {
  const answer = send<{ quads: Quad[] }>("DOM.getContentQuads", { backendNodeId });
  const { quads } = await answer.catch(() => ({ quads: [] as Quad[] }));
  return quads.find(([x1, y1, x2, , , y3]) => Math.abs((x2 - x1) * (y3 - y1)) > 1);
}

const centreOf = ([x1, y1, x2, y2, x3, y3, x4, y4]: Quad): Point => ({
  x: (x1 + x2 + x3 + x4) / 4,
  y: (y1 + y2 + y3 + y4) / 4,
});

/** Also within the element, or in a component that shows it. */
const isOnTop = (send: Send, control: PageControl, { x, y }: Point) =>
  callOn<boolean>(
    send,
    control,
    `function (x, y) {
      let hit = this.getRootNode().elementFromPoint(x, y);
      while (hit && hit !== this) hit = hit.parentNode ?? hit.host;
      return hit === this;
    }`,
    x,
    y,
  );

/** Brings the mouse there. Some pages change as soon as it comes: what is under it then counts. */
export async function hover(send: Send, control: PageControl): Promise<Point> {
  await moveTo(send, await pointOf(send, control));
  return pointOf(send, control);
}

/** Where the mouse is already. */
export async function click(send: Send, point: Point): Promise<void> {
  const button = { ...point, button: "left", clickCount: 1 };
  await send("Input.dispatchMouseEvent", { type: "mousePressed", ...button });
  await send("Input.dispatchMouseEvent", { type: "mouseReleased", ...button });
}

export const moveTo = (send: Send, point: Point) =>
  send("Input.dispatchMouseEvent", { type: "mouseMoved", ...point });

export const turnWheel = (send: Send, point: Point, deltaX: number, deltaY: number) =>
  send("Input.dispatchMouseEvent", { type: "mouseWheel", ...point, deltaX, deltaY });

/** Such as "a": it writes something. */
export const isCharacter = (key: string): boolean => key.length === 1;

/** Such as "Enter" or "Control+Shift+a". */
export async function pressKey(send: Send, keys: string): Promise<void> {
  const parts = keys === "+" ? ["+"] : keys.split("+");
  const name = parts.pop() ?? "";
  let held = 0;
  for (const modifier of parts) {
    const bit = modifiers[modifier];
    if (!bit) throw new Error("Unsupported keyboard modifier.");
    held |= bit;
  }
  const windowsVirtualKeyCode = isCharacter(name)
    ? name.toUpperCase().charCodeAt(0)
    : Object.hasOwn(keyCodes, name)
      ? keyCodes[name]
      : undefined;
  if (windowsVirtualKeyCode === undefined) throw new Error("Unsupported keyboard key.");
  const key = name === "Space" ? " " : name;
  const writes = (held & ~8) === 0;
  const text = !writes ? undefined : name === "Enter" ? "\r" : key.length === 1 ? key : undefined;
  const press = { key, windowsVirtualKeyCode, modifiers: held };
  await send("Input.dispatchKeyEvent", {
    type: text === undefined ? "rawKeyDown" : "keyDown",
    code: name,
    ...press,
    ...(text !== undefined && { text, unmodifiedText: text }),
  });
  await send("Input.dispatchKeyEvent", { type: "keyUp", ...press });
}

/**
 * Runs in the page, and writes into the field with the focus. Keys would go to whatever the user writes in meanwhile.
 */
export const writeScript = (text: string): string =>
  `document.execCommand("insertText", false, ${JSON.stringify(text)})`;

/** The same, over all that is there. */
export const replaceScript = (text: string): string =>
  `document.execCommand("selectAll"); ${text === "" ? 'document.execCommand("delete")' : writeScript(text)}`;
