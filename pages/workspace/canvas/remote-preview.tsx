import { useEffect, useState } from "react";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";
import type { WorkspaceController } from "../store/workspace-controller.ts";
import { worksHere } from "../transcript/reveal.ts";
import type { CanvasItem } from "./canvas-item.ts";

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

/** The address under which everybody else finds a page that a cloud chat's program serves. */
export async function outsideAddress(
  { api, getSnapshot }: WorkspaceController,
  { chatId }: Pick<CanvasItem, "chatId">,
  address: string,
): Promise<string> {
  const snapshot = getSnapshot();
  const id = chatId ?? snapshot.selected;
  const page = servedPageOf(address);
  const open = api?.workspacePreview?.open;
  if (!page || !open || !id || worksHere(snapshot, id)) return address;
  return (await open(id, page.port, page.path)).url;
}

/** The chat whose computer in the cloud serves the page; nothing where it is this computer. */
export function useServingChat({ chatId }: Pick<CanvasItem, "chatId">, address: string) {
  const { store } = useWorkspace();
  const isServed =
    Boolean(store.api?.workspacePreview?.open) && servedPageOf(address) !== undefined;
  return useWorkspaceValue((snapshot) => {
    const id = chatId ?? snapshot.selected;
    return isServed && id && !worksHere(snapshot, id) ? id : undefined;
  });
}

const withOrigin = "allow-scripts allow-same-origin allow-forms";

/** What a cloud chat's program serves. The service gives it an address for this view alone. */
export function RemotePreview({
  chatId,
  address,
  item,
}: {
  chatId: string;
  address: string;
  item: CanvasItem;
}) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const [result, setResult] = useState<{ url?: string }>();
  useEffect(() => {
    const page = servedPageOf(address);
    const open = store.api?.workspacePreview?.open;
    if (!page || !open) return undefined;
    let isShown = true;
    const show = (answer: { url?: string }) => isShown && setResult(answer);
    open(chatId, page.port, page.path).then(show, () => show({}));
    return () => {
      isShown = false;
      setResult(undefined);
    };
  }, [store, chatId, address]);

  const sandboxOrigin = store.api?.workspaceCloud?.service?.previewSandboxOrigin;
  const title = item.title || t("artifact.project.preview");
  return (
    <section className="canvas-browser-stage" aria-label={t("artifact.project.preview")}>
      {result?.url ? (
        <iframe
          title={title}
          src={result.url}
          referrerPolicy="no-referrer"
          // oxlint-disable-next-line react/iframe-missing-sandbox -- its origin is another than ours
          sandbox={
            new URL(result.url).origin === sandboxOrigin ? "allow-scripts allow-forms" : withOrigin
          }
        />
      ) : (
        <output className="canvas-empty-state">
          {result
            ? `This workspace has no available preview on port ${servedPageOf(address)?.port}.`
            : t("ui.e63f83587359")}
        </output>
      )}
    </section>
  );
}
