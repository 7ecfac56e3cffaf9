import { createContext, useContext } from "react";
import type { View } from "../content/images/lightbox-zoom.ts";
import type { LineRange } from "../facts/paths/tool-paths.ts";

/** What header and body of the canvas do together. */
export interface PanelTools {
  /** How far a picture is enlarged and where it was moved. */
  view: View;
  setView: (view: View) => void;
  /** Another one makes the frame of a page anew. */
  reloadKey: number;
  reload: () => void;
  /** Shows an address in the system's browser; absent where that can't be. */
  openExternally: ((address: string) => void) | undefined;
  /** The files of the project to which the shown item belongs. */
  openProjectFiles: (anchor: HTMLElement) => void;
  /** Lines of a code were marked, or none any more. */
  selectLines: (range?: LineRange, text?: string) => void;
}

export const wholeView: View = { zoom: 100, x: 0, y: 0 };

const nothing = () => {};

export const PanelToolsContext = createContext<PanelTools>({
  view: wholeView,
  setView: nothing,
  reloadKey: 0,
  reload: nothing,
  openExternally: undefined,
  openProjectFiles: nothing,
  selectLines: nothing,
});

export const usePanelTools = (): PanelTools => useContext(PanelToolsContext);
