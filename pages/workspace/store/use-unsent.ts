import { useState } from "react";
import { useWorkspace } from "./workspace-context.tsx";

/**
 * State for what is typed into a field that goes away with its chat or tab: it is there again when the field
 * comes back, until it is forgotten or somebody else uses the page. `key` names the field. `isSecret`: it isn't
 * saved, and gone after a reload.
 */
export function useUnsent<Value>(
  key: string,
  first: () => Value,
  { isSecret = false } = {},
): [value: Value, set: (value: Value) => void, forget: () => void] {
  const { fields } = useWorkspace().store.drafts;
  const read = () => ({ key, value: fields.has(key) ? (fields.get(key) as Value) : first() });
  const [held, setHeld] = useState(read);
  const { value } = held.key === key ? held : read();
  const set = (now: Value) => {
    fields.set(key, now, isSecret);
    setHeld({ key, value: now });
  };
  return [value, set, () => fields.delete(key)];
}
