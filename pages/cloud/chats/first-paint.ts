import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { keptAssistants } from "../assistants/assistants-group.ts";
import type { Configuration } from "../settings/configuration.ts";
import { withDeviceAccounts, withDeviceStatus } from "../settings/merge-configuration.ts";
import { isConfiguration } from "../settings/workspace-configuration.ts";
import type { CachedStart } from "../cache/workspace-cache.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import { chatView, requestsView, rowView } from "./chat-view.ts";

type CachedWorkspace = NonNullable<WorkspaceApi["cachedWorkspace"]>;

interface FirstPaintOptions {
  context: FacadeContext;
  configuration: Configuration;
  /** The chat that the page was opened for. */
  pageChat: string | undefined;
}

/** Gives what the workspace was like last time, before anybody has answered. */
export function firstPaint({
  context,
  configuration,
  pageChat,
}: FirstPaintOptions): CachedWorkspace {
  /** What was read at the sign-in counts once, and only as long as nothing newer has come. */
  let fresh: { account: CloudAccount; start: Promise<CachedStart> } | undefined;
  context.onAccount((account) => {
    fresh = { account, start: account.start };
    const forget = account.client.onChange(({ type }) => {
      if (type !== "document" && type !== "index") return;
      fresh = undefined;
      forget();
    });
  });

  return async (chatId) => {
    const { host, account, unavailable } = context;
    const from = account();
    const known = fresh?.account === from && chatId === pageChat ? fresh.start : undefined;
    fresh = undefined;
    const cache = await from.client.cache;
    const { view } = await (known ?? cache.startup(chatId));
    if (!view || !from.isCurrent() || !isConfiguration(view.bootstrap)) return undefined;

    const { document, summaries, outbox: waiting } = view;
    from.client.stream.watch(document.chat.id).catch(() => {
      if (!from.isCurrent()) return;
      const source = `watch:${document.chat.id}`;
      unavailable(source, "Could not subscribe to this workspace.");
    });
    const status = await host.localBridge?.status?.().catch(() => undefined);
    if (!from.isCurrent()) return undefined;
    const { googleAccount } = host;
    const stored = withDeviceStatus(view.bootstrap, status);
    const hasState = stored.settings.googleSubscription?.online !== undefined;
    const now = googleAccount && hasState ? withDeviceAccounts(stored, { googleAccount }) : stored;
    configuration.take(now, from);
    const assistants = keptAssistants(view.personalBots);
    return {
      chat: chatView(document, { waiting }),
      requests: requestsView(document.requests),
      chats: summaries.map((summary) => rowView(summary)),
      settings: now.settings as never,
      projects: now.projects,
      devices: now.devices ?? [],
      hasKey: now.key.hasKey,
      ...(assistants && { personalBots: assistants }),
    };
  };
}
