import { useEffect, useLayoutEffect } from "react";
import type { ReactNode } from "react";
import { bindChatViewCaches } from "./chat-view-resources.ts";
import { LanguageSync } from "./language.tsx";
import { followAppearance } from "./settings/appearance.ts";
import { useWorkspace, WorkspaceProvider } from "./workspace-context.tsx";
import type { WorkspaceController } from "./workspace-controller.ts";

/** Keeps the page light or dark as the user wants it. */
function AppearanceSync() {
  const { appearance = "system" } = useWorkspace().snapshot.settings.preferences;
  useLayoutEffect(() => followAppearance(appearance), [appearance]);
  return null;
}

/** Gives what is inside a store, and the page the look and language that the store tells. */
export function WorkspaceRoot({
  store,
  children,
}: {
  store: WorkspaceController;
  children: ReactNode;
}) {
  useEffect(() => bindChatViewCaches(store), [store]);
  return (
    <WorkspaceProvider store={store}>
      <AppearanceSync />
      <LanguageSync />
      {children}
    </WorkspaceProvider>
  );
}
