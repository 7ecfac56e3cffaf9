import { button, element } from "./element.ts";
import type { FolderListing } from "./messages.ts";

interface Options {
  label: string;
  onStep: (path: string) => void;
  onTyped: (path: string) => void;
  /** Called when Enter or Escape closed the field, which had the focus. */
  onClosed: () => void;
}

/** Where a chooser stands: the steps to its folder, or a field in which a path is typed. */
export class PathBar {
  readonly element: HTMLElement;
  readonly #options: Options;
  readonly #steps = element("div", { class: "steps" });
  readonly #field: HTMLInputElement;
  #path = "";

  constructor(options: Options) {
    this.#options = options;
    const { label } = options;
    this.#field = element("input", {
      type: "text",
      dir: "ltr",
      spellcheck: "false",
      "aria-label": label,
      hidden: true,
    });
    this.#field.addEventListener("keydown", (event) => {
      if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
      event.preventDefault();
      this.#close();
      options.onClosed();
      const path = this.#field.value.trim();
      if (event.key === "Enter" && path) options.onTyped(path);
    });
    this.#field.addEventListener("blur", () => {
      // Whoever goes to another window to copy a path comes back to the field.
      if (this.#field.ownerDocument.activeElement !== this.#field) this.#close();
    });
    this.element = element("nav", { class: "path", "aria-label": label }, this.#steps, this.#field);
    this.element.addEventListener("click", ({ target }) => {
      if (target !== this.#steps) return;
      this.write(this.#path);
      this.#field.select();
    });
  }

  show({ path, steps }: FolderListing): void {
    this.#path = path;
    const buttons = steps.map((step) =>
      button(step.name, { "aria-current": step.path === path && "location" }, () => {
        this.#options.onStep(step.path);
      }),
    );
    this.#steps.replaceChildren(...buttons);
    buttons.at(-1)?.scrollIntoView();
  }

  /** Opens the field with a path, or the beginning of one, in it. */
  write(path: string): void {
    this.#steps.hidden = true;
    this.#field.hidden = false;
    this.#field.value = path;
    this.#field.focus();
  }

  #close(): void {
    this.#steps.hidden = false;
    this.#field.hidden = true;
  }
}
