import type { HandoverReason, PageAction } from "./browser-tools.ts";

export type PageRisk = Extract<
  HandoverReason,
  "login_required" | "verification_required" | "payment_handover"
>;
export type ActionRisk = Extract<HandoverReason, "action_approval" | "payment_handover">;

/** Runs in the page, and gives what in it is for its user alone. */
export const pageRiskScript = `(() => {
  const isShown = (element) =>
    element.getClientRects().length > 0 && getComputedStyle(element).visibility !== "hidden";
  const shows = (selector) => [...document.querySelectorAll(selector)].some(isShown);
  const text = (document.body?.innerText ?? "").slice(0, 6000);
  const path = location.pathname;
  if (
    shows('iframe[src*="recaptcha"], iframe[src*="hcaptcha"], iframe[src*="challenges.cloudflare.com"], ' +
      '[data-sitekey], input[autocomplete="one-time-code"]') ||
    /verify you are human|two.factor authentication|enter (?:the )?verification code|人机验证|安全验证|动态验证码/i.test(text)
  ) return "verification_required";
  if (
    shows('input[autocomplete^="cc-"], iframe[src*="checkout.stripe.com"], iframe[src*="paypal.com"]') ||
    /\\/(?:checkout|payment)\\/?$/i.test(path)
  ) return "payment_handover";
  // A field stays one for passwords while the user looks at what they have typed.
  const passwords = (globalThis.passwordFields ??= new Set());
  for (const field of document.querySelectorAll('input[type="password"]')) passwords.add(field);
  if (
    performance.getEntriesByType("navigation")[0]?.responseStatus === 401 ||
    [...passwords].some((field) => field.isConnected && isShown(field)) ||
    /\\/(?:login|signin|sign-in|auth\\/login)(?:\\/|$)/i.test(path) ||
    /sign in to continue|log in to continue|登录后继续|请先登录/i.test(text)
  ) return "login_required";
})()`;

const pays = /pay now|place order|purchase|checkout|confirm payment|付款|支付|下单|购买/i;
const isFinal = /send|submit|publish|delete|remove|confirm|approve|发送|提交|发布|删除|确认|批准/i;

/** What a click on a control of that name may do. */
export const nameRisk = (name: string): ActionRisk | undefined =>
  pays.test(name) ? "payment_handover" : isFinal.test(name) ? "action_approval" : undefined;

/** Runs on an element, and tells whether a click on it may send a form. */
export const submitsScript = `function () {
  const control = this.closest?.("button, input") ?? this;
  if (!control.form) return false;
  return control.localName === "input" || (control.localName === "button" && control.type !== "button");
}`;

/**
 * Keys that use whatever has the focus: a button, or the message that is being written. Shift with Enter begins a new
 * line.
 */
export const isUsingKey = (key: string): boolean =>
  key !== "Shift+Enter" && /(?:^|\+)(?:Enter|Space| )$/.test(key);

/** Clicks, and keys pressed on a control, which is clicked first. */
export const isClick = (action: PageAction): boolean =>
  action.action === "click" || (action.action === "press" && action.ref !== undefined);
