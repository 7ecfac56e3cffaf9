import { isGroundingRedirectHost } from "@zundra/protocol/addresses";
import { WebLinkGlyph } from "../../../content/artifact-open-button.tsx";
import { sourceHostName, unnamedSource } from "../../../facts/links/source-labels.ts";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { FileIcon } from "../../../kit/icons/file-icon.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import type { CardCall } from "../card-call.ts";
import { recordsIn } from "../media/media-result.ts";
import type { MediaResult } from "../media/media-result.ts";
import { DetailRow, PathText } from "../parts/detail-row.tsx";

/** The page on which the agent worked. */
export function browserPageCard(call: CardCall) {
  const { name, media } = call;
  return name.startsWith("browser_") && media ? (
    <BrowserPageCard call={call} media={media} />
  ) : undefined;
}

function BrowserPageCard({ call, media }: { call: CardCall; media: MediaResult }) {
  const { store } = useWorkspace();
  const { t, place } = call;
  const { chatId, turnId } = place;
  const url = firstText([media.url]);
  const host = url && sourceHostName(url);
  const title = firstText([media.title]) || (host !== unnamedSource && host) || url;
  const tabId = firstText([media.tabId]);
  const open = () =>
    store.canvas.openCanvas(
      {
        id: `browser-use:${tabId}`,
        kind: "web",
        browserTabId: tabId,
        title,
        url,
        chatId,
        ...(turnId && { turnId }),
      },
      "preview",
    );
  const downloads = recordsIn(media.downloads);
  if (!url && downloads.length === 0) return null;
  return (
    <div className="detail-card">
      {url && (
        <DetailRow
          isHead
          icon={<WebLinkGlyph />}
          note={host && host.toLowerCase() !== title.toLowerCase() && host}
          label={`${title} · ${t("canvas.openInCanvas")}`}
          tooltip={isGroundingRedirectHost(url) ? undefined : url}
          onOpen={open}
        >
          <bdi>{title}</bdi>
        </DetailRow>
      )}
      {downloads.map(({ workspacePath, fileName }, index) => {
        const path = firstText([workspacePath]);
        const name = firstText([fileName]) || path;
        const openFile = () =>
          void store.canvas.openCanvasFile(chatId, path, {
            title: name,
            ...(turnId && { turnId }),
          });
        return (
          <DetailRow
            // oxlint-disable-next-line react/no-array-index-key -- a file may be fetched twice
            key={index}
            icon={<FileIcon filePath={name} />}
            tooltip={path}
            onOpen={path ? openFile : undefined}
          >
            <PathText>{name}</PathText>
          </DetailRow>
        );
      })}
    </div>
  );
}
