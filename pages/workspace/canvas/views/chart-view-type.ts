import { isRecord } from "@zundra/protocol/values";

const scriptTag = /<script\b[^<>]*>/gi;
const specId = /\bid=["']zundra-chart-spec["']/i;
const scriptEnd = /<\/script\s*>/i;
/** Older pages keep what they draw between two of their own statements. */
const oldCanvas = /\bid=["']chart-canvas["']/i;
const oldStart = /\bconst spec\s*=\s*/;
const oldEnd = /;\s*const palette\s*=/;

/** A record in a page's script; no "<" in it can end the script. */
function withField(json: string, name: string, value: string): string | undefined {
  try {
    const spec: unknown = JSON.parse(json);
    return isRecord(spec)
      ? JSON.stringify({ ...spec, [name]: value }).replaceAll("<", String.raw`\u003c`)
      : undefined;
  } catch {
    return undefined;
  }
}

/** Changes what stands between the end of `start` and the next `end`. */
function changed(
  html: string,
  start: RegExpExecArray | null | undefined,
  end: RegExp,
  [name, value]: readonly [string, string],
): string {
  if (!start) return html;
  const from = start.index + start[0].length;
  const rest = html.slice(from);
  const length = rest.search(end);
  const spec = length < 0 ? undefined : withField(rest.slice(0, length), name, value);
  return spec === undefined ? html : html.slice(0, from) + spec + rest.slice(length);
}

/** A chart's page that opens in the view that the user has chosen. */
export function injectChartViewType(html: string, viewType: string | undefined): string {
  if (!viewType) return html;
  const tag = [...html.matchAll(scriptTag)].find(([text]) => specId.test(text));
  if (tag || !oldCanvas.test(html)) return changed(html, tag, scriptEnd, ["viewType", viewType]);
  return changed(html, oldStart.exec(html), oldEnd, ["chartType", viewType]);
}
