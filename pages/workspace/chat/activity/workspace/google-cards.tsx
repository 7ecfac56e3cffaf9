import {
  type WorkspaceEntry,
  workspaceItemFrom,
} from "@zundra/protocol/tool-finds/workspace-items";
import { useLinkOpener } from "../../../content/use-link-opener.ts";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { useTranslation } from "../../../store/language.tsx";
import type { CardCall } from "../card-call.ts";
import { BrandMark } from "../media/brand-mark.tsx";
import { workspaceItemOf } from "../media/media-result.ts";
import type { Fields } from "../media/media-result.ts";
import { DetailRow } from "../parts/detail-row.tsx";
import {
  googleAppKind,
  googleAppOfAction,
  googleService,
  googleSubject,
  googleTime,
} from "./google-apps.ts";

const webAddress = (url: string) => (/^https?:\/\//i.test(url) ? url : undefined);

const most = 10;

interface GoogleWorkspaceCardProps {
  payload: Fields;
  chatId: string;
}

/** What an agent found or made in Google Workspace. */
export function GoogleWorkspaceCard({ payload, chatId }: GoogleWorkspaceCardProps) {
  const { t, locale } = useTranslation();
  const open = useLinkOpener(chatId);
  const { action, title, items = [], ...item } = workspaceItemFrom(payload);
  const app = googleAppOfAction(action);
  const { label, badge } = googleService(action, t);
  const url = webAddress(item.url);
  const subject = googleSubject(title, label);
  const figureOf = ({ status = "", time = status }: WorkspaceEntry) =>
    status === "completed" ? t("status.done") : googleTime(time, locale);
  return (
    <div className="detail-card" data-google-app={app}>
      <DetailRow
        icon={<BrandMark name={app} />}
        note={
          <>
            {badge}
            {subject && subject !== label && (
              <>
                {" · "}
                {action === "drive_search" ? <q>{subject}</q> : <bdi>{subject}</bdi>}
              </>
            )}
          </>
        }
        figure={items.length > 0 && t("activity.itemsCount", { count: items.length })}
        tooltip={url}
        onOpen={url ? () => open(url) : undefined}
      >
        <span translate="no">{label}</span>
      </DetailRow>
      {items.slice(0, most).map((entry, index) => {
        const address = webAddress(entry.url);
        return (
          <DetailRow
            // oxlint-disable-next-line react/no-array-index-key -- items may lack an id
            key={index}
            icon={<BrandMark name={googleAppKind(entry, app)} />}
            figure={<bdi>{figureOf(entry)}</bdi>}
            href={address}
            tooltip={address}
            onOpen={address ? () => open(address) : undefined}
          >
            <bdi>{entry.title || label}</bdi>
          </DetailRow>
        );
      })}
    </div>
  );
}

/** The same in one line, while the turn shows the rest elsewhere. */
export function googleStepCard({ name, media, data, args, t }: CardCall) {
  if (name !== "google_workspace") return undefined;
  const value = media ?? data ?? {};
  const { action, title, items = [] } = workspaceItemFrom(workspaceItemOf(value) ?? value);
  const subjects = [title, args.query, args.title];
  const label = subjects.map((text) => googleSubject(text, "Google Drive")).find(Boolean);
  return (
    <div className="detail-card">
      <DetailRow
        icon={<BrandMark name={googleAppOfAction(action || firstText([args.action]))} />}
        figure={items.length > 0 && t("activity.itemsCount", { count: items.length })}
      >
        <bdi>{label ?? "Google Workspace"}</bdi>
      </DetailRow>
    </div>
  );
}
