import type { FolderEntry } from "@zundra/protocol/records/files";
import type { LineRange } from "../paths/tool-paths.ts";
import type { CanvasTab, PreviewKind } from "./canvas-items.ts";

/** What an artifact or tab is, which decides how the canvas shows it. */
export type ArtifactKind =
  PreviewKind | "web" | "directory" | "project" | "side-question" | "schedule";

/** Whatever opens beside a chat: one tab. An item never changes; the next one takes its place. */
export interface CanvasItem extends CanvasTab {
  /** Its beginning tells who made it: "file:", "web:", "snippet:", "side-question:", … */
  id: string;
  kind: ArtifactKind;
  title: string;
  /** The second line: a file's name, an address, a language. */
  subtitle?: string;
  /** In lower case: of a code block, or a file's extension. */
  language?: string;
  content?: string;
  /** A web page with its own files inside; shown in place of `content`. */
  previewContent?: string;
  /** The part of the link after "#". */
  previewFragment?: string;
  dataUrl?: string;
  /** Of a spreadsheet and of a presentation. */
  sheets?: readonly unknown[];
  slides?: readonly unknown[];
  /** Bytes. */
  size?: number;
  /** When the file that was read had last changed, in milliseconds since 1970. */
  modified?: number;
  /** Only the beginning was read. */
  truncated?: boolean;
  entries?: readonly FolderEntry[];
  filePath?: string;
  chatId?: string;
  /** The turn that made it. */
  turnId?: string;
  /** What agents changed in the file. */
  diff?: string;
  isSlideDeck?: boolean;
  /** How the user wants a chart drawn. */
  chartType?: string;
  /** What the file was when it was read, or after a change, as opposed to what it is now. */
  history?: "read" | "change";
  /** Which change of the file it shows. */
  revision?: string | null;
  /** The folder from which it was opened. */
  parentDirectory?: string;
  lineRange?: LineRange;
  /** The tool item that showed an agent this image. */
  imageReadId?: string;
  loading?: boolean;
  /** Something else was shown meanwhile: the file is read again once the item is shown. */
  needsReading?: boolean;
  error?: string;

  projectRoot?: string;
  projectEntries?: readonly string[];
  /** "new-…" while nothing was asked. */
  sideQuestionId?: string;

  // Websites, as their browser tab tells
  url?: string;
  /** Where the user has gone since. */
  navigatedUrl?: string;
  browserTabId?: string;
  favicon?: string;
  webLoading?: boolean;
  webAudible?: boolean;
  webMuted?: boolean;
  /** Another one loads the page again. */
  refreshToken?: string;
}
