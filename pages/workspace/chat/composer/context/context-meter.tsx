import type { Translate } from "@zundra/localization/strings";
import { useTranslation } from "../../../store/language.tsx";
import { useDerived } from "../use-composer-state.ts";
import { type ContextUsage, contextUsageOf } from "./context-usage.ts";

function textOf(state: Exclude<ContextUsage["state"], "known">, t: Translate): string {
  if (state === "compacting") return `${t("tools.compaction")}…`;
  const what = t(state === "compacted" ? "activity.compacted" : "ui.a6e600a10fed");
  return `${what} · ${t("ui.355b477993bc")}`;
}

/** Windows of about a million differ in what is kept of them. */
const shownTotal = (total: number) => (Math.abs(total - 1_000_000) <= 50_000 ? 1_000_000 : total);

/** A ring that fills with the model's memory of the chat. */
export function ContextMeter() {
  const { t, locale } = useTranslation();
  const usage = useDerived(contextUsageOf);
  if (!usage) return null;

  const percent = usage.state === "known" ? usage.percent : 0;
  let label: string;
  let tooltip: string;
  if (usage.state === "known") {
    const format = new Intl.NumberFormat(locale, { notation: "compact", maximumFractionDigits: 1 });
    const tokens = t("composer.contextTokens", {
      used: format.format(usage.used),
      total: format.format(shownTotal(usage.total)),
    });
    label = `${t("composer.contextUsage", { used: percent, left: 100 - percent })} · ${tokens}`;
    tooltip = `${tokens} (${percent}%)`;
  } else label = tooltip = textOf(usage.state, t);

  return (
    <span
      className="context-meter"
      data-high={percent >= 80 || undefined}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- its tooltip can be read by keyboard
      tabIndex={0}
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- it is drawn here
      role="img"
      aria-label={label}
      data-tooltip={tooltip}
    >
      <svg viewBox="0 0 20 20" aria-hidden="true">
        <circle cx="10" cy="10" r="7.5" />
        <circle
          cx="10"
          cy="10"
          r="7.5"
          pathLength="100"
          strokeDasharray={`${percent && Math.max(percent, 4)} 100`}
        />
      </svg>
    </span>
  );
}
