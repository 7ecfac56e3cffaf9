import type { ShareRecord } from "@zundra/protocol/records/shares";
import { IconButton } from "../../../kit/icon-button.tsx";
import { FileIcon } from "../../../kit/icons/file-icon.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { documentLanguage } from "../../../store/page/language-preference.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { formOfLink } from "./share-form.ts";
import { PickGroup, type SharePartProps } from "./share-picks.tsx";

export function expiryDate(expiresAt: number): string {
  const date = new Date(expiresAt);
  try {
    return date.toLocaleDateString(documentLanguage(), { month: "short", day: "numeric" });
  } catch {
    return date.toISOString().slice(0, 10);
  }
}

interface LinksProps extends SharePartProps {
  copied: string | undefined;
  copy: (link: string, url: string) => unknown;
}

interface ActiveLinkProps extends LinksProps {
  revoke: () => unknown;
  setError: (key: string) => void;
}

function OpenLink({ url, setError }: { url: string; setError: (key: string) => void }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { api, clientProfile } = store;
  const isApp =
    api?.bridgeApiVersion !== undefined || ["ios", "android"].includes(clientProfile.platform);
  const label = t("share.openLink");
  return (
    <a
      className="icon-button"
      href={url}
      target="_blank"
      rel="noopener noreferrer"
      aria-label={label}
      data-tooltip={label}
      onClick={(event) => {
        if (!isApp) return;
        event.preventDefault();
        const opening = api?.app?.openExternal?.(url) ?? Promise.reject(new Error("No way out"));
        opening.catch(() => setError("share.openFailed"));
      }}
    >
      <Icon name="external" />
    </a>
  );
}

/** The link that is shown and changed. */
export function ActiveLink(props: ActiveLinkProps) {
  const { t } = useTranslation();
  const { form, busy, copied, copy, revoke, setError } = props;
  const { link, removesPassword } = form;
  if (!link) return null;
  const { url, views = 0, expiresAt } = link;
  const facts = [
    t("share.readOnlyMeta"),
    t("share.views", { count: views }),
    link.protected && !removesPassword && t("share.protectedBadge"),
    link.allowFork === false && t("share.noForkBadge"),
    expiresAt &&
      t("share.expires.current", { date: expiryDate(expiresAt).replace(/ /g, "\u00A0") }),
  ];
  const isCopied = copied === "active";
  return (
    <section className="share-link">
      <Icon name="globe" />
      <bdi dir="ltr" data-tooltip={url}>
        {url.replace(/^https?:\/\//, "")}
      </bdi>
      <span>
        <OpenLink url={url} setError={setError} />
        <IconButton
          icon={isCopied ? "check" : "copy"}
          label={t(isCopied ? "share.copied" : "share.copy")}
          disabled={busy}
          onClick={() => copy("active", url)}
        />
      </span>
      <footer>
        <span>{facts.filter(Boolean).join(" · ")}</span>
        <button
          type="button"
          disabled={busy}
          // The second click of a double one would take back the link that is shown next.
          onClick={({ detail }) => detail < 2 && revoke()}
        >
          {t("share.unpublish")}
        </button>
      </footer>
    </section>
  );
}

/** All links of the chat but the one that is shown. */
export function OtherLinks({ options, form, busy, show, copied, copy }: LinksProps) {
  const { t } = useTranslation();
  const others = options.shares.filter(({ id }) => id !== form.link?.id);
  if (others.length === 0) return null;
  const fileOf = ({ kind, assetIds = [] }: ShareRecord) =>
    kind === "a" ? options.assets.find(({ id }) => assetIds.includes(id))?.name : undefined;
  return (
    <PickGroup title={t("share.published")}>
      {others.map((link) => {
        const { id, kind, url, views = 0 } = link;
        const file = fileOf(link);
        const name = file ?? t(kind === "a" ? "share.publishedArtifact" : "share.publishedChat");
        const facts = [
          t("share.views", { count: views }),
          link.protected && t("share.protectedBadge"),
          link.allowFork === false && t("share.noForkBadge"),
        ];
        const isCopied = copied === id;
        return (
          <div key={id} className="share-other">
            <button type="button" disabled={busy} onClick={() => show(formOfLink(options, link))}>
              {file ? <FileIcon filePath={file} /> : <Icon name="message" />}
              <span className="pick-text" dir="auto">
                {name}
              </span>
              <small>{facts.filter(Boolean).join(" · ")}</small>
            </button>
            <IconButton
              icon={isCopied ? "check" : "copy"}
              label={t(isCopied ? "share.copied" : "share.copy")}
              disabled={busy}
              onClick={() => copy(id, url)}
            />
          </div>
        );
      })}
    </PickGroup>
  );
}
