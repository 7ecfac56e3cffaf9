import type { Translate } from "@zundra/localization/strings";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import { userErrorText } from "@zundra/protocol/user-error";
import { friendlyErrorText } from "./error-feedback.ts";
import { errorMessageText, parseErrorMarker, quotaResetText } from "./error-markers.ts";

/** A button that opens the settings where the failure can be mended. */
export interface FeedbackAction {
  label: string;
  tab: string;
  section: string | null;
}

/** The banner of a failed turn. */
export interface ErrorFeedback {
  title: string;
  body: string;
  actions: FeedbackAction[];
}

/** Who worked, who paid, and who else could. */
export interface FeedbackContext {
  agent?: string | undefined;
  billingSource?: GoogleBilling | undefined;
  customKeyActive?: boolean | undefined;
  creditsAvailable?: boolean | undefined;
  googleConnected?: boolean | undefined;
  /** Here only the user's own key can pay: neither a Google plan nor credits are offered. */
  hasOnlyKeys?: boolean | undefined;
}

/** A banner before it is put into words. */
interface Advice {
  title: string;
  body: string;
  /** There is a second form of the body, which says when a quota is full again. */
  tellsReset?: boolean;
  actions: readonly Remedy[];
}

type Remedy = readonly [label: string, section: string | null, tab?: string];

const addApiKey: Remedy = ["feedback.action.addApiKey", "custom-api-key"];
const updateApiKey: Remedy = ["feedback.action.updateApiKey", "custom-api-key"];
const zundraCredits: Remedy = ["feedback.action.zundraCredits", "zundra-credits"];
const connectGoogle: Remedy = ["feedback.action.connectGoogleAi", "google-billing"];
const reconnectGoogle: Remedy = ["feedback.action.reconnectGoogleAi", "google-billing"];
const manageGoogle: Remedy = ["feedback.action.manageAccess", "google-billing"];
const manageCredits: Remedy = ["feedback.action.manageAccess", "zundra-credits"];
const agentAccounts: Remedy = ["feedback.action.agentAccounts", "agentAccounts", "models"];
const openSettings: Remedy = ["settings.title", null];
const openAgents: Remedy = ["settings.agents", null, "agents"];
const manageStorage: Remedy = ["storage.manage", "cloud-storage"];
const switchSource = (section: string): Remedy => ["feedback.action.switchSource", section];

/** What to say of a failed turn, and where the user can do something about it. */
export function errorFeedback(
  message: unknown,
  t: Translate,
  context: FeedbackContext = {},
): ErrorFeedback {
  const advice = adviceFor(message, context);
  if (!advice) {
    const title = t(`feedback.${parseErrorMarker(message)}.title`);
    return { title, body: friendlyErrorText(message, t), actions: [] };
  }
  const reset = advice.tellsReset ? quotaResetText(message) : undefined;
  const body = reset ? t(advice.body.replace(".body", ".bodyReset"), { reset }) : t(advice.body);
  return {
    title: t(advice.title),
    body: userErrorText(errorMessageText(message), t) ?? body,
    actions: advice.actions.map(([label, section, tab = "general"]) => ({
      label: t(label),
      tab,
      section,
    })),
  };
}

function adviceFor(message: unknown, context: FeedbackContext): Advice | undefined {
  if (errorMessageText(message).includes("storage_quota_exceeded")) {
    return { title: "storage.paused", body: "storage.quotaExceeded", actions: [manageStorage] };
  }
  const { billingSource } = context;
  switch (parseErrorMarker(message)) {
    case "subscriptionQuota":
      return subscriptionQuota(context);
    case "quota":
      if (billingSource === "google-subscription") return subscriptionQuota(context);
      if (billingSource === "google-api") return apiKeyQuota(message, context);
      if (billingSource === "zundra-credits") return creditsQuota(context);
      return plainAdvice("quota", manageGoogle);
    case "credits":
      return creditsUsedUp(context);
    case "key":
      return billingSource === "google-api"
        ? apiKeyInvalid(context)
        : plainAdvice("key", openSettings);
    case "modelAccess":
      return modelAccess(context);
    case "account":
      return accountAdvice(message, context);
    case "component":
      return plainAdvice("component", openAgents);
    case "handoff":
      return { title: "feedback.general.title", body: "local.feedback.handoff", actions: [] };
    default:
      return undefined;
  }
}

const plainAdvice = (kind: string, ...actions: Remedy[]): Advice => ({
  title: `feedback.${kind}.title`,
  body: `feedback.${kind}.body`,
  actions,
});

