/** Runs in the page of a chart, where Chart.js is, and draws what the page's record tells. */
import type { ChartPanel, ChartSpec } from "../chart-spec.ts";
import { mergedOptions } from "../merged-options.ts";
import { chartDates } from "./chart-dates.ts";

type Fields = Record<string, unknown>;

interface DrawnChart {
  destroy: () => void;
}

declare const Chart: {
  new (canvas: HTMLCanvasElement, config: Fields): DrawnChart;
  _adapters: { _date: { override: (adapter: object) => void } };
};

const colors = [
  "#4c78dd",
  "#e0803a",
  "#3fa079",
  "#c4578f",
  "#8a6fd1",
  "#b89a2e",
  "#4aa3b8",
  "#d05b52",
];
const round = new Set(["pie", "doughnut", "polarArea"]);
const filled = new Set<unknown>(["bar", "bubble", "scatter"]);

function colored(set: Fields, index: number, form: string): Fields {
  if (round.has(form)) return { backgroundColor: colors, ...set };
  const color = colors[index % colors.length] ?? "";
  const ground = filled.has(set.type ?? form) ? color : `${color}40`;
  return {
    borderColor: color,
    backgroundColor: ground,
    ...(form === "area" && { fill: true }),
    ...set,
  };
}

interface Tip {
  dataset: { label?: string };
  formattedValue: string;
}

function optionsFor({ unit, datasets, options }: ChartPanel, form: string): Fields {
  const css = getComputedStyle(document.documentElement);
  const [quiet, line] = ["--quiet", "--line"].map((name) => css.getPropertyValue(name));
  const axis = { ticks: { color: quiet }, grid: { color: line } };
  const title = { display: unit !== "", text: unit, color: quiet };
  const [names, figures] = options.indexAxis === "y" ? ["y", "x"] : ["x", "y"];
  const hasAxes = !round.has(form) && form !== "radar";
  const label = ({ dataset, formattedValue }: Tip) =>
    [dataset.label, `${formattedValue} ${unit}`].filter(Boolean).join(": ");
  return mergedOptions(
    {
      responsive: true,
      maintainAspectRatio: false,
      animation: { duration: 150 },
      plugins: {
        legend: { display: datasets.length > 1 || round.has(form), labels: { color: quiet } },
        tooltip: unit ? { callbacks: { label } } : {},
      },
      ...(hasAxes && { scales: { [names]: axis, [figures]: { ...axis, title } } }),
    },
    options,
  );
}

function draw(panel: ChartPanel, canvas: HTMLCanvasElement, form: string): DrawnChart {
  const { labels, datasets } = panel;
  return new Chart(canvas, {
    type: form === "area" ? "line" : form,
    data: { labels, datasets: datasets.map((set, index) => colored(set, index, form)) },
    options: optionsFor(panel, form),
  });
}

const spec = JSON.parse(
  document.querySelector("#zundra-chart-spec")?.textContent ?? "",
) as ChartSpec;
const charts: DrawnChart[] = [];

/** One that can't be drawn leaves the others alone. */
function drawAll(view: string): void {
  for (const chart of charts.splice(0)) chart.destroy();
  for (const [index, panel] of spec.panels.entries()) {
    const canvas = document.querySelector<HTMLCanvasElement>(`#chart-${index}`);
    if (!canvas) continue;
    try {
      charts.push(draw(panel, canvas, index === 0 ? view : panel.chartType));
    } catch (error) {
      const note = document.createElement("p");
      note.textContent = `This chart can't be drawn. ${error instanceof Error ? error.message : ""}`;
      canvas.replaceWith(note);
    }
  }
}

Chart._adapters._date.override(chartDates);
const views = document.querySelector("select");
views?.addEventListener("change", () => drawAll(views.value));
drawAll(spec.viewType);
