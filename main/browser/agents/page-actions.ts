import type { PageAction } from "./browser-tools.ts";
import {
  callOn,
  click,
  hover,
  isCharacter,
  moveTo,
  type Point,
  pressKey,
  replaceScript,
  writeScript,
  turnWheel,
} from "./page-input.ts";
import type { Send } from "./page-reader.ts";
import type { PageControl, PageReferences } from "./page-references.ts";
import { isSecret, type PageUse, useScript } from "./page-risk.ts";

export interface PageToUse {
  send: Send;
  /** Runs a script where page code sees nothing of it. */
  run: (script: string) => Promise<unknown>;
  references: PageReferences;
  /** The agent has seen a picture of this document, and knows where things are. */
  hasScreenshot: boolean;
  wait: (milliseconds: number) => Promise<void>;
}

const textFields = new Set(["textbox", "searchbox", "spinbutton", "combobox"]);
const mostOptions = 200;

/** What fields take that are no plain text, as HTML writes it. */
const examples: Readonly<Record<string, string>> = {
  date: "2027-01-31",
  time: "18:30",
  "datetime-local": "2027-01-31T18:30",
  month: "2027-01",
  week: "2027-W05",
  color: "#2b5fd9",
  range: "50",
};

/** The kind of such a field, for one of its parts, too: a date has three. */
const kindScript = `function () {
  const { host } = this.getRootNode();
  const field = host?.localName === "input" ? host : this;
  return { kind: field.localName === "input" ? field.type : "", isPart: field !== this };
}`;

const setScript = `function (value) {
  if (this.disabled || this.readOnly) return "";
  this.value = value;
  for (const type of ["input", "change"]) this.dispatchEvent(new Event(type, { bubbles: true }));
  return this.value;
}`;

/** Gives "password" when it has left a field to the user. */
export async function act(
  page: PageToUse,
  action: PageAction,
  /** Where the mouse is. */
  point?: Point,
): Promise<"password" | undefined> {
  const { send, references } = page;
  switch (action.action) {
    case "wait":
      await page.wait(action.milliseconds);
      break;
    case "press":
      if (point) await click(send, point);
      if (isCharacter(action.key)) {
        const { isSecret: isPassword, writes } = await useOfKeys(page);
        if (isPassword) return "password";
        // Parts of dates, say, take nothing but real keys.
        if (writes && (await page.run(writeScript(action.key)))) break;
      }
      await pressKey(send, action.key);
      break;
    case "click":
      if (point) await click(send, point);
      break;
    case "scroll":
      if (point) await turnWheel(send, point, action.deltaX, action.deltaY);
      break;
    case "fill":
      return fill(page, references.get(action.ref), action.text);
    case "select":
      await select(send, references.get(action.ref), action.value);
      break;
  }
  return undefined;
}

/** Brings the mouse to what the action is for. Keys alone, and what goes to a field, need none. */
export async function pointAt(page: PageToUse, action: PageAction): Promise<Point | undefined> {
  const { send, references, hasScreenshot } = page;
  const { action: kind } = action;
  if (kind === "wait" || kind === "fill" || kind === "select") return undefined;
  if (action.ref) return hover(send, references.get(action.ref));
  if (kind === "press") return undefined;
  if (!hasScreenshot) {
    throw new Error("Coordinate fallback requires a screenshot of this document.");
  }
  const { x, y } = action;
  if (x === undefined || y === undefined) {
    throw new Error("Supply a page reference or screenshot coordinates.");
  }
  await moveTo(send, { x, y });
  return { x, y };
}

/** What a click at the point would use. */
export const useAt = ({ send, run }: PageToUse, { x, y }: Point, control?: PageControl) =>
  control
    ? callOn<PageUse>(send, control, useScript, x, y)
    : (run(`(${useScript})(${x}, ${y})`) as Promise<PageUse>);

/** What keys go to. */
export const useOfKeys = ({ run }: PageToUse) => run(`(${useScript})()`) as Promise<PageUse>;

async function fill(page: PageToUse, control: PageControl, text: string) {
  const { send } = page;
  const isPassword = await callOn<boolean>(
    send,
    control,
    `function () { return ${isSecret}(this); }`,
  );
  if (isPassword) return "password";
  const { kind, isPart } = await callOn<{ kind: string; isPart: boolean }>(
    send,
    control,
    kindScript,
  );
  const example = examples[kind];
  if (example && !isPart) {
    const value = await callOn<string>(send, control, setScript, text);
    if (value === "" && text !== "")
      throw new Error(`This field takes a value such as ${example}.`);
    return undefined;
  }
  if (!textFields.has(control.role)) throw new Error("This reference is not a text field.");
  await click(send, await hover(send, control));
  // Some fields turn into one for a password under the hand, or hand over to one.
  if ((await useOfKeys(page)).isSecret) return "password";
  if (isPart) {
    for (const key of text) await pressKey(send, key);
    return undefined;
  }
  await page.run(replaceScript(text));
  const isEmpty = await callOn<boolean>(send, control, `function () { return this.value === "" }`);
  if (isEmpty && text !== "") throw new Error("The field has not taken the text: it is empty.");
  return undefined;
}

async function select(send: Send, control: PageControl, value: string): Promise<void> {
  const chosen = await callOn<boolean | null>(
    send,
    control,
    `function (value, most) {
      if (this.localName !== "select") return null;
      const index = [...this.options].findIndex((option) => !option.matches(":disabled") &&
        (option.value === value || option.text === value));
      if (index < 0 || index > most) return null;
      this.selectedIndex = index;
      for (const type of ["input", "change"]) this.dispatchEvent(new Event(type, { bubbles: true }));
      return this.selectedIndex === index;
    }`,
    value,
    mostOptions,
  );
  if (chosen === null) {
    throw new Error(
      "Select an enabled native option from the current page. Custom menus use click references.",
    );
  }
  if (!chosen) {
    throw new Error("The native select did not accept that option. Use its current page controls.");
  }
}
