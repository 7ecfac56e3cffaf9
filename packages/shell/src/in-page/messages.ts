import type { ContextMenuRequest, FrameFailure, NamedFrame } from "../desktop-shell.ts";
import type { FileAddress } from "../file-answer.ts";
import type { LayerMessage } from "../page-layer.ts";
import type { KeyPress } from "./overlay/menu-keys.ts";

/** Positional values in JSON, which knows no `undefined`: `absent` tells where one stood. */
export interface PackedValues {
  values: unknown[];
  absent?: number[];
}

/** In pixels of the page. */
export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface TitleBar {
  /** Where the window can be taken, and what lies there that is used instead. */
  drag: Box[];
  used: Box[];
  /** Of the page, for the edge that the browser draws around it. */
  color: string;
}

/** From the page's scripts to the main process. */
export type FromPage =
  | { kind: "call"; id: number; channel: string; args: PackedValues }
  | { kind: "post"; channel: string; args: PackedValues }
  /** The page halts, and goes on when it knows the path of the file that it halted with. */
  | { kind: "file-path" }
  /** A file may come into the page soon, or none is expected any more. */
  | { kind: "files-expected"; expected: boolean }
  /** The first message of every page: it proves with the token that a blocking call is its own. */
  | { kind: "opened"; token: string }
  | { kind: "title"; title: string }
  /** The page has given the focus to something, but another page of the window has the keyboard. */
  | { kind: "keyboard-wanted" }
  | { kind: "title-bar"; bar: TitleBar }
  | { kind: "layer"; message: LayerMessage }
  | { kind: "layer-answer"; id: number; outcome: Outcome }
  | FromAnyFrame;

/** The body of the request that a page stands still for, until it is answered with an `Outcome`. */
export interface BlockingCall {
  token: string;
  channel: string;
  args: PackedValues;
}

/** Where it goes, on the page's own origin. */
export const blockingCallPath = "/-/call";

/** The status of an answer that no message can hold. */
export const tooLarge = 413;

/** What the frames in a page may tell, too. */
export type FromAnyFrame =
  | { kind: "context-menu"; request: ContextMenuRequest }
  | { kind: "window-requested"; address: string; frame?: NamedFrame }
  | { kind: "frame-failed"; failure: FrameFailure }
  /** The user pressed keys that may be an item's of the application menu, and no script wants them. */
  | { kind: "keys"; press: KeyPress }
  /** The focus came, or it went or moved between the frames. */
  | { kind: "focus-changed"; focused: boolean }
  /** Escape was pressed in a frame; there it has its effect as well. */
  | { kind: "escape" }
  | { kind: "leaving"; address: string };

export const kindsFromAnyFrame: readonly string[] = [
  "context-menu",
  "window-requested",
  "frame-failed",
  "keys",
  "focus-changed",
  "escape",
];

export type Outcome = { value?: unknown } | { error: string };

/**
 * From the main process to the page's bridge. Where an answer has `places`, as many texts came before
 * it that belong there: into a field of the value, or in the place of the value itself.
 */
export type ToBridge =
  | { kind: "answer"; id: number; outcome: Outcome; places?: (string | null)[] }
  | { kind: "event"; channel: string; payload: PackedValues };

/** From the main process to the layer. With an `id` it wants to be answered. */
export interface ToLayer {
  id?: number;
  message: LayerMessage;
}

/** What the page's bridge is told about the program. */
export interface BridgeFacts {
  arguments: readonly string[];
  platform: string;
  /** Pages of other origins get no bridge. */
  origins: readonly string[];
}

/** An input element, as far as it matters here. */
export interface FileInput {
  files: ArrayLike<File> | null;
}

/** What the page makes of a file that it was handed. */
export interface FileForm {
  type: string;
  address: FileAddress;
}

/** What the main process calls in the isolated world, under the global `shellLine`. */
export interface ShellLine {
  bridge(json: string): void;
  layer(json: string): void;
  /** What was too long for a message, in pieces; messages behind it wait until it is here. */
  fetched(receiver: "bridge" | "layer", paths: readonly string[]): void;
  /** Where the browser puts the files of an answer. */
  fileInput(): FileInput;
  /**
   * An answer to the bridge with the addresses of files, which holds up nothing behind it. Resolves
   * when the files are read.
   */
  answerWithFiles(json: string, input: FileInput, forms: readonly FileForm[]): Promise<void>;
  /**
   * The window has no title bar of the system's: the page is marked with `data-titlebar`. Without one,
   * such as in full screen, none of its upper edge is taken. The edge is what the browser draws over it.
   */
  setTitleBar(bar: { shown: boolean; edge: number }): void;
  /** Whether the browser shall ask the main process before it leaves the page or closes it. */
  askBeforeLeaving(ask: boolean): void;
}
