/** An element of the browser that holds a page of its own, with all that a tab can do. */
export interface ControlledFrame extends HTMLElement {
  partition: string;
  src: string;
  reload(): void;
  stop(): void;
  back(): Promise<unknown>;
  forward(): Promise<unknown>;
  setZoom(factor: number): Promise<unknown>;
  setZoomMode(mode: "per-view"): Promise<unknown>;
  setAudioMuted(muted: boolean): void;
  clearData(options: { since: number }, types: Record<string, boolean>): Promise<unknown>;
}

/** The page wants a window. The browser opens none by itself. */
export interface NewWindowEvent extends Event {
  targetUrl: string;
  windowOpenDisposition: string;
  initialWidth: number;
  initialHeight: number;
  window: { attach(frame: ControlledFrame): void; discard(): void };
}

export interface PermissionEvent extends Event {
  permission: string;
  origin?: string;
  url?: string;
  request: { allow(): void; deny(): void };
}

export interface DialogEvent extends Event {
  messageType: "alert" | "confirm" | "prompt";
  messageText: string;
  defaultPromptText: string;
  url: string;
  dialog: { ok(text?: string): void; cancel(): void };
}

export interface LoadAbortEvent extends Event {
  url: string;
  isTopLevel: boolean;
  code: number;
  reason: string;
}
