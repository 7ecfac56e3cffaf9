import type { CachedSummary } from "./cache/cached-summary.ts";
import { listedRows } from "./chats/listed-rows.ts";
import type { CloudAccount, FacadeContext } from "./facade-context.ts";
import type { WorkspaceSessionChange } from "./session/session-client.ts";
import { createDebouncedTask } from "./debounced-task.ts";

/** A list that comes in page by page is shown as it grows, but not for each page. In milliseconds. */
const listPause = 250;

type Told = Pick<
  FacadeContext,
  "host" | "emit" | "synced" | "unavailable" | "configuration" | "onAccount"
>;

/** Tells the page what the session client hears of the account, but for what happens in its chats. */
export function tellWorkspaceNews(context: Told): void {
  const { emit, onAccount } = context;
  onAccount((account) => {
    const { client } = account;
    /** Nothing once more has changed than is known. */
    let changed: Map<string, CachedSummary> | undefined = new Map();
    const tellList = async () => {
      const summaries = changed && [...changed.values()];
      changed = new Map();
      try {
        const rows = summaries && (await listedRows(client, summaries));
        if (account.isCurrent()) emit({ type: "chat-list-updated", ...(rows && { rows }) });
      } catch (error) {
        changed = undefined;
        throw error;
      }
    };
    const list = createDebouncedTask(tellList, { delay: listPause, retryDelay: 5000 });
    account.onEnd(() => list.dispose());
    client.onChange((change) => {
      if (change.type === "index") {
        for (const chatId of change.removed ?? []) {
          emit({ type: "chat-deleted", chatId });
          changed?.delete(chatId);
        }
        if (!change.changed) changed = undefined;
        for (const summary of change.changed ?? []) changed?.set(summary.id, summary);
        list.schedule();
      } else tell(change, account, context);
    });
  });
}

function tell(
  change: WorkspaceSessionChange,
  account: CloudAccount,
  { host, emit, synced, unavailable, configuration }: Told,
): void {
  switch (change.type) {
    case "workspace":
      emit({ type: "workspace-changed" });
      configuration.refresh("soon");
      break;
    case "reconnected":
      emit({ type: "workspace-changed" });
      configuration.refresh("now");
      break;
    case "error":
      unavailable(`transport:${change.source}`, change.message);
      break;
    case "recovered":
      synced(`transport:${change.source}`);
      break;
    case "attention": {
      emit(change.message);
      const told = host.notifications?.receiveCloud?.(account.uid, change.message);
      told?.then(
        () => account.isCurrent() && synced("notifications"),
        () =>
          account.isCurrent() &&
          unavailable("notifications", "System notification delivery is unavailable."),
      );
      break;
    }
    case "refused":
      emit({ type: "message-refused", chatId: change.chatId });
      break;
    default:
  }
}
