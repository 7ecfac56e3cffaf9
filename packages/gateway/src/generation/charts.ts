import { askModel, jsonIn, type Trouble, troubleOf } from "../research/ask.ts";
import type { GoogleClient } from "../research/google-client.ts";
import { chartPage } from "./chart-page.ts";
import { chartForms } from "./chart-forms.ts";
import { type ChartInput, type ChartSpec, chartSpecFrom } from "./chart-spec.ts";

export interface ChartAnswer extends Trouble {
  html?: string;
  spec?: ChartSpec | { title: string };
  usedGoogleApi: boolean;
}

const numbers = { type: "array", items: { type: "number" } };
const panelFields = {
  title: { type: "string" },
  subtitle: { type: "string" },
  chartType: { type: "string", enum: chartForms },
  labels: { type: "array", items: { type: "string" } },
  datasets: {
    type: "array",
    items: {
      type: "object",
      properties: { label: { type: "string" }, data: numbers },
      required: ["label", "data"],
    },
  },
  unit: { type: "string" },
};
const chartForm = {
  type: "object",
  properties: {
    ...panelFields,
    kpis: {
      type: "array",
      items: {
        type: "object",
        properties: {
          label: { type: "string" },
          value: { type: "string" },
          delta: { type: "string" },
        },
        required: ["label", "value"],
      },
    },
    panels: { type: "array", items: { type: "object", properties: panelFields } },
    summary: { type: "string" },
  },
};

/** Draws given data on this computer; a model is asked only to make data out of words. */
export async function runGeminiInteractiveChart(
  input: ChartInput,
  client: GoogleClient,
  model: string,
  signal: AbortSignal,
): Promise<ChartAnswer> {
  if (input.html) {
    const title = input.title || /<title>([^<]*)/i.exec(input.html)?.[1]?.trim() || "Chart";
    return { html: input.html, spec: { title }, usedGoogleApi: false };
  }
  const given = chartSpecFrom(input);
  if (given) return { html: chartPage(given), spec: given, usedGoogleApi: false };
  if (!input.task?.trim()) {
    return {
      error: "There is no data to draw.",
      errorCode: "chart-data-missing",
      usedGoogleApi: false,
    };
  }
  try {
    const prompt = `Turn this into the data of a chart. Use only figures that it gives or that follow from it; invent none.\n\n${input.task}`;
    const answer = await askModel(
      client,
      model,
      { parts: [{ text: prompt }], schema: chartForm },
      signal,
    );
    const spec = chartSpecFrom({ ...jsonIn(answer.text), ...input });
    if (!spec)
      return { error: "No data came back.", errorCode: "chart-data-missing", usedGoogleApi: true };
    return { html: chartPage(spec), spec, usedGoogleApi: true };
  } catch (error) {
    return { ...troubleOf(error, signal), usedGoogleApi: true };
  }
}

export function formatInteractiveChartToolMessage(
  isDashboard: boolean,
  title: string | undefined,
  path: string,
  billing: string,
): string {
  const kind = isDashboard ? "Interactive dashboard" : "Interactive Chart.js chart";
  return `${kind}${title ? ` "${title}"` : ""} rendered and saved to ${path}. Source: ${billing}.`;
}
