import type { HandoverReason } from "./browser-tools.ts";

export type PageRisk = Extract<
  HandoverReason,
  "login_required" | "verification_required" | "payment_handover"
>;
export type ActionRisk = Extract<HandoverReason, "action_approval" | "payment_handover">;

const isShown = `((element) =>
  element.getClientRects().length > 0 && getComputedStyle(element).visibility !== "hidden")`;

/** Whatever a field calls itself: what is shown as dots is for its user alone. */
export const isSecret = `((field) => field.type === "password" || /password/.test(field.autocomplete ?? "") ||
  !["none", "", undefined].includes(getComputedStyle(field).webkitTextSecurity))`;

/** Runs in the page, and gives what in it is for its user alone. */
export const pageRiskScript = `(() => {
  const isShown = ${isShown};
  const roots = [document];
  for (const root of roots) {
    for (const element of root.querySelectorAll("*")) {
      const inner = element.shadowRoot ?? element.contentDocument;
      if (inner && (element.shadowRoot || isShown(element))) roots.push(inner);
    }
  }
  const all = (selector) => roots.flatMap((root) => [...root.querySelectorAll(selector)]);
  const shows = (selector) => all(selector).some(isShown);
  // The text of a whole large page takes long to put together.
  let text = "";
  const read = (node) => {
    if (text.length > 6000) return;
    const isLarge = node.childElementCount > 0 && node.getElementsByTagName("*").length > 50;
    if (node.nodeType === 1 && getComputedStyle(node).display === "none") return;
    if (isLarge) node.childNodes.forEach(read);
    else text += (node.innerText ?? (node.nodeType === 3 ? node.data : "")) + "\\n";
  };
  if (document.body) read(document.body);
  text = text.slice(0, 6000);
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
  for (const field of all("input, textarea").filter(${isSecret})) passwords.add(field);
  if (
    performance.getEntriesByType("navigation")[0]?.responseStatus === 401 ||
    [...passwords].some((field) => field.isConnected && isShown(field)) ||
    /\\/(?:login|signin|sign-in|auth\\/login)(?:\\/|$)/i.test(path) ||
    /sign in to continue|log in to continue|登录后继续|请先登录/i.test(text)
  ) return "login_required";
})()`;

const pays =
  /^pay$|pay (?:now|with|by|\p{Sc}|\d)|buy (?:it )?now|order now|place (?:(?:your|my|the|an) )?order|purchase|check ?out|confirm payment|付款|支付|下单|购买/iu;
/** In languages of which we know less, a yes is asked for before paying, too. */
const isFinal = new RegExp(
  [
    "send|submit|publish|delete|remove|confirm|approve|发送|提交|发布|删除|确认|批准",
    "senden|löschen|entfernen|bestätigen|kaufen|bezahlen|bestellen|veröffentlichen",
    "envoyer|supprimer|confirmer|valider|acheter|payer|commander|publier",
    "enviar|eliminar|borrar|excluir|apagar|confirmar|comprar|pagar|publicar",
    "invia|elimina|conferma|acquista|paga|pubblica",
    "отправить|удалить|подтвердить|купить|оплатить|опубликовать",
    "送信|削除|確認|確定|購入|支払|注文|投稿|傳送|刪除|購買|付費|結帳",
    "보내기|전송|삭제|확인|구매|결제|주문|게시",
  ].join("|"),
  "i",
);

/** What a click on a control that is called so may do. */
export function nameRisk(names: readonly string[]): ActionRisk | undefined {
  // Spaces that don't break, and marks that nobody sees, change nothing of what is read.
  const read = names.map((name) =>
    name
      .normalize("NFKC")
      .replaceAll(/\p{Cf}/gu, "")
      .replaceAll(/\s+/g, " ")
      .trim(),
  );
  if (read.some((name) => pays.test(name))) return "payment_handover";
  return read.some((name) => isFinal.test(name)) ? "action_approval" : undefined;
}

/** What the mouse or a key would use. */
export interface PageUse {
  /** All that is written on it. */
  names: string[];
  /** A click on it may send a form. */
  submits: boolean;
  /** Takes text. */
  writes: boolean;
  isSecret: boolean;
  /** It lies in the frame of another site, into which nobody sees from here. */
  isForeign: boolean;
}

/**
 * Runs in the page, on a control or on nothing: gives what lies at the place, or else has the focus. Within a control
 * there may be another.
 */
export const useScript = `function (x, y) {
  const labelled = "a, button, summary, label, [role=button], [role=link], [role=tab], [role=option], [role^=menuitem]";
  const usable = labelled + ", input, select, textarea, iframe, [tabindex], [contenteditable], [role]";
  const inner = (root) => x === undefined ? root.activeElement : root.elementFromPoint(x, y);
  const deepest = (root) => {
    const hit = inner(root);
    const within = hit?.shadowRoot ?? (x === undefined ? hit?.contentDocument : undefined);
    const next = within && inner(within);
    return next && next !== hit ? deepest(within) : hit;
  };
  const control = this?.getRootNode ? this : undefined;
  const hit = deepest(control?.getRootNode() ?? document);
  const used = [];
  for (let node = hit; node; node = node === control ? undefined : node.parentNode ?? node.host) {
    if (!node.matches?.(usable) && node !== control) continue;
    used.push(node, ...(node.control ? [node.control] : []));
    if (!control) break;
  }
  const names = used.flatMap((node) => [
    node.ariaLabel, node.title, node.alt,
    node.matches("input[type=submit], input[type=button], input[type=reset]") && node.value,
    node.matches(labelled) && node.innerText,
  ]);
  const isField = (node) => node.isContentEditable ||
    node.matches("textarea, input:not([type=submit], [type=button], [type=reset], [type=image], [type=checkbox], [type=radio])");
  const [first] = used;
  return {
    names: names.filter(Boolean).map((name) => name.slice(0, 240)),
    submits: used.some((node) => {
      const sender = node.closest("button, input") ?? node;
      return Boolean(sender.form) && (sender.localName === "input" ||
        (sender.localName === "button" && sender.type !== "button"));
    }),
    writes: Boolean(first && isField(first)),
    isSecret: Boolean(first?.matches("input, textarea") && ${isSecret}(first)),
    isForeign: first?.localName === "iframe",
  };
}`;

/**
 * Keys that use whatever has the focus: a button, or the message that is being written. Shift with Enter begins a new
 * line.
 */
export const isUsingKey = (key: string): boolean =>
  key !== "Shift+Enter" && /(?:^|\+)(?:Enter|Space| )$/.test(key);
