import type { CanvasItem } from "../../canvas/canvas-item.ts";
import type { CanvasViewMode } from "../../canvas/canvas-items.ts";
import type { CanvasSurface } from "../../layout-rules.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";

export interface CanvasOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
}

/** What the maker of a file's tab knows already. */
export interface OpenFileOptions extends Partial<
  Pick<
    CanvasItem,
    | "title"
    | "subtitle"
    | "language"
    | "content"
    | "diff"
    | "turnId"
    | "history"
    | "lineRange"
    | "chartType"
    | "parentDirectory"
    | "imageReadId"
  >
> {
  viewMode?: CanvasViewMode;
  /** The path is a path to its end, without a line. */
  literalPath?: boolean;
  /** Nobody has asked for it. */
  automatic?: boolean;
}

/** What is open beside the chat. Nothing here rejects: a file that can't be read says so itself. */
export class Canvas {
  readonly #state: WorkspaceState;

  constructor({ state }: CanvasOptions) {
    this.#state = state;
  }

  readonly openCanvas = (
    canvasItem: CanvasItem,
    canvasViewMode: CanvasViewMode = "preview",
    _options?: { automatic?: boolean },
  ): void => this.#state.commit({ canvasOpen: true, canvasItem, canvasViewMode });

  readonly openCanvasFile = async (
    _chatId: string,
    _path: string,
    _options?: OpenFileOptions,
  ): Promise<void> => {};

  /** Follows a link inside a web page of the chat. */
  readonly openCanvasHtmlLink = async (_item: CanvasItem, _link: string): Promise<void> => {};

  /** Until the program has a browser of its own, the system's opens the address. */
  readonly openBrowserTab = (
    _address: string,
    _options?: { chatId?: string; title?: string; background?: boolean },
  ): void => {};

  readonly closeCanvas = (): void => this.#state.commit({ canvasOpen: false });
  readonly closeCanvasTab = (_item: CanvasItem): void => {};
  /** Opens what was open last, else `fallback`. */
  readonly toggleCanvas = (_fallback?: CanvasItem): void => {};
  readonly setCanvasExpanded = (canvasExpanded: boolean): void =>
    this.#state.commit({ canvasExpanded });
  /** Only while the item is shown. */
  readonly updateCanvasItem = (_item: CanvasItem, _changes: Partial<CanvasItem>): void => {};
  readonly markCanvasViewed = (_item: CanvasItem): void => {};
  /** Names the item in the composer, with what was selected in it. */
  readonly quoteCanvasToDraft = (_item: CanvasItem, _selection?: string): void => {};

  readonly resizeCanvas = (
    _surface: CanvasSurface,
    _width: number,
    _ratio?: number,
    _window?: { shellWidth?: number | null; kind?: string },
  ): void => {};
  readonly resetCanvasSurfaceWidth = (_surface: CanvasSurface): void => {};
  readonly resetLayout = (_options?: { includeWindow?: boolean }): void => {};
}
