import { button, element, icon } from "./element.ts";
import { fillName } from "./labels.ts";
import type { AboutRequest, CreateProblem, MessageBoxRequest } from "./messages.ts";
import type { Draw, Surface } from "./stage.ts";

/** What all dialogs have in common: their place, and a button that Enter presses. */
export function showDialog(
  surface: Surface<never>,
  dialog: HTMLElement,
  options: { alone: boolean; defaultButton: HTMLButtonElement | undefined },
): void {
  surface.root.classList.add(options.alone ? "alone" : "dimmed");
  surface.root.append(dialog);
  surface.onKey = (event) => {
    const focused = surface.root.ownerDocument.activeElement;
    if (event.key !== "Enter" || focused?.matches("button")) return;
    event.preventDefault();
    options.defaultButton?.click();
  };
}

export function buttonRow(...buttons: readonly HTMLElement[]): HTMLElement {
  return element("div", { class: "buttons" }, ...buttons);
}

export type MessageBox = Omit<MessageBoxRequest, "type" | "words">;

/** Answers with the index of the button. */
export function drawMessageBox(box: MessageBox): Draw<number> {
  return (surface) => {
    const { kind, title, message, detail, alone } = box;
    const buttons = box.buttons.map((text, index) => {
      const isDefault = index === box.defaultButton;
      return button(text, { class: isDefault && "default" }, () => surface.close(index));
    });
    const texts = element(
      "div",
      { class: "texts" },
      title && element("p", { id: "title" }, title),
      element("p", { id: "message" }, message),
      detail && element("p", { id: "detail" }, detail),
    );
    const dialog = element(
      "div",
      {
        role: "alertdialog",
        "aria-modal": "true",
        "aria-labelledby": title ? "title" : "message",
        "aria-describedby": [title && "message", detail && "detail"].filter(Boolean).join(" "),
        class: "dialog message-box",
      },
      kind !== "none" && icon(kind),
      texts,
      buttonRow(...buttons),
    );
    const defaultButton = buttons[box.defaultButton];
    showDialog(surface, dialog, { alone, defaultButton });
    // Long texts are scrolled with the keys, too.
    if (texts.scrollHeight > texts.clientHeight) texts.tabIndex = 0;
    (defaultButton ?? buttons[0])?.focus();
  };
}

export function drawAbout({ name, version, credits, alone }: AboutRequest): Draw<never> {
  return (surface) => {
    const { labels } = surface.words;
    const ok = button(labels.ok, { class: "default" }, () => surface.close());
    const dialog = element(
      "div",
      { role: "dialog", "aria-modal": "true", "aria-labelledby": "name", class: "dialog about" },
      element("h1", { id: "name" }, name),
      element("p", {}, fillName(labels.version, version)),
      credits && element("p", { class: "credits" }, credits),
      buttonRow(ok),
    );
    showDialog(surface, dialog, { alone, defaultButton: ok });
    ok.focus();
  };
}

/** Asks for the name of a new folder until `create` has no problem with it. */
export function drawNewFolder(
  create: (name: string) => Promise<CreateProblem | null>,
): Draw<string> {
  return (surface) => {
    const { labels } = surface.words;
    const problem = element("p", { id: "problem", role: "alert" });
    const field = element("input", {
      type: "text",
      spellcheck: "false",
      "aria-label": labels.name,
      "aria-describedby": "problem",
    });
    const tryName = async () => {
      const name = field.value.trim();
      const found = await create(name);
      if (!found) surface.close(name);
      else problem.textContent = fillName(labels[found], name);
    };
    const createButton = button(
      labels.create,
      { class: "default", disabled: true },
      () => void tryName(),
    );
    field.addEventListener("input", () => {
      problem.textContent = "";
      createButton.disabled = !field.value.trim();
    });
    const cancel = button(labels.cancel, {}, () => surface.close());
    const dialog = element(
      "div",
      { role: "dialog", "aria-modal": "true", "aria-label": labels.newFolder, class: "dialog ask" },
      element("h1", {}, labels.newFolder),
      field,
      problem,
      buttonRow(cancel, createButton),
    );
    showDialog(surface, dialog, { alone: false, defaultButton: createButton });
    field.focus();
  };
}
