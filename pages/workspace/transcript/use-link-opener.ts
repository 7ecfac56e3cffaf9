import { t } from "@zundra/localization/strings";
import { useCallback } from "react";
import { useWorkspace } from "../store/workspace-context.tsx";
import { classifyHref } from "./link-safety.ts";

/** Opens addresses for a chat; `title` names the tab that may be made for one. */
export function useLinkOpener(chatId: string, _title?: string): (address: string) => void {
  const { store } = useWorkspace();
  return useCallback(
    (address) => {
      const target = classifyHref(address);
      const { api } = store;
      const opened =
        target.kind === "external"
          ? api?.app?.openExternal?.(target.value)
          : target.kind === "file" && api?.chats?.reveal?.(chatId, target.value);
      if (!opened) store.setNotice(t("turn.linkBlocked"), true);
      else opened.catch((error: unknown) => store.notices.notifyError(error));
    },
    [store, chatId],
  );
}
