import { isRecord } from "@zundra/protocol/values";

const specElement = /(<script\b[^>]*\bid=["']zundra-chart-spec["'][^>]*>)([^]*?)(<\/script\s*>)/i;
/** Older pages keep what they draw between two of their own statements. */
const oldCanvas = /\bid=["']chart-canvas["']/i;
const oldSpec = /(\bconst spec\s*=\s*)(\{[^]*?\})(;\s*const palette\s*=)/;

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

function changed(html: string, place: RegExp, name: string, value: string): string {
  return html.replace(place, (found, start: string, json: string, end: string) => {
    const spec = withField(json, name, value);
    return spec === undefined ? found : start + spec + end;
  });
}

/** A chart's page that opens in the view that the user has chosen. */
export function injectChartViewType(html: string, viewType: string | undefined): string {
  if (!viewType) return html;
  const current = changed(html, specElement, "viewType", viewType);
  if (current !== html || !oldCanvas.test(html)) return current;
  return changed(html, oldSpec, "chartType", viewType);
}
