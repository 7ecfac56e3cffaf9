import { type ReactNode, useId } from "react";
import { Callout } from "../../../kit/callout.tsx";
import { Dialog } from "../../../kit/dialog.tsx";
import { IconButton } from "../../../kit/icon-button.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { ShareAccess } from "./share-access.tsx";
import { type ArtifactHint, shareChoice, type ShareMode } from "./share-form.ts";
import { ActiveLink, OtherLinks } from "./share-links.tsx";
import { ArtifactPicks, ConversationPicks, type SharePartProps } from "./share-picks.tsx";
import { useShareDialog } from "./use-share-dialog.ts";
import "../../../kit/column-dialog.css";
import "./share.css";

interface ShareDialogProps {
  chatId: string;
  hint: ArtifactHint | null;
  close: () => void;
}

interface ModesProps extends Pick<SharePartProps, "options" | "form" | "busy"> {
  choose: (mode: ShareMode) => void;
}

const modes = [
  ["c", "message", "share.kind.chat"],
  ["a", "artifacts", "share.kind.artifact"],
] as const;

function Modes({ options, form, busy, choose }: ModesProps) {
  const { t } = useTranslation();
  const group = useId();
  const hasArtifacts = options.assets.some(({ source }) => source === "generated");
  if (!hasArtifacts && form.link?.kind !== "a") return null;
  return (
    <div className="segmented" role="radiogroup" aria-label={t("share.modeLabel")}>
      {modes.map(([mode, icon, label]) => (
        <label key={mode}>
          <input
            type="radio"
            className="visually-hidden"
            name={group}
            checked={mode === form.mode}
            disabled={busy}
            onChange={() => choose(mode)}
          />
          <Icon name={icon} />
          <span className="segmented-label">{t(label)}</span>
        </label>
      ))}
    </div>
  );
}

function Redaction({ form, choice, busy, change }: SharePartProps) {
  const { t } = useTranslation();
  if (!choice.isSensitive) return null;
  return (
    <>
      <label className="pick share-redact">
        <input
          type="checkbox"
          checked={form.redact}
          disabled={busy}
          onChange={({ target }) => change(() => ({ redact: target.checked }))}
        />
        <span>{t("share.redactSecrets")}</span>
      </label>
      {!form.redact && <p className="share-hint">{t("share.errorSecretReview")}</p>}
    </>
  );
}

function ShareDialog({ chatId, hint, close }: ShareDialogProps) {
  const { t } = useTranslation();
  const id = useId();
  const dialog = useShareDialog(chatId, hint);
  const { shown, busy, error, change, publish, copied, copy } = dialog;
  const mode = shown?.form.mode ?? (hint ? "a" : "c");
  const link = shown?.form.link;
  const choice = shown && shareChoice(shown.options, shown.form);
  const hasTurns = shown && shown.options.turns.length > 0;
  const closeUnlessBusy = () => {
    if (!busy) close();
  };

  const button = (label: string, onClick: () => unknown, isPrimary = false) => (
    <button
      type="button"
      className={isPrimary ? "button primary" : "button"}
      disabled={busy}
      onClick={onClick}
    >
      {label}
    </button>
  );
  let body: ReactNode;
  let actions: ReactNode;
  if (shown && choice && hasTurns) {
    const part = { ...shown, choice, busy, change, show: dialog.show };
    const links = { ...part, copied, copy };
    body = (
      <>
        <Modes {...part} choose={dialog.chooseMode} />
        <ActiveLink {...links} revoke={dialog.revoke} setError={dialog.setError} />
        {mode === "c" ? <ConversationPicks {...part} /> : <ArtifactPicks {...part} />}
        <Redaction {...part} />
        <ShareAccess {...part} />
        <OtherLinks {...links} />
      </>
    );
    const publishLabel = link
      ? busy
        ? "share.updating"
        : "share.update"
      : busy
        ? "share.creating"
        : "share.create";
    actions = (
      <>
        <button
          type="button"
          className={link ? "button push" : "button"}
          disabled={busy}
          onClick={close}
        >
          {t(link ? "share.done" : "common.cancel")}
        </button>
        {link && !choice.isChanged && !busy ? (
          button(
            t(copied === "active" ? "share.copied" : "share.copy"),
            () => copy("active", link.url),
            true,
          )
        ) : (
          <button type="submit" className="button primary" disabled={busy || !choice.canPublish}>
            {t(publishLabel)}
          </button>
        )}
      </>
    );
  } else if (shown) {
    body = <p className="share-hint">{t("share.emptyTurns")}</p>;
    actions = button(t("common.close"), close);
  } else if (error) {
    actions = (
      <>
        {button(t("common.close"), close)}
        {button(t("share.retry"), dialog.retry, true)}
      </>
    );
  } else {
    body = (
      <output className="share-loading">
        <span className="spinner" aria-hidden="true" />
        {t("share.loading")}
      </output>
    );
  }

  return (
    <Dialog
      labelledBy={`${id}-title`}
      describedBy={`${id}-about`}
      className="dialog column-dialog share-dialog"
      onClose={closeUnlessBusy}
    >
      <form
        aria-busy={busy}
        onSubmit={(event) => {
          event.preventDefault();
          if (choice?.canPublish && choice.isChanged) void publish();
        }}
      >
        <header>
          {/* Until its fields are there, Enter must press nothing. */}
          <h2 id={`${id}-title`} tabIndex={-1} data-autofocus>
            {t(mode === "a" ? "share.titleArtifact" : "share.title")}
          </h2>
          <IconButton icon="x" label={t("common.close")} disabled={busy} onClick={close} />
          <p id={`${id}-about`}>
            {t(mode === "a" ? "share.descriptionArtifact" : "share.descriptionChat")}
          </p>
        </header>
        {/* Enter neither closes what has just opened, nor publishes it. */}
        <div className="dialog-body" tabIndex={-1} data-autofocus>
          {body}
          {error && <Callout tone="error">{t(error)}</Callout>}
          <output className="visually-hidden">
            {dialog.isDeleted && t("local.share.deleted")}
          </output>
        </div>
        <footer>{actions}</footer>
      </form>
    </Dialog>
  );
}

/** Shows the links of a chat while the snapshot names it. */
export function ShareDialogHost() {
  const { store } = useWorkspace();
  const chatId = useWorkspaceValue(({ shareChatId }) => shareChatId);
  const hint = useWorkspaceValue(({ shareArtifactHint }) => shareArtifactHint) ?? null;
  const uid = useWorkspaceValue(({ identity }) => identity.user?.uid);
  if (!chatId || !uid || !store.api?.shares) return null;
  const close = () => store.ui.setUi({ shareChatId: null, shareArtifactHint: null });
  const artifact = hint?.filePath ?? hint?.name ?? "";
  return (
    <ShareDialog key={`${uid}:${chatId}:${artifact}`} chatId={chatId} hint={hint} close={close} />
  );
}
