import { legacyZundra } from "@zundra/protocol/engine-identity";
import type { UsageSummary } from "@zundra/protocol/records/usage";
import { Callout } from "../../kit/callout.tsx";
import { AgentIcon } from "../../kit/icons/agent-icon.tsx";
import { EmptyState, Switch } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { isWebClient } from "../../store/page/is-web-client.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { usePreferences } from "../use-preferences.ts";
import { usageByAgent } from "./agent-rows.ts";
import { UsageCalendar } from "./usage-calendar.tsx";
import { formatCount, tokenCoverageNote } from "./usage-text.ts";
import { useUsage } from "./use-usage.ts";
import "./usage.css";

const agentNames: Readonly<Record<string, string>> = {
  zundra: "Zundra",
  codex: "Codex",
  claude: "Claude",
  [legacyZundra.agent]: "Antigravity",
};

/** How much the user has worked with the agents, a year at a time. */
export function UsagePage() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { shown, years, chooseYear, hasFailed, reload } = useUsage();
  if (!store.api?.usage?.summary) return <NobodyCounts />;
  if (!shown) {
    return hasFailed ? (
      <Callout tone="error" action={{ label: t("error.interfaceRetry"), onClick: reload }}>
        {t("usage.loadFailed")}
      </Callout>
    ) : (
      <output className="settings-note">{t("ui.6e9d223b2c74")}</output>
    );
  }
  const { summary, year } = shown;
  return (
    <div className="settings-page usage">
      {snapshot.settings.appVersion === "UI preview" && <Callout>{t("ui.47a16907da46")}</Callout>}
      {hasFailed && <Callout tone="error">{t("usage.loadFailed")}</Callout>}
      <Metrics summary={summary} year={year} />
      <UsageCalendar
        key={year}
        data={summary}
        year={year}
        knownYears={years}
        onChangeYear={chooseYear}
      />
      <SettingsGroup title={t("ui.0cb8a702286d")}>
        <AgentTable summary={summary} />
        {!isWebClient(store) && <OutsideUse />}
      </SettingsGroup>
      <TokenDetails summary={summary} />
      <p className="settings-note usage-footnote">
        {t(isWebClient(store) ? "usage.webFootnote" : "local.usage.footnote")}
      </p>
    </div>
  );
}

function NobodyCounts() {
  const { t } = useTranslation();
  return <EmptyState title={t("ui.4471ce21929a")}>{t("ui.438cf18e9838")}</EmptyState>;
}

function Metrics({ summary: { totals }, year }: { summary: UsageSummary; year: number }) {
  const { t } = useTranslation();
  const { totalTokens, unknownTokenEvents } = totals;
  const coverage = totalTokens === null ? "ui.355b477993bc" : "ui.30b27caae385";
  return (
    <dl className="usage-metrics">
      <UsageMetric
        label={t("ui.a039dfb9628b")}
        count={totalTokens}
        isShort
        detail={t(unknownTokenEvents > 0 ? "ui.2febcb46cb52" : coverage)}
      />
      <UsageMetric label={t("shell.work")} count={totals.sessions} detail={t("ui.6e6350e6dee1")} />
      <UsageMetric
        label={t("ui.53cf0c9bbf40")}
        count={totals.turns}
        detail={t("ui.23c952fa757b")}
      />
      <UsageMetric
        label={t("ui.6cbebfa2c599")}
        count={totals.activeDays}
        detail={t("usage.inYear", { year: String(year) })}
      />
    </dl>
  );
}

interface UsageMetricProps {
  label: string;
  count: number | null;
  isShort?: boolean;
  detail: string;
}

function UsageMetric({ label, count, isShort = false, detail }: UsageMetricProps) {
  return (
    <div className="usage-metric">
      <dt>{label}</dt>
      <dd>
        <strong {...fullCount(count, isShort)}>{formatCount(count, isShort)}</strong>
        <span>{detail}</span>
      </dd>
    </div>
  );
}

/** The whole figure, where less than that is shown. */
function fullCount(count: number | null, isShort = true) {
  const full = formatCount(count);
  return { "data-tooltip": full === formatCount(count, isShort) ? undefined : full };
}

function AgentTable({ summary }: { summary: UsageSummary }) {
  const { t } = useTranslation();
  const [{ nativeHistorySync }] = usePreferences();
  return (
    <table className="usage-table">
      <thead>
        <tr>
          <th scope="col">{t("agent.menuHeading")}</th>
          <th scope="col">{t("shell.work")}</th>
          <th scope="col">{t("ui.53cf0c9bbf40")}</th>
          <th scope="col">{t("ui.d7d5739c8b0a")}</th>
        </tr>
      </thead>
      <tbody>
        {usageByAgent(summary, nativeHistorySync === true).map((row) => (
          <tr key={row.agent}>
            <th scope="row">
              <AgentIcon agent={row.agent} />
              {agentNames[row.agent]}
            </th>
            <td>{formatCount(row.sessions)}</td>
            <td>{formatCount(row.turns)}</td>
            <td {...fullCount(row.totalTokens)}>
              <span>{formatCount(row.totalTokens, true)}</span>
              {row.unknownTokenEvents > 0 && row.totalTokens !== null && (
                <small>{t("ui.a4d50fb85403")}</small>
              )}
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/** Whether the agents' own histories are read, too. */
function OutsideUse() {
  const { t } = useTranslation();
  const [preferences, change] = usePreferences();
  const title = t("local.usage.outside");
  return (
    <div className="card">
      <SettingsRow
        title={title}
        description={t("local.usage.outsideNote")}
        control={
          <Switch
            label={title}
            checked={preferences.nativeHistorySync === true}
            onChange={(isOn) => change({ nativeHistorySync: isOn })}
          />
        }
      />
    </div>
  );
}

function TokenDetails({ summary: { totals } }: { summary: UsageSummary }) {
  const { t } = useTranslation();
  const details = [
    ["activity.input", totals.inputTokens],
    ["activity.imageOutput", totals.outputTokens],
    ["ui.876a4379087b", totals.cachedInputTokens],
    ["ui.a20d12c5e9c4", totals.reasoningTokens],
  ] as const;
  return (
    <SettingsGroup title={t("ui.b3d579bcd88b")} note={tokenCoverageNote(totals)}>
      <dl className="usage-details">
        {details.map(([key, count]) => (
          <div key={key}>
            <dt>{t(key)}</dt>
            <dd>{formatCount(count)}</dd>
          </div>
        ))}
      </dl>
    </SettingsGroup>
  );
}
