/** What passes between a page, the sandbox that shows previews for it, and the preview itself. */

export type CanvasTheme = "light" | "dark";

/** Colours of the page that shows the preview, as CSS writes them; "" for those it doesn't say. */
export interface CanvasColours {
  canvas: string;
  text: string;
  muted: string;
}

export interface CanvasRenderRequest {
  type: "zundra:canvas-render";
  id: string;
  kind: "html" | "svg";
  source: string;
  theme: CanvasTheme;
  foundation: Partial<CanvasColours>;
  viewport: "desktop" | "tablet" | "mobile";
  /** In percent; of an SVG only. */
  zoom: number;
  /** What follows the "#" of an address. */
  fragment: string;
  /** The preview stands in a conversation, as high as what it shows. */
  inline: boolean;
}

/** What a preview is told when it is made. */
export interface PreviewOptions extends Pick<
  CanvasRenderRequest,
  "id" | "theme" | "fragment" | "inline"
> {
  /** The user lets it reach others. */
  hasNetwork: boolean;
}

/** What the sandbox tells the page that holds it. */
export type CanvasNews =
  | { type: "zundra:canvas-result"; id: string; status: "ready" | "error" }
  /** A link was pressed that leads to another file. */
  | { type: "zundra:html-navigate"; id: string; href: string }
  | { type: "zundra:html-size"; id: string; height: number }
  | { type: "zundra:chart-state"; id: string; chartType: string };

/** What a preview tells the sandbox around it. */
export type PreviewNews =
  | { type: "zundra:html-navigate"; id: string; href: string }
  | { type: "zundra:html-size"; height: number }
  | { type: "zundra:chart-state"; chartType: string }
  | { type: "zundra:html-error" };

const longestLink = 8192;

const fieldsOf = (message: unknown) => (message ?? {}) as Readonly<Record<string, unknown>>;

export function readCanvasRequest(message: unknown): CanvasRenderRequest | undefined {
  const { type, id, source, foundation } = fieldsOf(message);
  const isRequest =
    type === "zundra:canvas-render" && typeof id === "string" && typeof source === "string";
  return isRequest
    ? { ...(message as CanvasRenderRequest), foundation: fieldsOf(foundation) }
    : undefined;
}

/** News of either kind; nothing for a message that is none, or says too much. */
export function readPreviewNews(message: unknown): PreviewNews | undefined {
  const { type, id, href, height, chartType } = fieldsOf(message);
  switch (type) {
    case "zundra:html-navigate":
      return typeof id === "string" && typeof href === "string" && href.length <= longestLink
        ? { type, id, href }
        : undefined;
    case "zundra:html-size":
      return Number.isFinite(height) ? { type, height: Number(height) } : undefined;
    case "zundra:chart-state":
      return typeof chartType === "string" ? { type, chartType } : undefined;
    case "zundra:html-error":
      return { type };
    default:
      return undefined;
  }
}

export function readCanvasNews(message: unknown): CanvasNews | undefined {
  const { type, id, status } = fieldsOf(message);
  if (typeof id !== "string") return undefined;
  if (type === "zundra:canvas-result") {
    return { type, id, status: status === "ready" ? "ready" : "error" };
  }
  const news = readPreviewNews(message);
  return news && news.type !== "zundra:html-error" ? { ...news, id } : undefined;
}
