import { MediaInputError } from "../media-input-error.ts";

/** As Chart.js names them; "area" is a filled line. */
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

const otherNames: Readonly<Record<string, string>> = {
  column: "bar",
  combo: "bar",
  donut: "doughnut",
  mixed: "bar",
  polar: "polarArea",
  polararea: "polarArea",
};

export interface ChartForm {
  form: string;
  isStacked: boolean;
  /** Its bars lie. */
  isHorizontal: boolean;
}

/** What "bar", "stacked column chart" or "horizontalBar" means. Fails for what can't be drawn. */
export function chartFormOf(name: string): ChartForm {
  const words = name.toLowerCase().replace(/chart|graph|plot|grouped|[\s_-]/g, "");
  const kind = words.replace(/stacked|horizontal/g, "") || "bar";
  const form = otherNames[kind] ?? kind;
  if (!chartForms.includes(form)) {
    throw new MediaInputError(
      `This type of chart can't be drawn. There are ${chartForms.join(", ")}; bars can also be "stacked bar" and "horizontal bar".`,
    );
  }
  return {
    form,
    isStacked: words.includes("stacked"),
    isHorizontal: words.includes("horizontal"),
  };
}
