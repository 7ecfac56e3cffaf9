import type { WebKey } from "../../views.ts";
import type { KeyPress } from "../overlay/menu-keys.ts";
import type { TitleBar } from "../messages.ts";

/** In the window, from the upper left corner of the program's page. */
export interface Area {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Something that lies above a page of the web. */
export interface CoveredArea extends Area {
  /** Of its corners. */
  radius?: number | undefined;
}

/** What lies in a frame: the program's page, a page of the web, or a pop-up of such a page. */
export type FrameKind = "program" | "tab" | "popup";

export interface FramePlace {
  state: "shown" | "working" | "asleep";
  /** With the radius of its lower corners. */
  bounds: CoveredArea;
  /** What of the program's page lies above it, such as an open menu. */
  covered: readonly CoveredArea[];
}

/** What a frame's element can do. */
export type FrameAct =
  | { name: "reload" | "stop" | "back" | "forward" }
  | { name: "setZoom"; value: number }
  | { name: "setAudioMuted"; value: boolean };

export interface NewFrame {
  kind: FrameKind;
  partition: string;
  /** What its pages store goes with them. */
  leavesNothing?: boolean;
  /** Of a pop-up: the window that its opener wanted, and how large its panel is. */
  question?: number;
  size?: { width: number; height: number };
  /** The frame whose page has opened a pop-up: both are shown together. */
  opener?: number;
}

/** What the main process calls in the host page, under the global `host`. */
export interface HostCalls {
  /** The new frame shows an empty page. A pop-up takes the window that the question was about. */
  add(id: number, options: NewFrame): void;
  remove(id: number): void;
  act(id: number, act: FrameAct): void;
  /** To the page, or to what it asks. */
  bringKeys(id: number): void;
  /** Draws what the page asks above it. Without a name the page's host asks. */
  showQuestion(id: number, asker?: string): void;
  /** Whether all that the page asks is answered with no. */
  silence(id: number, isSilent: boolean): void;
  /** The page has crashed while it asked. */
  forgetQuestion(id: number): void;
  /** Another document is about to come into the frame, and takes no keys before it is drawn. */
  keepKeys(id: number): void;
  /** The document can take them now. */
  returnKeys(id: number): void;
  place(id: number, place: FramePlace): void;
  /** What of the program's page the shell's own menus and dialogs lie on. */
  cover(areas: readonly CoveredArea[]): void;
  /** How large the program's page draws what it measures. */
  setScale(scale: number): void;
  setBackground(id: number, color: string): void;
  /** Of a pop-up: users must see where they sign in. */
  setAddress(id: number, address: string): void;
  /** To a question of a page. Without an answer it's no. */
  answer(question: number, yes: boolean, text?: string): void;
  /** Removes what the page of an origin, or all of them, have stored. */
  clear(id: number): Promise<void>;
  /** Under it the system knows the window. */
  setTitle(title: string): void;
  /** The colour of the window where no frame lies, and of its edge. */
  setGround(color: string): void;
  setTitleBar(bar: TitleBar): void;
  setWords(words: HostWords): void;
}

/** The few texts of the host page. */
export interface HostWords {
  language: string;
  rightToLeft: boolean;
  ok: string;
  cancel: string;
  close: string;
}

export interface WindowQuestion {
  type: "window";
  frame: number;
  question: number;
  address: string;
  /** As the browser tells it, such as "new_background_tab". */
  disposition: string;
  width: number;
  height: number;
}

export interface PageDialog {
  type: "dialog";
  frame: number;
  question: number;
  kind: "alert" | "confirm" | "prompt";
  message: string;
  /** What a prompt begins with. */
  suggestion: string;
}

export interface PermissionQuestion {
  type: "permission";
  frame: number;
  question: number;
  permission: string;
  origin: string;
}

/** What the host page tells of its own accord. */
export type FromHost =
  | { type: "ready" }
  /** The window may have another size or state by now. */
  | { type: "changed" }
  /** What the browser draws over the pages' edge, in pixels; nothing where the window is maximised. */
  | { type: "edge"; edge: number }
  | { type: "audible"; frame: number; audible: boolean }
  | { type: "load-failed"; frame: number; code: number; address: string }
  /** The user came into the page by the Tab key, or into its question. */
  | { type: "entered"; frame: number }
  | PageDialog
  /** The user's answer. The page gets it when it is given back. */
  | { type: "answered"; frame: number; question: number; yes: boolean; text?: string | undefined }
  /** The user pressed it while the frame had no document for it. */
  | { type: "key"; frame: number; key: WebKey; press: KeyPress }
  /** The user closes a pop-up, or its page does. */
  | { type: "closed"; frame: number }
  | WindowQuestion
  | PermissionQuestion;
