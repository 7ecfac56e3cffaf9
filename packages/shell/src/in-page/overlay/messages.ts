import type { CoveredArea } from "../host/messages.ts";
import type { FileFilter } from "../../desktop-shell.ts";
import type { LayerWords } from "./labels.ts";
import type { KeyPress } from "./menu-keys.ts";

/**
 * What the main process and the layer script tell each other: JSON records, known by their `type`.
 * An answer of `null` means that the user closed the menu or dialog without choosing.
 */

/** A key with its modifiers. `key` is `KeyboardEvent.key` in lower case, without Shift's effect. */
export interface KeyChord {
  key: string;
  control: boolean;
  shift: boolean;
  alt: boolean;
  meta: boolean;
}

/** The accelerator of an item that can be used. */
export interface MenuKey extends KeyChord {
  item: number;
}

export type MenuEntry = "separator" | MenuCommand;

export interface MenuCommand {
  id: number;
  label: string;
  /** The accelerator as the user reads it. */
  keys?: string;
  enabled: boolean;
  checked?: boolean;
  submenu?: readonly MenuEntry[];
}

export interface ApplicationMenuMessage {
  type: "application-menu";
  words: LayerWords;
  items: readonly MenuEntry[];
  keys: readonly MenuKey[];
  /** Whether a tap on Alt opens the menu bar. */
  opensWithAlt: boolean;
}

/** What was pressed in a frame of the page, which the script doesn't hear. */
export interface KeysMessage {
  type: "keys";
  press: KeyPress;
}

/** Answered with the id of the item. */
export interface PopUpMenuRequest {
  type: "pop-up-menu";
  words: LayerWords;
  items: readonly MenuEntry[];
  /** Where the pointer was last, if absent. */
  at?: { x: number; y: number };
  name?: string;
}

interface DialogRequest {
  words: LayerWords;
  /** The window is there for this dialog alone. */
  alone: boolean;
}

/** Answered with the index of the button. */
export interface MessageBoxRequest extends DialogRequest {
  type: "message-box";
  kind: "none" | "info" | "warning" | "error" | "question";
  title?: string;
  message: string;
  detail?: string;
  buttons: readonly string[];
  defaultButton: number;
}

export interface AboutRequest extends DialogRequest {
  type: "about";
  name: string;
  version: string;
  credits?: string;
}

/** Answered with a `ChosenPaths`. */
export interface ChooserRequest extends DialogRequest {
  type: "chooser";
  /** Goes back with everything that the chooser asks about files. */
  chooser: number;
  purpose: "files" | "folders" | "save";
  title: string;
  message?: string;
  several: boolean;
  mayCreateFolder: boolean;
  filters: readonly FileFilter[];
  places: readonly Place[];
  folder: FolderListing;
  /** What is selected, or proposed as the name, at first. */
  name?: string;
}

export interface ChosenPaths {
  folder: string;
  /** Names in the folder; none means the folder itself. */
  names: readonly string[];
}

export interface Place {
  label: "home" | "desktop" | "documents" | "downloads" | "computer";
  path: string;
  /** Shown in place of the label. */
  name?: string;
}

export type FolderProblem = "forbidden" | "missing" | "unavailable";

export interface FolderListing {
  path: string;
  /** From the root to the folder itself. */
  steps: readonly { name: string; path: string }[];
  entries: readonly FolderEntry[];
  problem?: FolderProblem;
}

export interface FolderEntry {
  name: string;
  folder: boolean;
  /** In milliseconds since 1970. */
  modified?: number;
}

export interface SaveTarget {
  folder: string;
  name: string;
  /** What has the name already. */
  taken?: "file" | "folder";
  problem?: FolderProblem;
}

export type CreateProblem = "taken" | "invalidName" | "forbidden" | "notCreated";

/** What a chooser asks the main process. */
export interface FileQuestions {
  /** Lists a folder, or `entry` in it. */
  list(folder: string, entry?: string): Promise<FolderListing>;
  createFolder(folder: string, name: string): Promise<CreateProblem | null>;
  /** Says what saving under a name that the user typed would mean. */
  saveTarget(folder: string, name: string, extension?: string): Promise<SaveTarget>;
}

export interface FileQuestionMessage {
  type: "file-question";
  chooser: number;
  question: number;
  method: keyof FileQuestions;
  args: readonly string[];
}

export interface FileAnswerMessage {
  type: "file-answer";
  question: number;
  value: unknown;
}

export interface MenuCommandMessage {
  type: "menu-command";
  item: number;
}

/** Comes before the item that was chosen. */
export interface MenuClosedMessage {
  type: "menu-closed";
}

/** The first message of every page: it knows no menu yet. */
export interface ReadyMessage {
  type: "ready";
}

export type ToScript =
  | ApplicationMenuMessage
  | KeysMessage
  | PopUpMenuRequest
  | MessageBoxRequest
  | AboutRequest
  | ChooserRequest
  | FileAnswerMessage;

/** Where the layer hides what lies below: a page of the web must not show through it. */
export interface CoveredMessage {
  type: "covered";
  areas: CoveredArea[];
}

export type FromScript =
  ReadyMessage | MenuCommandMessage | MenuClosedMessage | FileQuestionMessage | CoveredMessage;
