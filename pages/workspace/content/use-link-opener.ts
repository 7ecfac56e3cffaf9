import { t } from "@zundra/localization/strings";
import { isGroundingRedirectHost } from "@zundra/protocol/addresses";
import { useCallback } from "react";
import { projectPreviewItem } from "../facts/artifacts/canvas-items.ts";
import { classifyLink } from "../facts/links/link-safety.ts";
import { sourceHostName } from "../facts/links/source-labels.ts";
import { resolveSourceUrl } from "../facts/links/source-redirects.ts";
import { isReadOnlyShare } from "../store/share-runtime.ts";
import { useWorkspace } from "../store/workspace-context.tsx";
import type { WorkspaceController } from "../store/workspace-controller.ts";
import { chatFoldersOf, knownFolderOf } from "./links/chat-folders.ts";
import { parseFileReference } from "./links/file-reference.ts";
import type { FileReference } from "./links/file-reference.ts";
import { goOnInPage } from "./links/go-on-in-page.ts";
import { servingChat } from "./links/served-page.ts";

interface Opening {
  store: WorkspaceController;
  chatId: string;
  /** Names the tab that may be made. */
  title?: string | undefined;
}

const isOpenChat = ({ store, chatId }: Opening) => store.getSnapshot().chat?.id === chatId;

/** Follows a link of the search service to its page, unless the user has left the chat meanwhile. */
async function openRedirect(address: string, opening: Opening): Promise<void> {
  const { store } = opening;
  const url = await resolveSourceUrl(store.api, address);
  if (!isOpenChat(opening)) return;
  if (url) await openAddress(url, opening);
  else store.setNotice(t("source.unavailable"), true);
}

async function openFile({ path, lines }: FileReference, opening: Opening): Promise<void> {
  const { store, chatId } = opening;
  const folders = chatFoldersOf(store.getSnapshot(), chatId);
  const folder = lines ? undefined : knownFolderOf(folders, chatId, path);
  if (folder?.kind === "project") {
    store.canvas.openCanvas(projectPreviewItem(folder.preview, chatId));
    return;
  }
  await store.canvas.openCanvasFile(chatId, path, {
    ...(folder && { literalPath: true }),
    ...(lines && { lineRange: lines, viewMode: "code" }),
  });
}

/**
 * Websites open beside the chat where the program has a browser, and otherwise in the user's own. That one wouldn't
 * find what another computer serves for itself.
 */
async function openWebsite(address: string, { store, chatId, title }: Opening): Promise<void> {
  const isBeside = store.api?.browser?.open || servingChat(store, { chatId }, address);
  if (!isBeside || isReadOnlyShare(store)) {
    await store.api?.app?.openExternal?.(address);
    return;
  }
  store.canvas.openCanvas({
    id: `web:${chatId}:${address}`,
    kind: "web",
    title: title || sourceHostName(address),
    subtitle: address,
    url: address,
    language: "url",
    content: "",
    chatId,
  });
  goOnInPage(store);
}

async function openAddress(address: string, opening: Opening): Promise<void> {
  const target = classifyLink(address);
  const file = target.kind === "external" ? undefined : parseFileReference(address);
  if (!opening.store.api || (target.kind === "blocked" && !file)) {
    opening.store.setNotice(t("turn.linkBlocked"), true);
  } else if (isGroundingRedirectHost(address)) {
    await openRedirect(address, opening);
  } else if (file) {
    await openFile(file, opening);
  } else if (target.kind === "external") {
    await openWebsite(target.value, opening);
  }
}

/** Opens addresses for a chat; `title` names the tab that may be made for one. */
export function useLinkOpener(chatId: string, title?: string): (address: string) => void {
  const { store } = useWorkspace();
  return useCallback(
    (address) => {
      openAddress(address, { store, chatId, title }).catch((error: unknown) =>
        store.notices.notifyError(error),
      );
    },
    [store, chatId, title],
  );
}
