import type { Area, BrowserWindow } from "./chrome-api.ts";

/** What the main process asks of the companion's worker. */
export interface WorkerCalls {
  /** Says that it is ready. */
  greet(): void;
  openWindow(options: Partial<Area> & { url: string }): Promise<BrowserWindow>;
  focusWindow(id: number): Promise<unknown>;
  notify(id: string, options: Record<string, unknown>): Promise<unknown>;
  clearNotification(id: string): Promise<unknown>;
  keepAwake(awake: boolean): void;
}

/** What it asks of the companion's hidden page. Images go there in base64. */
export interface PageCalls {
  /** Says that it is ready. */
  greet(): void;
  readText(): Promise<string>;
  readHtml(): Promise<string>;
  writeText(text: string): Promise<void>;
  writeImage(png: string): Promise<void>;
}

/** What it asks for an image, which comes back as PNG. */
export interface ImageCalls {
  readImage(): Promise<Blob | undefined>;
  /** Nothing where it is no image. */
  toPng(image: string): Promise<Blob | undefined>;
}

/** What the companion tells of its own accord. */
export type CompanionEvent =
  | { type: "worker-ready"; workAreas: Area[] }
  | { type: "page-ready"; dark: boolean }
  | { type: "work-areas"; workAreas: Area[] }
  | { type: "dark"; dark: boolean }
  | { type: "window-changed"; window: BrowserWindow }
  | { type: "notification-clicked"; id: string }
  | { type: "notification-closed"; id: string };
