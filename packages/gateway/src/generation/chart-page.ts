import type { ChartSpec } from "./chart-spec.ts";
import drawing from "./in-page/draw-charts.ts?script";

/** JSON that can stand in a script: nothing in it can end the element. */
const scriptJson = (value: unknown) => JSON.stringify(value).replaceAll("<", "\\u003c");

const escaped = (text: string) =>
  text
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;")
    .replaceAll('"', "&quot;");

const style = `
:root { --line: rgb(0 0 0 / 10%); --quiet: #5f6368; color-scheme: light; }
:root.dark, :root[data-theme="dark"] { --line: rgb(255 255 255 / 12%); --quiet: #a8adb4; color-scheme: dark; }
body { margin: 0; padding: 4px; font: 13px/1.5 system-ui, sans-serif; }
h1 { margin: 0; font-size: 15px; } [data-inline="true"] h1 { display: none; } h2 { margin: 0; font-size: 13px; }
p { margin: 2px 0 0; color: var(--quiet); }
header { display: flex; gap: 12px; justify-content: space-between; align-items: start; margin-bottom: 12px; }
select { padding: 3px 6px; border: 1px solid var(--line); border-radius: 6px; color: inherit; background: transparent; font: inherit; text-transform: capitalize; }
dl { display: flex; flex-wrap: wrap; gap: 8px 28px; margin: 0 0 16px; }
dl div { min-width: 90px; } dt { color: var(--quiet); } dd { margin: 0; font-size: 20px; font-weight: 600; }
dd small { margin-inline-start: 6px; color: var(--quiet); font-size: 12px; font-weight: 400; }
main { display: grid; grid-template-columns: repeat(auto-fit, minmax(min(100%, 340px), 1fr)); gap: 20px; }
main section { min-width: 0; } .wide { grid-column: 1 / -1; }
figure { position: relative; height: 300px; margin: 8px 0 0; }`;

/** A page that shows a chart, or a whole board of them, where Chart.js is there. */
export function chartPage(spec: ChartSpec): string {
  const { title, subtitle, summary, kpis, panels, chartTypes, viewType } = spec;
  const options = chartTypes.map(
    (type) => `<option${type === viewType ? " selected" : ""}>${escaped(type)}</option>`,
  );
  const views =
    options.length > 1 ? `<select aria-label="Chart type">${options.join("")}</select>` : "";
  const figures = kpis.map(
    ({ label, value, delta }) =>
      `<div><dt>${escaped(label)}</dt><dd>${escaped(value)}${delta && `<small>${escaped(delta)}</small>`}</dd></div>`,
  );
  const charts = panels.map((panel, index) => {
    const isWide = panels.length === 1 || panel.span === 2;
    const line = panel.subtitle && `<p>${escaped(panel.subtitle)}</p>`;
    const heading = (panel.title && `<h2>${escaped(panel.title)}</h2>`) + line;
    const label = escaped(panel.title || title || "Chart");
    return `<section${isWide ? ' class="wide"' : ""}>${heading}<figure><canvas id="chart-${index}" role="img" aria-label="${label}"></canvas></figure></section>`;
  });
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>${escaped(title || "Chart")}</title>
<style>${style}</style>
<script id="zundra-chart-spec" type="application/json">${scriptJson(spec)}</script>
</head>
<body class="bg-transparent">
<header><div>${title && `<h1>${escaped(title)}</h1>`}${subtitle && `<p>${escaped(subtitle)}</p>`}</div>${views}</header>
${figures.length > 0 ? `<dl>${figures.join("")}</dl>` : ""}
<main>${charts.join("\n")}</main>
${summary && `<p>${escaped(summary)}</p>`}
<script>${drawing.replace(/<(?=\/script|!--)/gi, "\\x3c")}</script>
</body>
</html>
`;
}
