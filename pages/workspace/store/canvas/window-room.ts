import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import {
  baseStageWidth,
  canvasSurfaceFor,
  isDocumentKind,
  isWideKind,
} from "../../facts/layout-rules.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";

/** In pixels; how much room the window has, and could get. */
export interface WindowRoom {
  width: number;
  height: number;
  screenWidth: number;
  screenHeight: number;
  /** The program makes it wider when the canvas opens. */
  canGrow: boolean;
}

/** Nothing where there is no window, as in tests of the store. */
export function windowRoom(canGrow: boolean): WindowRoom | undefined {
  if (typeof window === "undefined" || !(window.innerWidth > 0)) return undefined;
  const { innerWidth: width, outerHeight: height, screen } = window;
  return {
    width,
    height,
    screenWidth: screen?.availWidth || width,
    screenHeight: screen?.availHeight || height,
    canGrow,
  };
}

/** How wide a window must be for sidebar, chat and canvas beside each other. */
export function threeColumnsWidth(
  kind: CanvasItem["kind"],
  sidebarWidth: number,
  panelWidth: number,
): number {
  if (canvasSurfaceFor(kind) === "drawer") return 880;
  if (isWideKind(kind)) return Math.max(1560, sidebarWidth + 424 + panelWidth);
  return isDocumentKind(kind) ? 1240 : 1080;
}

/** The widest that the chat gets when the window grows for the canvas. */
const widestChat = 984;

/** The user has put two windows beside each other: this one keeps its width. */
const isTiled = ({ width, height, screenWidth, screenHeight }: WindowRoom) =>
  screenWidth >= 1100 &&
  screenHeight >= 600 &&
  height >= screenHeight - 24 &&
  Math.abs(width - screenWidth / 2) <= 32;

/** Whether the sidebar has to make room for an item that opens. */
export function isSidebarInTheWay(
  room: WindowRoom,
  { sidebarWidth }: Pick<WorkspaceSnapshot, "sidebarWidth">,
  kind: CanvasItem["kind"],
  panelWidth: number,
): boolean {
  const { width, screenWidth, canGrow } = room;
  const panel = Math.max(panelWidth, canvasSurfaceFor(kind) === "stage" ? baseStageWidth(kind) : 0);
  const chatWidth = Math.min(Math.max(0, width - sidebarWidth), widestChat);
  const grown = Math.min(screenWidth, sidebarWidth + chatWidth + panel);
  const expected = canGrow && !isTiled(room) ? Math.max(width, grown) : width;
  return expected < threeColumnsWidth(kind, sidebarWidth, panel);
}
