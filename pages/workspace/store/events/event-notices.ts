import type { Translate } from "@zundra/localization/strings";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { Notice, OpenChat, WorkspaceSnapshot } from "../snapshot.ts";

type EventOf<Type extends WorkbenchEvent["type"]> = Extract<WorkbenchEvent, { type: Type }>;

/** The chat shows by itself why its last turn failed. */
export function hasInlineTurnError(chat: Pick<OpenChat, "turns"> | null): boolean {
  const last = chat?.turns.at(-1);
  return last?.status === "failed" && Boolean(last.error?.trim());
}

const placesOfCategories = {
  quota: { label: "feedback.action.manageAccess", section: "custom-api-key" },
  auth: { label: "feedback.action.reconnectGoogleAi", section: "google-billing" },
} as const;

/** What an agent has to say about the chat that is shown, unless the chat says it already. */
export function agentNotice(
  { chatId, severity, category, title, description }: EventOf<"agent-notice">,
  { selected, chat }: WorkspaceSnapshot,
  translate: Translate,
): Notice | undefined {
  const error = severity === "error";
  if (chatId !== selected || (error && hasInlineTurnError(chat))) return undefined;
  const place = category && placesOfCategories[category];
  return {
    message: [title, description].filter(Boolean).join(" · "),
    error,
    ...(severity === "warning" && { tone: severity }),
    ...(error && { kind: "agent-error" }),
    ...(place && {
      action: { label: translate(place.label), tab: "general", section: place.section },
    }),
  };
}
