import { useLinkOpener } from "../../../content/use-link-opener.ts";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { useTranslation } from "../../../store/language.tsx";
import type { CardCall } from "../card-call.ts";
import { BrandMark } from "../media/brand-mark.tsx";
import { recordsIn, workspaceItemOf } from "../media/media-result.ts";
import type { Fields } from "../media/media-result.ts";
import { DetailRow } from "../parts/detail-row.tsx";
import {
  googleAppKind,
  googleAppOfAction,
  googleService,
  googleSubject,
  googleTime,
} from "./google-apps.ts";

const webAddress = (value: unknown) => {
  const url = firstText([value]);
  return /^https?:\/\//i.test(url) ? url : undefined;
};

const most = 10;

interface GoogleWorkspaceCardProps {
  payload: Fields;
  chatId: string;
}

/** What an agent found or made in Google Workspace. */
export function GoogleWorkspaceCard({ payload, chatId }: GoogleWorkspaceCardProps) {
  const { t, locale } = useTranslation();
  const open = useLinkOpener(chatId);
  const action = firstText([payload.action]);
  const app = googleAppOfAction(action);
  const { label, badge } = googleService(action, t);
  const items = recordsIn(payload.items);
  const url = webAddress(payload.url);
  const told = firstText([payload.title, payload.subject, payload.query]);
  const subject = googleSubject(told, label);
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
      {items.slice(0, most).map((item, index) => {
        const address = webAddress(item.url);
        return (
          <DetailRow
            // oxlint-disable-next-line react/no-array-index-key -- items may lack an id
            key={index}
            icon={<BrandMark name={googleAppKind(item, app)} />}
            figure={
              <bdi>
                {googleTime(firstText([item.start, item.due, item.time, item.status]), locale)}
              </bdi>
            }
            href={address}
            tooltip={address}
            onOpen={address ? () => open(address) : undefined}
          >
            <bdi>{firstText([item.title]) || label}</bdi>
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
  const item = workspaceItemOf(value) ?? value;
  const action = firstText([item.action, args.action]);
  const subjects = [item.title, item.subject, args.query, args.title];
  const label = subjects.map((text) => googleSubject(text, "Google Drive")).find(Boolean);
  const items = recordsIn(item.items);
  return (
    <div className="detail-card">
      <DetailRow
        icon={<BrandMark name={googleAppOfAction(action)} />}
        figure={items.length > 0 && t("activity.itemsCount", { count: items.length })}
      >
        <bdi>{label ?? "Google Workspace"}</bdi>
      </DetailRow>
    </div>
  );
}
