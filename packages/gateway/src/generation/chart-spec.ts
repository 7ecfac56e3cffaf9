import { isRecord, recordsIn, textOf, trimmedText } from "@zundra/protocol/values";

type Fields = Record<string, unknown>;

export interface ChartPanel extends Fields {
  title?: string;
  subtitle?: string;
  /** As Chart.js names it; "area" is a filled line. */
  chartType?: string;
  labels?: readonly unknown[];
  datasets?: readonly Fields[];
  unit?: string;
  /** Columns that it takes. */
  span?: 1 | 2;
  options?: Fields;
  /** A whole configuration, in place of the data above. */
  chartConfig?: Fields;
}

/** What a chart or a page of charts is drawn from. */
export interface ChartSpec {
  title: string;
  subtitle: string;
  summary: string;
  /** Which of `chartTypes` is shown. */
  viewType: string;
  chartTypes: string[];
  kpis: { label: string; value: string; delta: string }[];
  panels: ChartPanel[];
  /** Those of the first panel, by which others tell a chart. */
  datasets: Fields[];
  chartType: string;
}

export interface ChartInput extends ChartPanel {
  task?: string;
  /** A whole page of the caller's own. */
  html?: string;
  chartTypes?: readonly string[];
  kpis?: readonly unknown[];
  panels?: readonly ChartPanel[];
  summary?: string;
}

export const chartForms = [
  "bar",
  "line",
  "area",
  "pie",
  "doughnut",
  "scatter",
  "bubble",
  "radar",
  "polarArea",
];

/** A chart that can be drawn, or nothing where there is no data. */
export function chartSpecFrom(input: ChartInput): ChartSpec | undefined {
  const { title = "", subtitle = "", summary = "", kpis = [], panels = [], unit } = input;
  const own = hasData(input) ? [withoutTexts(input)] : [];
  const drawn = [...own, ...panels].filter(hasData).map((panel) => ({ unit, ...panel }));
  if (drawn.length === 0 && kpis.length === 0) return undefined;
  const [first = {}] = drawn;
  const chartType = formOf(first);
  const types = (input.chartTypes ?? []).filter((type) => chartForms.includes(type));
  return {
    title,
    subtitle,
    summary,
    viewType: chartType,
    chartTypes: [...new Set([chartType, ...types])],
    kpis: recordsIn(kpis).map(({ label, value, delta }) => ({
      label: textOf(label),
      value: figureOf(value),
      delta: figureOf(delta),
    })),
    panels: drawn.map((panel) => ({ ...panel, chartType: formOf(panel) })),
    datasets: datasetsOf(first),
    chartType,
  };
}

const figureOf = (value: unknown) => (typeof value === "number" ? String(value) : textOf(value));

/** Title and the like stand above all panels. */
function withoutTexts({
  labels,
  datasets,
  options,
  chartConfig,
  chartType,
}: ChartInput): ChartPanel {
  return {
    ...(labels && { labels }),
    ...(datasets && { datasets }),
    ...(options && { options }),
    ...(chartConfig && { chartConfig }),
    ...(chartType && { chartType }),
  };
}

export const hasData = (panel: ChartPanel): boolean => datasetsOf(panel).length > 0;

function datasetsOf({ datasets, chartConfig }: ChartPanel): Fields[] {
  const data = isRecord(chartConfig?.data) ? chartConfig.data : {};
  return recordsIn(data.datasets ?? datasets).filter((set) => Array.isArray(set.data));
}

function formOf({ chartType, chartConfig }: ChartPanel): string {
  const named = trimmedText(chartConfig?.type) || trimmedText(chartType);
  return chartForms.find((form) => form.toLowerCase() === named.toLowerCase()) ?? "bar";
}
