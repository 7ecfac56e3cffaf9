import type { CanvasColours, CanvasRenderRequest, PreviewOptions } from "../canvas-messages.ts";
import { inlineScript, type LibraryText, withLibraries } from "./libraries.ts";
import previewScript from "./preview/preview.ts?script";

const foundations: Record<CanvasRenderRequest["theme"], CanvasColours> = {
  light: { canvas: "#ffffff", text: "#1d2129", muted: "#636c7d" },
  dark: { canvas: "#1c202a", text: "#eef1f7", muted: "#8f99ae" },
};

const fonts = 'system-ui, "PingFang SC", "Hiragino Sans GB", "Microsoft YaHei UI", sans-serif';
const codeFonts = 'ui-monospace, "SF Mono", "Cascadia Mono", "Noto Sans Mono", monospace';

/** How a page looks that says little of it itself. */
function baseStyle(isDark: boolean, colours: CanvasColours, padding: string): string {
  const over = (light: number, dark: number) =>
    isDark ? `rgb(255 255 255 / ${dark}%)` : `rgb(0 0 0 / ${light}%)`;
  return `
:root { color-scheme: ${isDark ? "dark" : "light"}; --bg: ${colours.canvas}; --text: ${colours.text}; --text-muted: ${colours.muted}; }
* { scrollbar-width: thin; scrollbar-color: transparent transparent; }
:root:hover, :root:hover * { scrollbar-color: ${over(26, 28)} transparent; }
html, body { margin: 0; font-family: ${fonts}; line-height: 1.55; color: ${colours.text}; background: transparent; -webkit-font-smoothing: antialiased; }
body { padding: ${padding}; }
:root[data-inline="true"], :root[data-inline="true"] body { height: auto !important; min-height: 0 !important; overflow-x: hidden !important; }
table { border-collapse: collapse; width: 100%; }
th, td { padding: 8px 12px; text-align: start; border-bottom: 1px solid ${over(8, 10)}; }
pre, code { font-family: ${codeFonts}; font-variant-ligatures: none; }
`;
}

const fullDocument = /<!doctype html|<html[\s>]/i;
const styled =
  /<style[\s>]|<link\b[^>]*\bhref\s*=\s*["']?(?:https?:|data:)|<script\b[^>]*\bsrc\s*=\s*["']?https?:[^>]*tailwind|<body\b[^>]*\sstyle\s*=/i;
const htmlStart = /<html(?:\s[^>]*)?>/iy;
const headStart = /<head(?:\s[^>]*)?>/iy;
/** What may stand before a page's first element: blanks, comments and the document's type. */
const remark = /\s+|<!--(?:-?>|[^]*?(?:--!?>|$))|<![^>]*>/y;

/** Where the tag ends that comes next, if it is this one. A script may write such a tag as a text. */
function endOfNext(tag: RegExp, source: string, from: number): number | undefined {
  let at = from;
  remark.lastIndex = at;
  while (remark.test(source)) at = remark.lastIndex;
  tag.lastIndex = at;
  return tag.test(source) ? tag.lastIndex : undefined;
}

/** The attribute of a script that tells it what it must know. */
const attribute = (value: unknown) =>
  JSON.stringify(value).replaceAll("&", "&amp;").replaceAll('"', "&quot;").replaceAll("<", "&lt;");

/** A page with all that it needs to live in a sandbox, as a document of its own. */
export function buildHtmlDocument(
  request: PreviewOptions & Pick<CanvasRenderRequest, "source" | "foundation">,
  libraryText: LibraryText,
): string {
  const { id, theme, fragment, inline, hasNetwork } = request;
  const isDark = theme === "dark";
  const given = Object.entries(request.foundation).filter(([, colour]) => colour);
  const colours = { ...foundations[isDark ? "dark" : "light"], ...Object.fromEntries(given) };
  const { scripts, source } = withLibraries(request.source, libraryText);

  const isFull = fullDocument.test(source);
  const padding = isFull && styled.test(source) ? "0" : "18px 22px";
  const options: PreviewOptions = {
    id,
    theme: isDark ? "dark" : "light",
    fragment,
    inline,
    hasNetwork,
  };
  const control = inlineScript(previewScript).replace(
    "<script>",
    () => `<script data-options="${attribute(options)}">`,
  );
  const head =
    '<meta charset="utf-8"><meta name="viewport" content="width=device-width,initial-scale=1">' +
    `<style>${baseStyle(isDark, colours, padding)}</style>${scripts}${control}`;

  const inHtml = endOfNext(htmlStart, source, 0);
  if (inHtml === undefined) {
    const marks = `lang="en" data-theme="${options.theme}"${isDark ? ' class="dark"' : ""}`;
    return (
      `<!doctype html><html ${marks}${inline ? ' data-inline="true"' : ""}>` +
      `<head>${head}</head><body>${source}</body></html>`
    );
  }
  const inHead = endOfNext(headStart, source, inHtml);
  return inHead === undefined
    ? `${source.slice(0, inHtml)}<head>${head}</head>${source.slice(inHtml)}`
    : source.slice(0, inHead) + head + source.slice(inHead);
}
