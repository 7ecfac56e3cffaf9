export type ReplacedTool = "codex" | "claude";

/** Tools of the user's that the program is updating. Nobody starts one meanwhile: half of it may be missing. */
export class ToolReplacements {
  readonly #running = new Map<ReplacedTool, Promise<void>>();
  readonly #ends = new Map<ReplacedTool, () => void>();

  begin(tool: ReplacedTool): void {
    if (this.#running.has(tool)) return;
    const ended = new Promise<void>((end) => this.#ends.set(tool, end));
    this.#running.set(tool, ended);
  }

  end(tool: ReplacedTool): void {
    this.#ends.get(tool)?.();
    this.#running.delete(tool);
  }

  /** Settles when the tool can be started again; nothing when it can be at once. */
  ended(tool: ReplacedTool): Promise<void> | undefined {
    return this.#running.get(tool);
  }
}