/** Our own agent can also work on the user's Google subscription; the others can't. */
const isPrimary = ({ agent }: FeedbackContext) => !agent || isZundraAgent(agent);
const hasGoogle = (context: FeedbackContext) => isPrimary(context) && !!context.googleConnected;

function subscriptionQuota({ customKeyActive, creditsAvailable }: FeedbackContext): Advice {
  const canSwitch = customKeyActive || creditsAvailable;
  return {
    title: "feedback.subscriptionQuota.title",
    body: `feedback.subscriptionQuota.body${canSwitch ? "Switch" : ""}`,
    tellsReset: true,
    actions: canSwitch ? [switchSource("google-billing")] : [addApiKey, zundraCredits],
  };
}

function apiKeyQuota(message: unknown, context: FeedbackContext): Advice {
  const advice = { title: "feedback.apiKeyQuota.title", tellsReset: true };
  const body = "feedback.apiKeyQuota.body";
  if (context.hasOnlyKeys && !quotaResetText(message)) {
    return { title: advice.title, body: "feedback.quota.body", actions: [] };
  }
  if (hasGoogle(context) || context.creditsAvailable || context.hasOnlyKeys) {
    return { ...advice, body: `${body}Switch`, actions: [switchSource("custom-api-key")] };
  }
  return isPrimary(context)
    ? { ...advice, body, actions: [connectGoogle, zundraCredits] }
    : { ...advice, body: `${body}ApiOnly`, actions: [zundraCredits] };
}

function creditsQuota(context: FeedbackContext): Advice {
  const title = "feedback.quota.title";
  const body = "feedback.creditsQuota.body";
  if (hasGoogle(context) || context.customKeyActive) {
    return { title, body: `${body}Switch`, actions: [switchSource("zundra-credits")] };
  }
  return isPrimary(context)
    ? { title, body, actions: [connectGoogle, addApiKey] }
    : { title, body: `${body}ApiOnly`, actions: [addApiKey] };
}

function creditsUsedUp(context: FeedbackContext): Advice {
  const title = "feedback.credits.title";
  const body = "feedback.credits.body";
  if (hasGoogle(context) || context.customKeyActive) {
    return { title, body: `${body}Switch`, actions: [manageCredits] };
  }
  return isPrimary(context)
    ? { title, body, actions: [addApiKey, connectGoogle, zundraCredits] }
    : { title, body: `${body}ApiOnly`, actions: [addApiKey, zundraCredits] };
}

function apiKeyInvalid(context: FeedbackContext): Advice {
  const title = "feedback.apiKeyInvalid.title";
  const body = "feedback.apiKeyInvalid.body";
  if (context.hasOnlyKeys) return { title, body: "general.keyRejected", actions: [updateApiKey] };
  if (hasGoogle(context) || context.creditsAvailable) {
    return { title, body: `${body}Switch`, actions: [updateApiKey] };
  }
  return isPrimary(context)
    ? { title, body, actions: [updateApiKey, connectGoogle] }
    : { title, body: `${body}ApiOnly`, actions: [updateApiKey, zundraCredits] };
}

function modelAccess(context: FeedbackContext): Advice {
  const { billingSource, customKeyActive, creditsAvailable } = context;
  const canSwitch =
    (hasGoogle(context) && billingSource !== "google-subscription") ||
    (customKeyActive && billingSource !== "google-api") ||
    (creditsAvailable && billingSource !== "zundra-credits");
  return {
    title: "feedback.modelAccess.title",
    body: `feedback.modelAccess.body${canSwitch ? "Switch" : ""}`,
    actions: [canSwitch ? switchSource("google-billing") : manageGoogle],
  };
}

function accountAdvice(message: unknown, context: FeedbackContext): Advice {
  if (/\b(?:codex|claude|chatgpt|anthropic|openai)\b/i.test(errorMessageText(message))) {
    const body = "feedback.agentAccount.body";
    return { title: "feedback.account.title", body, actions: [agentAccounts] };
  }
  if (context.billingSource !== "google-subscription") return plainAdvice("account", openSettings);
  const canSwitch = context.customKeyActive || context.creditsAvailable;
  return {
    title: "feedback.googleAuth.title",
    body: `feedback.googleAuth.body${canSwitch ? "Switch" : ""}`,
    actions: canSwitch ? [reconnectGoogle] : [reconnectGoogle, addApiKey],
  };
}
