/** The layer script's end of the line to the main process: `globalThis.zundraLayer`. */
export interface LayerScriptSide {
  /** Sends a JSON record with a `type` to the main process. */
  send(message: { type: string; [key: string]: unknown }): void;
  /**
   * The layer script sets this once, as it starts. What it returns, or resolves with, answers the
   * messages that the main process asked; for the others nobody looks at it.
   */
  receive: (message: { type: string; [key: string]: unknown }) => unknown;
}
