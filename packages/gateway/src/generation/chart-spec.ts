import { isRecord, recordsIn, textOf, trimmedText } from "@zundra/protocol/values";
import { MediaInputError } from "../media-input-error.ts";
import { entryOf, withoutFunctions } from "./chart-data.ts";
import { chartFormOf } from "./chart-forms.ts";
import { mergedOptions } from "./merged-options.ts";

type Fields = Record<string, unknown>;

/** A chart as an agent gives it. */
export interface GivenPanel extends Fields {
  title?: string;
  subtitle?: string;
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

/** A chart that can be drawn. */
export interface ChartPanel {
  title: string;
  subtitle: string;
  /** One of `chartForms`. */
  chartType: string;
  labels: readonly unknown[];
  datasets: Fields[];
  unit: string;
  span: 1 | 2;
  /** As Chart.js takes them. */
  options: Fields;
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

export interface ChartInput extends GivenPanel {
  task?: string;
  /** A whole page of the caller's own. */
  html?: string;
  chartTypes?: readonly string[];
  kpis?: readonly unknown[];
  panels?: readonly GivenPanel[];
  summary?: string;
}

/** A chart that can be drawn, or nothing where there is no data. Fails with a sentence for what can't be drawn. */
export function chartSpecFrom(input: ChartInput): ChartSpec | undefined {
  const { title = "", subtitle = "", summary = "", kpis = [], panels = [], unit = "" } = input;
  const types = (input.chartTypes ?? []).map((type) => chartFormOf(type).form);
  const [chartType = types[0]] = [input.chartType];
  // Title and the like stand above all panels.
  const own = { ...input, title: "", subtitle: "", ...(chartType && { chartType }) };
  const drawn = [own, ...panels].filter(hasData).map((panel) => panelOf({ unit, ...panel }));
  if (drawn.length === 0 && kpis.length === 0) return undefined;
  const [first] = drawn;
  const shown = first?.chartType ?? "bar";
  return {
    title,
    subtitle,
    summary,
    viewType: shown,
    chartTypes: [...new Set([shown, ...types])],
    kpis: recordsIn(kpis).map(({ label, value, delta }) => ({
      label: textOf(label),
      value: wordsOf(value),
      delta: wordsOf(delta),
    })),
    panels: drawn,
    datasets: first?.datasets ?? [],
    chartType: shown,
  };
}

const wordsOf = (value: unknown) => (typeof value === "number" ? String(value) : textOf(value));

const configOf = ({ chartConfig = {} }: GivenPanel) => ({
  data: isRecord(chartConfig.data) ? chartConfig.data : {},
  options: isRecord(chartConfig.options) ? chartConfig.options : {},
  type: trimmedText(chartConfig.type),
});

const datasetsIn = (panel: GivenPanel) =>
  recordsIn(configOf(panel).data.datasets ?? panel.datasets).filter(({ data }) =>
    Array.isArray(data),
  );

/** Whether an agent has written options that only a program could have. */
export const hasFunctions = ({ panels = [], ...own }: ChartInput): boolean =>
  [own, ...panels]
    .flatMap((panel) => [panel.options ?? {}, configOf(panel).options])
    .some((options) => JSON.stringify(withoutFunctions(options)) !== JSON.stringify(options));

export const hasData = (panel: GivenPanel): boolean => datasetsIn(panel).length > 0;

function panelOf(given: GivenPanel): ChartPanel {
  const { title = "", subtitle = "", unit = "", span = 1, options = {} } = given;
  const config = configOf(given);
  const { form, isStacked, isHorizontal } = chartFormOf(config.type || given.chartType || "bar");
  const stacked = { stacked: true };
  const wanted = [config.options, options].map(withoutFunctions).reduce(mergedOptions, {
    ...(isHorizontal && { indexAxis: "y" }),
    ...(isStacked && { scales: { x: stacked, y: stacked } }),
  });
  const isTimed = checkAxes(wanted);
  const hasFigures = !isTimed && (form === "scatter" || form === "bubble");
  const datasets = datasetsIn(given).map((set) => datasetOf(set, hasFigures));
  const longest = Math.max(...datasets.map(({ data }) => (data as unknown[]).length));
  const labels = (config.data.labels ?? given.labels ?? []) as readonly unknown[];
  if (
    isTimed &&
    labels.length > 0 &&
    labels.every((label) => Number.isNaN(Date.parse(String(label))))
  ) {
    throw new MediaInputError("The labels of a time axis must be dates, as in 2027-03-01.");
  }
  return {
    title,
    subtitle,
    unit,
    span,
    chartType: form,
    labels: labelsFor(Array.isArray(labels) ? labels : [], longest),
    datasets,
    options: wanted,
  };
}

/** A set can have a form of its own, as a line among bars. */
function datasetOf(set: Fields, hasFigures: boolean): Fields {
  const { type, data, ...others } = set;
  const form = trimmedText(type) && chartFormOf(trimmedText(type)).form;
  return {
    ...others,
    ...(form && { type: form === "area" ? "line" : form }),
    ...(form === "area" && { fill: true }),
    data: (data as unknown[]).map((entry) => entryOf(entry, hasFigures)),
  };
}

/** All of them can come as one text. */
function labelsFor(labels: readonly unknown[], count: number): readonly unknown[] {
  const [first] = labels;
  const parts = labels.length === 1 && typeof first === "string" ? first.split(/\s*,\s*/) : [];
  return parts.length === count ? parts : labels;
}

const axisTypes = ["linear", "logarithmic", "category", "time", "timeseries", "radialLinear"];

/** Whether one of the axes tells time. */
function checkAxes({ scales }: Fields): boolean {
  const types = Object.values(isRecord(scales) ? scales : {}).map((axis) =>
    isRecord(axis) ? axis.type : undefined,
  );
  if (types.some((type) => type !== undefined && !axisTypes.includes(type as string))) {
    throw new MediaInputError(`The types of axes are ${axisTypes.join(", ")}.`);
  }
  return types.some((type) => type === "time" || type === "timeseries");
}
