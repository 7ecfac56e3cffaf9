import type { ShellWindow, Unsubscribe } from "./desktop-shell.ts";

/** JSON records; `type` tells them apart. */
export interface LayerMessage {
  readonly type: string;
  readonly [key: string]: unknown;
}

/** A message that the layer answers. */
export type LayerRequest = LayerMessage;

/**
 * The line to the script that draws menus and dialogs above the page of each window.
 *
 * The script runs in a world of its own in the top frame of every page, from the start of the
 * document on, where page code can't reach it. It finds `zundraLayer` as a global (`LayerScriptSide`
 * in `in-page/layer-line.ts`). A page that is loaded again has a new script without a memory: its
 * first message tells that it needs its state.
 */
export interface PageLayer {
  /** Whether the window has a page that can be asked, now or as soon as it is loaded. */
  reaches(window: ShellWindow): boolean;
  /**
   * Resolves with what the script answers. Rejects when the page goes away before, and when the
   * script rejects.
   */
  ask(window: ShellWindow, request: LayerRequest): Promise<unknown>;
  /** Dropped when no page is there to get it. */
  tell(window: ShellWindow, message: LayerMessage): void;
  onMessage(listener: (window: ShellWindow, message: LayerMessage) => void): Unsubscribe;
}

/** Opens a small empty window, hidden, for a dialog that belongs to none. */
export type CreateHostWindow = (options: {
  title: string;
  width: number;
  height: number;
}) => Promise<ShellWindow>;
