import { onChatViewCachesDisposed } from "../../facts/caches/chat-view-caches.ts";
import type { WorkspaceController } from "../../store/workspace-controller.ts";
import { EmbedLoadScheduler } from "./load-scheduler.ts";
import { ParkedPlayers } from "./parked-players.ts";

/** What the players of a conversation share. */
class EmbedScope {
  readonly scheduler = new EmbedLoadScheduler();
  readonly players = new ParkedPlayers();
  /** Films that the user has started, and whether they begin at once, by chat and address. */
  readonly #started = new Map<string, boolean>();
  readonly #unsubscribe: (() => void) | undefined;

  constructor({ api }: WorkspaceController) {
    this.#unsubscribe = api?.app?.onEmbedFailure?.(({ url }) => {
      this.players.fail(url.replace(/^zundra-media:/, ""));
    });
  }

  /** Whether a film was started, and then whether it begins at once. */
  startOf(chatId: string, embedUrl: string): boolean | undefined {
    return this.#started.get(`${chatId}\0${embedUrl}`);
  }

  rememberStart(chatId: string, embedUrl: string, autoplay: boolean): void {
    const known = this.startOf(chatId, embedUrl) ?? false;
    this.#started.set(`${chatId}\0${embedUrl}`, known || autoplay);
  }

  forgetStart(chatId: string, embedUrl: string): void {
    this.#started.delete(`${chatId}\0${embedUrl}`);
  }

  dispose(): void {
    this.#unsubscribe?.();
    this.players.dispose();
    this.scheduler.clear();
    this.#started.clear();
  }
}

const scopes = new Map<WorkspaceController, EmbedScope>();

export function embedScopeOf(store: WorkspaceController): EmbedScope {
  const known = scopes.get(store);
  if (known) return known;
  const scope = new EmbedScope(store);
  scopes.set(store, scope);
  return scope;
}

/** Ends all players, as the conversation goes away. */
export function disposeEmbedScope(store: WorkspaceController): void {
  scopes.get(store)?.dispose();
  scopes.delete(store);
}

// Another account's players are nobody's business.
onChatViewCachesDisposed(() => {
  for (const store of scopes.keys()) disposeEmbedScope(store);
});
