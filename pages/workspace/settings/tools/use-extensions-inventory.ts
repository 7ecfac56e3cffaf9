import type { ExtensionsSnapshot } from "@zundra/protocol/records/extensions";
import { useEffect } from "react";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** What agents can use, up to date while the component is there. With `ask`, also what servers say. */
export function useExtensionsInventory(ask?: "new"): ExtensionsSnapshot | undefined {
  const { store, snapshot } = useWorkspace();
  useEffect(() => store.extensions.watch(ask), [store, ask]);
  return snapshot.extensions;
}
