import { readCanvasRequest, readPreviewNews } from "../canvas-messages.ts";
import type { CanvasNews, CanvasRenderRequest } from "../canvas-messages.ts";
import { cleanSvg } from "./clean-svg.ts";
import { buildHtmlDocument } from "./preview-document.ts";

/**
 * Shows pages and drawings that agents made, for the page that holds this one. They come unasked, and have no network,
 * with which they could carry something away. Neither they nor what is wrong with them is ever logged.
 */

const element = (id: string) => document.getElementById(id)!;
const [htmlWrap, svgWrap, svgStage] = ["html-wrap", "svg-wrap", "svg-stage"].map(element) as [
  HTMLElement,
  HTMLElement,
  HTMLElement,
];
const htmlStage = element("html-stage") as HTMLIFrameElement;

let activeId = "";
let renderFailed = false;

const reply = (news: CanvasNews) => parent.postMessage(news, "*");
const settle = (id: string, status: "ready" | "error") =>
  reply({ type: "zundra:canvas-result", id, status });

const widths = { desktop: "100%", tablet: "768px", mobile: "390px" };

function showColours({ theme, inline, foundation }: CanvasRenderRequest): void {
  const root = document.documentElement;
  root.style.colorScheme = theme === "dark" ? "dark" : "light";
  if (inline) root.dataset.inline = "true";
  else delete root.dataset.inline;
  const names = { canvas: "--canvas-bg", text: "--canvas-text", muted: "--canvas-muted" } as const;
  for (const name of ["canvas", "text", "muted"] as const) {
    const colour = foundation[name];
    if (colour) root.style.setProperty(names[name], colour);
  }
}

function showDrawing({ source, zoom }: CanvasRenderRequest): void {
  svgStage.replaceChildren(cleanSvg(source));
  const scale = Math.min(4, Math.max(0.25, (zoom || 100) / 100));
  svgStage.style.scale = scale === 1 ? "" : String(scale);
}

function showPage(request: CanvasRenderRequest): void {
  const { id, viewport } = request;
  htmlStage.style.width = widths[viewport] ?? widths.desktop;
  const page = buildHtmlDocument(
    { ...request, hasNetwork: false },
    (id) => element(id).textContent,
  );
  const onLoad = () => {
    if (id === activeId && !renderFailed) settle(id, "ready");
  };
  htmlStage.addEventListener("load", onLoad, { once: true });
  htmlStage.srcdoc = page;
}

function show(request: CanvasRenderRequest): void {
  activeId = request.id;
  renderFailed = false;
  const isDrawing = request.kind === "svg";
  try {
    showColours(request);
    htmlWrap.hidden = isDrawing;
    svgWrap.hidden = !isDrawing;
    if (!isDrawing) {
      showPage(request);
      return;
    }
    showDrawing(request);
    settle(request.id, "ready");
  } catch {
    settle(request.id, "error");
  }
}

/** Hands on what the preview tells, under the name of the request that it shows. */
function handOn(message: unknown): void {
  const news = readPreviewNews(message);
  if (!news) return;
  if (news.type === "zundra:html-error") {
    renderFailed = true;
    settle(activeId, "error");
  } else if (news.type !== "zundra:html-navigate" || news.id === activeId) {
    reply({ ...news, id: activeId });
  }
}

addEventListener("message", ({ source, data }) => {
  if (source === parent) {
    const request = readCanvasRequest(data);
    if (request) show(request);
  } else if (source === htmlStage.contentWindow) {
    handOn(data);
  }
});

addEventListener(
  "pointerdown",
  () => parent.postMessage({ type: "zundra:canvas-pointerdown" }, "*"),
  true,
);
