import { useBusyAction } from "../../kit/busy-action.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";

/** Begins a sign-in to a tool server; it goes on in the user's browser. */
export function useConnect() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { busy, run } = useBusyAction();
  const connect = (name: string) =>
    void run(async () => {
      await store.api?.extensions?.loginMcp?.(name);
      store.setNotice(t("notice.signInBrowser"));
      await store.extensions.load();
    });
  return { busy, connect };
}
