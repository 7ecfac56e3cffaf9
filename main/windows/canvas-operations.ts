import type { Rectangle } from "@zundra/shell/desktop-shell";
import type { OpenWindow } from "../open-windows.ts";
import {
  type CanvasTarget,
  type GivenCanvasTarget,
  type PreCanvasBounds,
  resolveCanvasWindowLayout,
  resolveResetWindowBounds,
  sanitizeCanvasLayoutTarget,
} from "./canvas-layout.ts";
import { matchingWorkArea } from "./window-bounds.ts";

/** Small canvases stand beside the conversation, all others take the stage. */
type Surface = "compact" | "stage";

const surfaceOf = ({ tier }: CanvasTarget): Surface => (tier === "compact" ? tier : "stage");

interface CanvasMemory {
  /** The window as it was before the canvas widened it. */
  preCanvasBounds?: PreCanvasBounds | undefined;
  /** The widths that the user gave the widened window. */
  preferredThreePaneWidths: Partial<Record<Surface, number>>;
  activeCanvasSurface?: Surface | undefined;
}

export interface CanvasWindowChange {
  resized: boolean;
  /** The window's width from now on. */
  targetWidth: number;
  deltaWidth: number;
}

/** Fits windows to the canvas in them, and remembers what they were without it. */
export class CanvasOperations {
  readonly #workAreas: () => readonly Rectangle[];
  readonly #memories = new WeakMap<OpenWindow, CanvasMemory>();

  /** `workAreas` gives those of all displays, the primary one first. */
  constructor(workAreas: () => readonly Rectangle[]) {
    this.#workAreas = workAreas;
  }

  applyCanvasWindowLayout(
    open: OpenWindow,
    isCanvasOpen: boolean,
    given: GivenCanvasTarget,
  ): CanvasWindowChange {
    const { window } = open;
    const memory = this.#memoryOf(open);
    const bounds = window.getBounds();
    const unchanged = { resized: false, targetWidth: bounds.width, deltaWidth: 0 };
    if (window.isDestroyed() || window.isFullScreen() || window.isMaximized()) {
      if (!isCanvasOpen) forgetCanvas(memory);
      return unchanged;
    }

    const target = sanitizeCanvasLayoutTarget(given);
    const surface = isCanvasOpen ? surfaceOf(target) : (memory.activeCanvasSurface ?? "stage");
    const { nextBounds, nextSaved, rememberedExpandedWidth } = resolveCanvasWindowLayout(
      { bounds, area: this.#areaOf(bounds), saved: memory.preCanvasBounds },
      isCanvasOpen,
      target,
      memory.preferredThreePaneWidths[surface],
    );
    memory.activeCanvasSurface = isCanvasOpen ? surface : undefined;
    memory.preCanvasBounds = nextSaved;
    if (rememberedExpandedWidth !== undefined) {
      memory.preferredThreePaneWidths[surface] = rememberedExpandedWidth;
    }
    if (!nextBounds) return unchanged;

    window.setBounds(nextBounds);
    const targetWidth = window.getBounds().width;
    return { resized: true, targetWidth, deltaWidth: targetWidth - bounds.width };
  }

  /** Gives a window its standard size; a full screen stays. */
  resetWindowLayout(
    open: OpenWindow,
    options: (CanvasTarget & { canvasOpen: boolean }) | null | undefined,
  ): boolean {
    const { window } = open;
    if (window.isDestroyed() || window.isFullScreen()) return false;
    if (window.isMaximized()) window.unmaximize();

    const canvas = options?.canvasOpen ? options : undefined;
    const area = this.#areaOf(window.getBounds());
    const { bounds, preCanvas } = resolveResetWindowBounds(area, canvas);
    this.#memories.set(open, {
      preCanvasBounds: preCanvas,
      preferredThreePaneWidths: {},
      activeCanvasSurface: canvas && surfaceOf(canvas),
    });
    window.setBounds(bounds);
    return true;
  }

  /** Where the window would be without its canvas, when it is neither maximised nor full screen. */
  boundsWithoutCanvas(open: OpenWindow): Rectangle {
    const bounds = open.window.getNormalBounds();
    const saved = this.#memories.get(open)?.preCanvasBounds;
    const window = { bounds, area: this.#areaOf(bounds), saved };
    return resolveCanvasWindowLayout(window, false, { tier: "stage" }).nextBounds ?? bounds;
  }

  #memoryOf(open: OpenWindow): CanvasMemory {
    let memory = this.#memories.get(open);
    if (!memory) this.#memories.set(open, (memory = { preferredThreePaneWidths: {} }));
    return memory;
  }

  #areaOf(bounds: Rectangle): Rectangle {
    return matchingWorkArea(bounds, this.#workAreas());
  }
}

function forgetCanvas(memory: CanvasMemory): void {
  memory.preCanvasBounds = undefined;
  memory.activeCanvasSurface = undefined;
}
