/** A control of the page, as the agent has read it. */
export interface PageControl {
  /** The browser's number for its node. */
  backendNodeId: number;
  role: string;
  name: string;
  disabled: boolean;
}

/** How an agent calls the controls of a page. A name is never used for another control again. */
export class PageReferences {
  #next = 1;
  readonly #names = new Map<number, string>();
  #controls: ReadonlyMap<string, PageControl> = new Map();

  /** Another document is there. */
  forget(): void {
    this.#names.clear();
    this.#controls = new Map();
  }

  nameOf(backendNodeId: number): string {
    let name = this.#names.get(backendNodeId);
    if (!name) this.#names.set(backendNodeId, (name = `@e${this.#next++}`));
    return name;
  }

  /** Only what the agent has read last can be used. */
  replace(controls: ReadonlyMap<string, PageControl>): void {
    this.#controls = controls;
  }

  get all(): readonly (readonly [string, PageControl])[] {
    return [...this.#controls];
  }

  get(name: string): PageControl {
    const control = this.#controls.get(name);
    if (!control) {
      throw new Error("Unknown or stale browser reference. Request a fresh snapshot.");
    }
    if (control.disabled) throw new Error("This page control is disabled.");
    return control;
  }
}
