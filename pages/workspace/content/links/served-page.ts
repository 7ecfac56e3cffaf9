import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import type { WorkspaceController } from "../../store/workspace-controller.ts";
import { worksHere } from "../reveal.ts";

interface ServedPage {
  port: number;
  /** With its query. */
  path: string;
}

/** A page that a program serves on its own computer; ports of the system's own services don't count. */
export function servedPageOf(address: string): ServedPage | undefined {
  if (!URL.canParse(address)) return undefined;
  const { protocol, hostname, username, password, port, pathname, search } = new URL(address);
  const isLocal =
    /^https?:$/.test(protocol) && /^(?:localhost|127\.0\.0\.1|\[::1\])$/.test(hostname);
  if (!isLocal || username || password || Number(port) < 1024) return undefined;
  return { port: Number(port), path: pathname + search };
}

/** The chat whose computer in the cloud serves the page; nothing where it is this computer. */
export function servingChat(
  { api, getSnapshot }: Pick<WorkspaceController, "api" | "getSnapshot">,
  { chatId }: Pick<CanvasItem, "chatId">,
  address: string,
): string | undefined {
  const snapshot = getSnapshot();
  const id = chatId ?? snapshot.selected;
  const isServed = api?.workspacePreview?.open && servedPageOf(address) !== undefined;
  return isServed && id && !worksHere(snapshot, id) ? id : undefined;
}

/** The address under which everybody else finds a page that a cloud chat's program serves. */
export async function outsideAddress(
  store: WorkspaceController,
  item: Pick<CanvasItem, "chatId">,
  address: string,
): Promise<string> {
  const chatId = servingChat(store, item, address);
  const page = servedPageOf(address);
  const open = store.api?.workspacePreview?.open;
  return chatId && page && open ? (await open(chatId, page.port, page.path)).url : address;
}
