import { modelCatalog } from "@zundra/protocol/models";
import type { GoogleQuota, GoogleUsageRecord } from "@zundra/protocol/records/google-account";
import { isRecord, textOf } from "@zundra/protocol/values";
import { googlePlanLabel } from "../google-usage.ts";

type Fields = Record<string, unknown>;

const token = (words: string) => new RegExp(`(?:^|[-_.:/ ])(?:${words})(?=$|[-_.:/ ])`, "i");

/** From the shortest to the longest time after which a limit begins anew. */
const windows = [
  { label: "5-hour limit", named: [token("5h"), /(?:five|5)[ -]hour/i] },
  { label: "Daily limit", named: [token("1d|24h|daily")] },
  { label: "Weekly limit", named: [token("7d|weekly")] },
  { label: "Monthly limit", named: [token("30d|monthly")] },
];
const foreignMakers = /\b(?:claude|gpt|openai|anthropic|third[ -]party)\b/i;
/** Says more of the engine than of the plan. */
const notForUsers = /antigravity|\b(?:cli|acp|sdk|claude|gpt|openai|anthropic)\b/i;

/** 1 to 4, the shortest first; nothing for a quota without a time of its own. */
export function windowRank(id: string, quota: Fields): number | undefined {
  const hint = `${textOf(quota.window)} ${id} ${textOf(quota.displayName)}`;
  const index = windows.findIndex(({ named }) => named.some((form) => form.test(hint)));
  return index === -1 ? undefined : index + 1;
}

export function isThirdPartyQuota(id: string, quota: Fields): boolean {
  const name = `${id} ${textOf(quota.displayName)}`;
  const isForeign = foreignMakers.test(name) && !/gemini|google/i.test(name);
  return /^3p(?:$|[-_.:/ ])/i.test(id) || isForeign;
}

export function quotaLabel(id: string, quota: Fields): string {
  const name = id.toLowerCase().replaceAll("_", "-");
  const model = modelCatalog.find((known) => known.id === name || known.geminiModel === name);
  if (model) return model.displayName;
  const rank = windowRank(id, quota);
  if (rank) return windows[rank - 1]!.label;
  if (/credit/i.test(id)) return "Google AI credits";
  if (/flash/i.test(id)) return "Flash limit";
  if (/pro|premium/i.test(id)) return "Pro limit";
  const shown = textOf(quota.displayName)
    .replace(/\s*remaining$/i, "")
    .trim();
  if (!/^[A-Za-z0-9 .:/()-]{1,48}$/.test(shown) || notForUsers.test(shown)) return "Plan limit";
  return /^(?:Gemini|Google)\b/.test(shown)
    ? shown
    : shown.charAt(0).toUpperCase() + shown.slice(1).toLowerCase();
}

const rank = ([id, quota]: [string, Fields]) => windowRank(id, quota) ?? 99;

/** What pages show of a status; nothing for one that says nothing of quotas. */
export function googleAccountUsage(status: unknown): GoogleUsageRecord | undefined {
  if (!isRecord(status) || status.format !== 1 || !isRecord(status.quotas)) return undefined;
  const checkedAt = textOf(status.checkedAt);
  if (Number.isNaN(Date.parse(checkedAt))) return undefined;
  const tier = googlePlanLabel(status.tier);
  const quotas = Object.entries(status.quotas)
    .filter((entry): entry is [string, Fields] => isRecord(entry[1]))
    .filter(([id, quota]) => !isThirdPartyQuota(id, quota))
    .toSorted((a, b) => rank(a) - rank(b))
    .map(([id, quota]) => ({ label: quotaLabel(id, quota), ...figuresOf(quota) }))
    .filter((quota) => Object.keys(quota).length > 1);
  return { checkedAt, ...(tier && { tier }), quotas };
}

const isNumber = (value: unknown, most: number): value is number =>
  typeof value === "number" && value >= 0 && value <= most;

function figuresOf(quota: Fields): Omit<GoogleQuota, "label"> {
  const { remainingFraction: fraction, remainingAmount: amount, disabled } = quota;
  const reset = Date.parse(textOf(quota.resetAt));
  return {
    ...(isNumber(fraction, 1) && { remainingFraction: fraction }),
    ...(isNumber(amount, Number.MAX_VALUE) && { remainingAmount: amount }),
    ...(!Number.isNaN(reset) && { resetAt: new Date(reset).toISOString() }),
    ...(typeof disabled === "boolean" && { disabled }),
  };
}
