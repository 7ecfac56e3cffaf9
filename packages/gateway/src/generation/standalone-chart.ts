/** Whoever passes it on says whose it is. */
const notice =
  "/*! Chart.js, (c) Chart.js Contributors, released under the MIT License, www.chartjs.org */";

/**
 * The page of a chart as a file that draws in any browser, also without a network. Previews in the program have Chart.js
 * already, so that chats needn't keep it with each chart.
 */
export async function standaloneChart(html: string): Promise<string> {
  if (!/\bnew Chart\b/.test(html)) return html;
  const { default: library } = await import("./chart-library.ts?script");
  const code = library.replace(/<(?=\/script|!--)/gi, "\\x3c");
  const script = `<script>${notice}${code}</script>\n`;
  return html.replace(/<script\b(?![^>]*\bapplication\/json\b)|$/i, (next) => script + next);
}
