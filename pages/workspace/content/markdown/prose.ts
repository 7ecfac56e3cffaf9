import { createContext } from "react";
import { noFolders } from "../links/chat-folders.ts";
import type { ChatFolders } from "../links/chat-folders.ts";
import type { BlockMarks } from "./message-marks.ts";

/** What all blocks of a message share. It stays the same object while the message grows. */
export interface Prose {
  chatId: string;
  locale: string;
  /** Where the message as a whole begins to be read. */
  dir: "ltr" | "rtl" | "auto";
  linksOnly: boolean;
  friendlyTools: boolean;
  compactHeadings: readonly string[];
  /** Keeps the footnotes of different messages apart. */
  scopeId: string;
  folders: ChatFolders;
  /** Opens an address for the chat. */
  open: (address: string) => void;
  onImageLoad: () => void;
}

export const ProseContext = createContext<Prose>({
  chatId: "",
  locale: "en",
  dir: "auto",
  linksOnly: false,
  friendlyTools: false,
  compactHeadings: [],
  scopeId: "fn",
  folders: noFolders,
  open: () => {},
  onImageLoad: () => {},
});

/** What is known where a piece of text is drawn. */
export interface Drawing {
  prose: Prose;
  marks: BlockMarks;
  /** The text stands in a link, which holds no other. */
  insideLink: boolean;
  /** The block is still arriving, or was when it was drawn first. */
  isGrowing: boolean;
  wasGrowing: boolean;
}

/** Moves the reader to a footnote, or back to where the text speaks of it. */
export function scrollToFootnote(id: string): void {
  const element = document.getElementById(id);
  const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
  element?.scrollIntoView({ block: "nearest", behavior: isCalm ? "auto" : "smooth" });
  element?.focus({ preventScroll: true });
}
