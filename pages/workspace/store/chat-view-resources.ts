import { ChatViewCaches } from "../facts/caches/chat-view-caches.ts";
import type { WorkspaceController } from "./workspace-controller.ts";

interface Resources {
  owner: string;
  caches: ChatViewCaches;
}

const resources = new WeakMap<WorkspaceController, Resources>();

function ownerOf(store: WorkspaceController): string {
  const { status, user } = store.getSnapshot().identity;
  return `${status} ${user?.uid}`;
}

function release(store: WorkspaceController): void {
  resources.get(store)?.caches.dispose();
  resources.delete(store);
}

/** What the chat view has loaded for whoever uses the page now. */
export function chatViewCachesOf(store: WorkspaceController): ChatViewCaches {
  const owner = ownerOf(store);
  const known = resources.get(store);
  if (known?.owner === owner) return known.caches;
  release(store);
  const caches = new ChatViewCaches();
  resources.set(store, { owner, caches });
  return caches;
}

/** Drops what was loaded as soon as somebody else uses the page, and when the returned function is called. */
export function bindChatViewCaches(store: WorkspaceController): () => void {
  const unsubscribe = store.subscribe(() => {
    const known = resources.get(store);
    if (known && known.owner !== ownerOf(store)) release(store);
  });
  return () => {
    unsubscribe();
    release(store);
  };
}
