import { useState } from "react";
import type { ChatViewCaches } from "../chat-view/chat-view-caches.ts";
import { chatViewCachesOf } from "./chat-view-resources.ts";
import { useWorkspace } from "./workspace-context.tsx";

const allUnsent = new WeakMap<ChatViewCaches, Map<string, unknown>>();

function unsentOf(owner: ChatViewCaches): Map<string, unknown> {
  const unsent = allUnsent.get(owner) ?? new Map<string, unknown>();
  allUnsent.set(owner, unsent);
  return unsent;
}

/**
 * State for what is typed into a field that goes away with its chat or tab: it is there again when the field
 * comes back, until it is forgotten or somebody else uses the page. `key` names the field.
 */
export function useUnsent<Value>(
  key: string,
  first: () => Value,
): [value: Value, set: (value: Value) => void, forget: () => void] {
  const { store } = useWorkspace();
  const unsent = unsentOf(chatViewCachesOf(store));
  const read = () => ({ key, value: unsent.has(key) ? (unsent.get(key) as Value) : first() });
  const [held, setHeld] = useState(read);
  const { value } = held.key === key ? held : read();
  const set = (now: Value) => {
    unsent.set(key, now);
    setHeld({ key, value: now });
  };
  return [value, set, () => void unsent.delete(key)];
}
