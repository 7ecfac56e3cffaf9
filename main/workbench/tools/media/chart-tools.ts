import {
  type ChartInput,
  type GivenPanel,
  hasFunctions,
} from "@zundra/gateway/generation/chart-spec";
import { standaloneChart } from "@zundra/gateway/generation/standalone-chart";
import { InteractionsError } from "@zundra/gateway/interactions";
import type { GoogleClient } from "@zundra/gateway/research/google-client";
import { isRecord } from "@zundra/protocol/values";
import { failure } from "../tool-answers.ts";
import type { ToolCall, ToolHandler } from "../tool-call.ts";
import { requiredText } from "../tool-inputs.ts";
import { unavailableHint } from "../unavailable-hints.ts";
import { imageOutput } from "./image-output.ts";

type Fields = Record<string, unknown>;

/** Draws a chart or a board of charts as a page. Data that is given costs nothing. */
export const renderChart: ToolHandler = async (call) => {
  const { lease, gateway } = call;
  const draw = gateway.runGeminiInteractiveChart;
  if (!draw) return drawByProgram(call);
  const isDashboard = call.tool === "render_dashboard";
  const input = readInput(call.args);
  const hasData = Boolean(input.html ?? input.datasets ?? input.panels) || hasConfiguredData(input);
  const hasGoogle = lease.hasGoogleSource;
  const hint = unavailableHint(call.tool);
  if (!hasData && !input.kpis && !hasGoogle) return call.unavailable(hint);
  if (!hasData && !input.kpis) call.useProvider("gemini");
  call.progress(
    isDashboard
      ? "Building interactive executive dashboard..."
      : "Building interactive chart visualization...",
  );
  const client = hasGoogle ? call.googleClient() : noClient;
  const answer = await draw(input, client, call.model, call.signal);
  call.checkActive();
  const { html, spec, usedGoogleApi, error, httpStatus } = answer;
  if (lease.notePayment(httpStatus)) return call.unavailable(hint);
  if (error || !html) {
    return failure(
      isDashboard
        ? "Interactive dashboard rendering failed. Supply panel/KPI data or valid HTML and retry."
        : "Interactive chart rendering failed. Supply actual chart data or a valid Chart.js configuration and retry.",
    );
  }
  const htmlPath = await call.save("html", await standaloneChart(html));
  const billing = usedGoogleApi ? lease.billingLabel : "Local rendering";
  const words = gateway.formatInteractiveChartToolMessage(
    isDashboard,
    spec?.title,
    htmlPath,
    billing,
  );
  const note = hasFunctions(input)
    ? " Functions in its options were left out: only values can be given."
    : "";
  return call.answer(words + note, {
    source: usedGoogleApi ? "gemini" : "local",
    billing,
    kind: "chartjs",
    chartSpec: spec,
    html,
    htmlPath,
    attemptedProviders: usedGoogleApi ? ["gemini"] : [],
  });
};

/** For data that must do without a model. */
const noClient: GoogleClient = {
  create: refuse,
  generateContent: refuse,
  withUploadedFiles: refuse,
};

function refuse(): Promise<never> {
  const message =
    "No Google API source is available to convert natural language into a chart specification.";
  return Promise.reject(new InteractionsError(402, message));
}

const textField = (value: unknown) => (typeof value === "string" ? value : undefined);
const listField = (value: unknown) => (Array.isArray(value) ? (value as unknown[]) : undefined);
const recordField = (value: unknown) => (isRecord(value) ? value : undefined);

/** Leaves out what is missing or of another kind. */
const present = <Value extends object>(fields: Value) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as {
    [Name in keyof Value]?: Exclude<Value[Name], undefined>;
  };

const panelFields = (given: Fields) => ({
  title: textField(given.title),
  subtitle: textField(given.subtitle),
  chartType: textField(given.chart_type),
  labels: listField(given.labels),
  datasets: listField(given.datasets)?.filter(isRecord),
  unit: textField(given.unit),
  options: recordField(given.options),
  chartConfig: recordField(given.chart_config),
});

function readInput(args: Fields): ChartInput {
  const panels = listField(args.panels)
    ?.filter(isRecord)
    .map((panel): GivenPanel => {
      const span = panel.span === 1 || panel.span === 2 ? panel.span : undefined;
      return present({ ...panelFields(panel), span });
    });
  return present({
    ...panelFields(args),
    task: textField(args.task),
    chartTypes: listField(args.chart_types)?.filter((type) => typeof type === "string"),
    html: textField(args.html) || undefined,
    kpis: listField(args.kpis),
    panels: panels?.length ? panels : undefined,
    summary: textField(args.summary),
  });
}

const hasConfiguredData = ({ chartConfig }: ChartInput) =>
  isRecord(chartConfig?.data) && Array.isArray(chartConfig.data.datasets);

/** Where no page can be drawn, a program of the model's draws a picture. */
async function drawByProgram(call: ToolCall) {
  const task = requiredText(call.args.task, "Chart task");
  const { lease, gateway } = call;
  if (!lease.payment.key || lease.isOutOfCredit) {
    return call.unavailable(unavailableHint(call.tool));
  }
  call.useProvider("gemini");
  const answer = await gateway.runGoogleCodeExecution(
    task,
    call.googleClient(),
    call.model,
    call.signal,
  );
  return imageOutput(call, answer, { provider: "gemini", attemptedProviders: ["gemini"] });
}
