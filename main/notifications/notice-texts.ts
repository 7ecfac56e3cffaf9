import type { Translate } from "@zundra/localization/strings";
import type { AttentionNotice } from "@zundra/protocol/session";

/** What a notice says, without where it leads. */
export type NoticeContent = Pick<AttentionNotice, "agent" | "chatTitle" | "subtitle" | "body">;
type NoticeText = NonNullable<AttentionNotice["body"]>;

export interface NoticeTexts {
  title: string;
  subtitle?: string;
  body: string;
}

/** The agents that are known by names of their own. */
const agentLabels = new Map([
  ["codex", "Codex"],
  ["claude", "Claude Code"],
]);

/** The texts of a notice in the user's language. */
export function noticeTexts(kind: string, notice: NoticeContent, t: Translate): NoticeTexts {
  const { chatTitle } = notice;
  const status = t(`notifications.${kind}.title`);
  const agent = agentLabels.get(notice.agent ?? "");
  const own = notice.subtitle && written(notice.subtitle, t);
  const detail = chatTitle ? own || status : own;
  return {
    title: chatTitle || status,
    subtitle: [agent, detail].filter(Boolean).join(" · ") || undefined,
    body: bodyOf(kind, notice, t),
  };
}

function bodyOf(kind: string, { chatTitle, body }: NoticeContent, t: Translate): string {
  if (!body) return t(`notifications.${kind}.body`);
  const text = written(body, t);
  const isReason = kind === "failed" && chatTitle && "key" in body && text !== "";
  return isReason ? t("notifications.failed.withReason", { reason: text }) : text;
}

function written(text: NoticeText, t: Translate): string {
  return "key" in text ? t(text.key, text.params) : text.text;
}
