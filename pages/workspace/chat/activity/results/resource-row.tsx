import { Markdown } from "../../../content/markdown/markdown.tsx";
import { useLinkOpener } from "../../../content/use-link-opener.ts";
import { sizeText } from "../../../facts/artifacts/attachment-kinds.ts";
import { classifyLink } from "../../../facts/links/link-safety.ts";
import type { ToolCatalogEntry } from "../../../facts/tools/tool-catalog.ts";
import type { IconName } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { DetailFields, DetailRow } from "../parts/detail-row.tsx";
import { toolResultView } from "../tool-result-view.ts";
import type { ResourceLink, ToolResultView } from "../tool-result-view.ts";
import { ResultTable } from "./result-table.tsx";

interface ResourceIconRowProps {
  value: unknown;
  chatId: string;
  /** What `value` says, where that is known already. */
  presentation?: ToolResultView | undefined;
}

/** Whatever a tool answered, in the form that shows it best. */
export function ResourceIconRow({ value, chatId, presentation }: ResourceIconRowProps) {
  const { t } = useTranslation();
  const { tools, rows, text, fields, attachments } = presentation ?? toolResultView(value, t);
  return (
    <>
      {tools && tools.length > 0 ? (
        <ToolCatalog tools={tools} />
      ) : rows ? (
        <ResultTable rows={rows} />
      ) : (
        <>
          {text && <Markdown text={text} chatId={chatId} linksOnly friendlyTools />}
          {fields && <DetailFields fields={fields} />}
        </>
      )}
      {attachments && attachments.length > 0 && (
        <div className="detail-card">
          {attachments.map((link, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- a file may be named twice
            <Attachment key={index} link={link} chatId={chatId} />
          ))}
        </div>
      )}
    </>
  );
}

function ToolCatalog({ tools }: { tools: readonly ToolCatalogEntry[] }) {
  return (
    <ul
      className={tools.length > 12 ? "detail-card detail-list is-long" : "detail-card detail-list"}
    >
      {tools.map(({ id, icon, title, description, badge }) => (
        <li key={id}>
          <DetailRow icon={icon} note={description} figure={badge} tooltip={description}>
            {title}
          </DetailRow>
        </li>
      ))}
    </ul>
  );
}

const icons: readonly (readonly [start: string, icon: IconName])[] = [
  ["audio/", "audio"],
  ["video/", "film"],
  ["image/", "image"],
];

function Attachment({ link, chatId }: { link: ResourceLink; chatId: string }) {
  const open = useLinkOpener(chatId, link.name);
  const { name, uri, mimeType = "", size } = link;
  const target = classifyLink(uri);
  const details = [mimeType, size !== undefined && sizeText(size)].filter(Boolean);
  return (
    <DetailRow
      icon={icons.find(([start]) => mimeType.startsWith(start))?.[1] ?? "file"}
      figure={details.join(" · ")}
      onOpen={target.kind === "blocked" ? undefined : () => open(uri)}
    >
      <bdi>{name}</bdi>
    </DetailRow>
  );
}
