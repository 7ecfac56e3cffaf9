import { useEffect, useState } from "react";
import { servedPageOf } from "../../content/links/served-page.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";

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
