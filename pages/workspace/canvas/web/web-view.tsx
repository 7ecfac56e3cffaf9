import type { PreviewView } from "@zundra/protocol/records/previews";
import { servingChat } from "../../content/links/served-page.ts";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { sourceHostName } from "../../facts/links/source-labels.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import { RemotePreview } from "../views/remote-preview.tsx";
import { CanvasWebTab } from "./canvas-web-tab.tsx";
import "../view-bar.css";
import "./web-view.css";

interface CanvasWebViewProps {
  item: CanvasItem;
  /** Opens the address elsewhere, in place of the usual way. */
  onOpenExternally?: ((address: string) => void) | undefined;
  /** The page can be used as in a browser. */
  hasBar?: boolean;
}

const addressOf = ({ url, subtitle }: CanvasItem) => url ?? subtitle ?? "";

/**
 * A page of the web. Without a browser of its own the program shows only projects that run on this computer; others
 * have a card.
 */
export function CanvasWebView({ item, onOpenExternally, hasBar }: CanvasWebViewProps) {
  const { store } = useWorkspace();
  const address = addressOf(item);
  const isPreview = useWorkspaceValue(({ projectPreviews = [] }) =>
    projectPreviews.some((preview) => shows(preview, address)),
  );
  const servedBy = useWorkspaceValue(() => servingChat(store, item, address));
  if (servedBy) {
    const key = `${address} ${item.refreshToken}`;
    return <RemotePreview key={key} item={item} address={address} chatId={servedBy} />;
  }
  if (store.browser.isThere && isWebsite(address)) {
    return <CanvasWebTab item={item} onOpenExternally={onOpenExternally} hasBar={hasBar} />;
  }
  if (isPreview) return <PreviewFrame item={item} address={address} />;
  return <SourceCard item={item} address={address} onOpenExternally={onOpenExternally} />;
}

const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : undefined);

const shows = ({ status, url }: PreviewView, address: string) =>
  status === "running" && url !== undefined && originOf(url) === originOf(address);

/**
 * The page is foreign: its origin keeps it from everything of ours. Its server answers a frame only when it learns
 * from which page the frame comes.
 */
function PreviewFrame({ item, address }: { item: CanvasItem; address: string }) {
  const { t } = useTranslation();
  return (
    <section className="canvas-browser-stage" aria-label={t("artifact.project.preview")}>
      <iframe
        key={`${address} ${item.refreshToken}`}
        title={item.title || t("artifact.project.preview")}
        src={address}
        referrerPolicy="origin"
        // oxlint-disable-next-line react/iframe-missing-sandbox -- its origin is another than ours
        sandbox="allow-scripts allow-same-origin allow-forms allow-downloads allow-pointer-lock"
        allow="fullscreen; autoplay; clipboard-write"
      />
    </section>
  );
}

const longestNote = 500;

function isWebsite(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, username, password } = new URL(address);
  return /^https?:$/.test(protocol) && !username && !password;
}

function SourceCard({ item, address, onOpenExternally }: CanvasWebViewProps & { address: string }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  if (!isWebsite(address)) {
    return <output className="canvas-empty-state">{t("ui.03281c874efa")}</output>;
  }
  const { title, previewContent, content, subtitle } = item;
  const host = sourceHostName(address);
  const note = previewContent || content || (subtitle === address ? "" : subtitle);
  const open = onOpenExternally ?? store.browser.openBrowserTab;
  return (
    <div className="canvas-empty-state">
      <Icon name="globe" />
      <strong dir="auto">{title && title !== address ? title : host}</strong>
      {title !== host && <p dir="ltr">{host}</p>}
      {note && <p dir="auto">{note.slice(0, longestNote)}</p>}
      <div className="canvas-empty-actions">
        <button type="button" className="button" onClick={() => open(address)}>
          {t("ui.0b938969d8a0")}
        </button>
      </div>
    </div>
  );
}
