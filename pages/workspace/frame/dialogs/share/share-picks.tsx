import type { ShareOptions } from "@zundra/protocol/records/shares";
import { memo, type ReactNode, useCallback, useId } from "react";
import { FileIcon } from "../../../kit/icons/file-icon.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import {
  formOfLink,
  type ShareAsset,
  type ShareChoice,
  type ShareForm,
  shareForm,
  withNewer,
} from "./share-form.ts";

export interface SharePartProps {
  options: ShareOptions;
  form: ShareForm;
  choice: ShareChoice;
  busy: boolean;
  change: (change: (form: ShareForm) => Partial<ShareForm>) => void;
  /** Another link, or another way to share. */
  show: (form: ShareForm) => void;
}

interface GroupProps {
  title: string;
  actions?: ReactNode;
  children: ReactNode;
}

export function PickGroup({ title, actions, children }: GroupProps) {
  const id = useId();
  return (
    <section className="pick-group" aria-labelledby={id}>
      <header>
        <h3 id={id}>{title}</h3>
        {actions}
      </header>
      <div>{children}</div>
    </section>
  );
}

interface PickProps {
  id: string;
  /** With it, one of the group can be chosen. */
  group?: string;
  label: string;
  /** Of a file, for its icon. */
  file?: string;
  badges: string;
  isWarning?: boolean;
  checked: boolean;
  disabled: boolean;
  onPick: (id: string) => void;
}

/** A chat may have thousands of them, of which a click changes one. */
const Pick = memo(function Pick(props: PickProps) {
  const { id, group, label, file, badges, isWarning, checked, disabled, onPick } = props;
  return (
    <label className="pick">
      <input
        type={group ? "radio" : "checkbox"}
        name={group}
        checked={checked}
        disabled={disabled}
        onChange={() => onPick(id)}
      />
      {file && <FileIcon filePath={file} />}
      <span className="pick-text" dir="auto">
        {label}
      </span>
      {badges.split("\n").map(
        (badge) =>
          badge && (
            <span key={badge} className={isWarning ? "badge warning" : "badge"}>
              {badge}
            </span>
          ),
      )}
    </label>
  );
});

function Summary({ icon, label, note }: { icon: ReactNode; label: string; note: ReactNode }) {
  return (
    <p className="pick is-alone">
      {icon}
      <span className="pick-text" dir="auto">
        {label}
      </span>
      {note}
    </p>
  );
}

function toggled(ids: ReadonlySet<string>, id: string): ReadonlySet<string> {
  const next = new Set(ids);
  if (!next.delete(id)) next.add(id);
  return next;
}

function Messages({ options, form, busy, change }: SharePartProps) {
  const { t } = useTranslation();
  const { turns } = options;
  const pick = useCallback(
    (id: string) => change(({ turnIds }) => ({ turnIds: toggled(turnIds, id) })),
    [change],
  );
  const labelOf = (index: number) =>
    turns[index]?.label || t("share.turnFallback", { index: index + 1 });
  const selected = turns.filter(({ id }) => form.turnIds.has(id)).length;
  if (turns.length === 1 && selected === 1 && !turns[0]?.secret) {
    return (
      <Summary
        icon={<Icon name="message" />}
        label={labelOf(0)}
        note={<small>{t("share.singleTurnSummary")}</small>}
      />
    );
  }
  const isWhole = selected === turns.length;
  const chooseAll = () =>
    change(() => ({ turnIds: new Set(isWhole ? [] : turns.map(({ id }) => id)) }));
  return (
    <PickGroup
      title={t("share.turns")}
      actions={
        turns.length > 1 && (
          <>
            <span>{t("share.turnsSelected", { selected, total: turns.length })}</span>
            <button type="button" disabled={busy} onClick={chooseAll}>
              {t(isWhole ? "share.clearSelection" : "share.selectAll")}
            </button>
          </>
        )
      }
    >
      {turns.map(({ id, secret }, index) => (
        <Pick
          key={id}
          id={id}
          label={labelOf(index)}
          badges={secret ? t("share.sensitiveBadge") : ""}
          isWarning
          checked={form.turnIds.has(id)}
          disabled={busy}
          onPick={pick}
        />
      ))}
    </PickGroup>
  );
}

function Files({ form, choice, busy, change }: SharePartProps) {
  const { t } = useTranslation();
  const pick = useCallback(
    (id: string) => change(({ assetIds }) => ({ assetIds: toggled(assetIds, id) })),
    [change],
  );
  if (choice.files.length === 0) return null;
  const badgesOf = ({ source, interactive }: ShareAsset) =>
    [
      source === "uploaded" && t("share.originalAttachment"),
      interactive && t("share.interactiveBadge"),
    ]
      .filter(Boolean)
      .join("\n");
  return (
    <PickGroup title={t("share.files")}>
      {choice.files.map((file) => (
        <Pick
          key={file.id}
          id={file.id}
          label={file.name}
          file={file.name}
          badges={badgesOf(file)}
          checked={form.assetIds.has(file.id)}
          disabled={busy}
          onPick={pick}
        />
      ))}
    </PickGroup>
  );
}

function Newer({ options, choice, busy, change }: SharePartProps) {
  const { t } = useTranslation();
  if (choice.newer === 0) return null;
  return (
    <div className="share-newer">
      <span>{t("share.newerTurnsNotice", { count: choice.newer })}</span>
      <button
        type="button"
        className="button text"
        disabled={busy}
        onClick={() => change((form) => withNewer(options, form))}
      >
        {t("share.includeLatest")}
      </button>
    </div>
  );
}

export function ConversationPicks(props: SharePartProps) {
  return (
    <>
      <Newer {...props} />
      <Messages {...props} />
      <Files {...props} />
    </>
  );
}

export function ArtifactPicks({ options, form, choice, busy, show }: SharePartProps) {
  const { t } = useTranslation();
  const group = useId();
  const { artifacts, artifact } = choice;
  const [only] = artifacts;
  if (!only) return <p className="share-hint">{t("share.noArtifacts")}</p>;
  if (artifacts.length === 1 && artifact) {
    return (
      <Summary
        icon={<FileIcon filePath={only.name} />}
        label={only.name}
        note={only.interactive && <span className="badge">{t("share.interactiveBadge")}</span>}
      />
    );
  }
  const linkOf = (id: string) =>
    options.shares.find(({ kind, assetIds }) => kind === "a" && assetIds?.includes(id));
  const pick = (fileId: string) => {
    const link = linkOf(fileId);
    if (link) show(formOfLink(options, link));
    else if (form.link) show(shareForm(options, "a", { fileId }));
    else show({ ...form, assetIds: new Set([fileId]) });
  };
  return (
    <PickGroup title={t("share.artifactPick")}>
      {artifacts.map(({ id, name, interactive }) => (
        <Pick
          key={id}
          id={id}
          group={group}
          label={name}
          file={name}
          badges={[
            linkOf(id) && t("share.alreadyPublishedBadge"),
            interactive && t("share.interactiveBadge"),
          ]
            .filter(Boolean)
            .join("\n")}
          checked={id === artifact?.id}
          disabled={busy}
          onPick={pick}
        />
      ))}
    </PickGroup>
  );
}
