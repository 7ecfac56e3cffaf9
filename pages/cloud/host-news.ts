import type { WorkspaceEvent } from "../workspace/store/workspace-api.ts";
import type { ChatsOfThisDevice } from "./chats/chat-additions.ts";
import type { ChatNews } from "./chats/chat-news.ts";
import type { FacadeContext } from "./facade-context.ts";

/** The program's own, whichever chats the page shows. */
const passing: ReadonlySet<WorkspaceEvent["type"]> = new Set([
  "account-updated",
  "agents-updated",
  "runtime-preparation",
  "daily-vignette-updated",
  "extensions-updated",
]);

/** Another state of an account or agent, and not only a look at it, changes who can answer and pay. */
function changesAccess(event: WorkspaceEvent): boolean {
  switch (event.type) {
    case "agents-updated":
      return true;
    case "account-updated":
      return event.loginResult !== undefined || !event.googleSubscription?.checking;
    case "runtime-preparation":
      return event.phase === "ready";
    default:
      return false;
  }
}

interface Chats {
  additions: ChatsOfThisDevice;
  news: ChatNews;
}

/** Passes on what the main process tells of this device. Its own chats are no matter of the cloud's pages. */
export function relayHostNews(context: FacadeContext, { additions, news }: Chats): void {
  const { host, emit, configuration, signedIn, onDispose } = context;
  const unsubscribe = host.chats?.onEvent?.((event) => {
    const account = signedIn();
    if (event.type === "local-turn-updated") {
      if (!account || event.uid !== account.uid) return;
      additions.turnUpdated(event.chatId, event.turn);
      account.client.documents
        .held(event.chatId)
        .then((document) => document && account.isCurrent() && news.changed({ document }, account))
        .catch(() => undefined);
      return;
    }
    if (!passing.has(event.type)) return;
    if (changesAccess(event)) configuration.invalidate();
    emit(event);
  });
  let before = "";
  const followBridge = async () => {
    // It is told with every change of the account, too, and reading the settings can bring one.
    const now = JSON.stringify(await host.localBridge?.status?.().catch(() => undefined));
    if (now === before || !signedIn()) return;
    before = now;
    configuration.invalidate();
    configuration.refresh("now");
  };
  const unfollow = host.localBridge?.onStatus?.(() => void followBridge());
  onDispose(() => {
    unsubscribe?.();
    unfollow?.();
  });
}
