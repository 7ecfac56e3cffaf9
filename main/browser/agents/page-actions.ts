import type { PageAction } from "./browser-tools.ts";
import {
  callOn,
  click,
  moveTo,
  pointOf,
  type Point,
  pressKey,
  replaceText,
  turnWheel,
} from "./page-input.ts";
import type { Send } from "./page-reader.ts";
import type { PageControl, PageReferences } from "./page-references.ts";

export interface PageToUse {
  send: Send;
  references: PageReferences;
  /** The agent has seen a picture of this document, and knows where things are. */
  hasScreenshot: boolean;
  wait: (milliseconds: number) => Promise<void>;
}

const textFields = new Set(["textbox", "searchbox", "spinbutton", "combobox"]);
const mostOptions = 200;

/** Gives "password" when it has left a field to the user. */
export async function act(page: PageToUse, action: PageAction): Promise<"password" | undefined> {
  const { send, references } = page;
  switch (action.action) {
    case "wait":
      await page.wait(action.milliseconds);
      break;
    case "press":
      if (action.ref) await click(send, await pointOf(send, references.get(action.ref)));
      await pressKey(send, action.key);
      break;
    case "click":
      await click(send, await placeOf(page, action));
      break;
    case "hover":
      await moveTo(send, await placeOf(page, action));
      break;
    case "scroll":
      await turnWheel(send, await placeOf(page, action), action.deltaX, action.deltaY);
      break;
    case "fill":
      return fill(page, references.get(action.ref), action.text);
    case "select":
      await select(send, references.get(action.ref), action.value);
      break;
  }
  return undefined;
}

function placeOf(
  { send, references, hasScreenshot }: PageToUse,
  { ref, x, y }: { ref?: string | undefined } & { [side in keyof Point]?: number | undefined },
): Promise<Point> | Point {
  if (ref) return pointOf(send, references.get(ref));
  if (!hasScreenshot) {
    throw new Error("Coordinate fallback requires a screenshot of this document.");
  }
  if (x === undefined || y === undefined) {
    throw new Error("Supply a page reference or screenshot coordinates.");
  }
  return { x, y };
}

async function fill({ send }: PageToUse, control: PageControl, text: string) {
  const isPassword = await callOn<boolean>(
    send,
    control,
    `function () { return this.type === "password" || /password/.test(this.autocomplete ?? ""); }`,
  );
  if (isPassword) return "password";
  if (!textFields.has(control.role)) throw new Error("This reference is not a text field.");
  await click(send, await pointOf(send, control));
  await replaceText(send, text);
  return undefined;
}

/** As a hand would: the option's text is typed, and the page hears of it. */
async function select(send: Send, control: PageControl, value: string): Promise<void> {
  const option = await callOn<{ index: number; text: string } | null>(
    send,
    control,
    `function (value, most) {
      if (this.localName !== "select") return null;
      const index = [...this.options].findIndex((option) => !option.matches(":disabled") &&
        (option.value === value || option.text === value));
      return index < 0 || index > most ? null : { index, text: this.options[index].text };
    }`,
    value,
    mostOptions,
  );
  if (!option) {
    throw new Error(
      "Select an enabled native option from the current page. Custom menus use click references.",
    );
  }
  await send("DOM.focus", { backendNodeId: control.backendNodeId });
  for (const text of option.text) await send("Input.dispatchKeyEvent", { type: "char", text });
  await pressKey(send, "Tab");
  const chosen = await callOn<number>(send, control, "function () { return this.selectedIndex; }");
  if (chosen !== option.index) {
    throw new Error("The native select did not accept that option. Use its current page controls.");
  }
}
