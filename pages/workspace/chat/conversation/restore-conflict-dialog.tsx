import type { Translate } from "@zundra/localization/strings";
import type { RestorePlanFile } from "@zundra/protocol/records/restore-plan";
import { useId } from "react";
import { runtimePathDisplay } from "../../facts/paths/path-labels.ts";
import { Callout } from "../../kit/callout.tsx";
import { Dialog } from "../../kit/dialog.tsx";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import type { IconName } from "../../kit/icons/icon.tsx";
import { PromptDialog } from "../../kit/prompt-dialog.tsx";
import { useTranslation } from "../../store/language.tsx";
import type { RestoreConflict } from "../../store/snapshot.ts";
import "../../kit/column-dialog.css";
import "./restore-conflict-dialog.css";
import "./version-files.css";

export type RestoreChoice = "smart" | "force" | "none" | "cancel";

const choices: readonly (readonly [choice: RestoreChoice, icon: IconName])[] = [
  ["smart", "check"],
  ["force", "refresh"],
  ["none", "undo"],
];

interface RestoreConflictDialogProps {
  conflict: RestoreConflict;
  onResolve: (choice: RestoreChoice) => void;
}

/** What the user has to say before a turn is undone. */
export function RestoreConflictDialog(props: RestoreConflictDialogProps) {
  const { hasConflicts } = props.conflict.plan;
  return hasConflicts ? <FilesQuestion {...props} /> : <MessagesQuestion {...props} />;
}

const laterText = ({ laterMessages: count = 0 }: RestoreConflict, t: Translate): string =>
  count > 0 ? t("local.restore.laterMessages", { count }) : "";

/** The words without files that go back, and with them. */
const questions = {
  edit: {
    title: ["turn.editPrompt", "turn.editPrompt"],
    confirm: ["composer.send", "turn.restoreAndSend"],
  },
  restore: {
    title: ["turn.restoreConversation", "turn.restoreCheckpoint"],
    confirm: ["turn.restoreConversation", "turn.restoreCheckpointFiles"],
  },
  regenerate: {
    title: ["turn.regenerate", "turn.regenerate"],
    confirm: ["turn.regenerate", "turn.regenerateWithRestore"],
  },
} as const;

/** Only messages would go that come after the turn: the button says all that it does. */
function MessagesQuestion({ conflict, onResolve }: RestoreConflictDialogProps) {
  const { t } = useTranslation();
  const { kind, plan } = conflict;
  const count = plan.cleanCount;
  const { title, confirm } = questions[kind === "bridge" ? "restore" : kind];
  const place = count > 0 ? 1 : 0;
  return (
    <PromptDialog
      close={() => onResolve("cancel")}
      options={{
        title: t(title[place]),
        message: laterText(conflict, t),
        confirm: t(confirm[place], { count }),
        submit: () => onResolve(plan.totalFiles > 0 ? "smart" : "none"),
      }}
    />
  );
}

/** Nobody knows whose work some files are, or they have changed since: the user says what becomes of them. */
function FilesQuestion({ conflict, onResolve }: RestoreConflictDialogProps) {
  const { t } = useTranslation();
  const titleId = useId();
  const bodyId = useId();
  const { plan } = conflict;
  const files = plan.files.filter(({ status }) => status !== "already-restored");
  const cancel = () => onResolve("cancel");
  return (
    <Dialog
      className="dialog column-dialog"
      labelledBy={titleId}
      describedBy={bodyId}
      onClose={cancel}
    >
      <form onSubmit={(event) => event.preventDefault()}>
        <header>
          <h2 id={titleId}>{t("restore.conflictTitle")}</h2>
          <IconButton icon="x" label={t("common.cancel")} onClick={cancel} />
          <p id={bodyId}>
            {[laterText(conflict, t), t("restore.conflictBody")].filter(Boolean).join(" ")}
          </p>
        </header>
        <div className="dialog-body">
          {plan.busyConflictChatTitle && (
            <Callout tone="warning">
              {t("restore.busyWarning", { title: plan.busyConflictChatTitle })}
            </Callout>
          )}
          {files.length > 0 && (
            <ul className="version-files" aria-label={t("composer.files")}>
              {files.map((file) => (
                <FileRow key={file.path} file={file} />
              ))}
            </ul>
          )}
          <div className="restore-choices">
            {choices.map(([choice, icon]) => (
              <button
                key={choice}
                type="button"
                data-autofocus={choice === "smart" || undefined}
                onClick={() => onResolve(choice)}
              >
                <Icon name={icon} />
                <span>
                  <strong>{t(`restore.${choice}Action`)}</strong>
                  <small>{t(`restore.${choice}Desc`)}</small>
                </span>
              </button>
            ))}
          </div>
        </div>
        <footer>
          <button type="button" className="button" onClick={cancel}>
            {t("common.cancel")}
          </button>
        </footer>
      </form>
    </Dialog>
  );
}

/** Where there is little room, the folder gives way, never the name. */
function FileRow({ file }: { file: RestorePlanFile }) {
  const { t } = useTranslation();
  const { path, relativePath, status } = file;
  const nameStart = relativePath.lastIndexOf("/") + 1;
  return (
    <li>
      <Icon name="fileDiff" />
      <code dir="ltr" data-tooltip={runtimePathDisplay(path)}>
        <span>{relativePath.slice(0, nameStart)}</span>
        {relativePath.slice(nameStart)}
      </code>
      <small className={status === "conflict" ? "doubt" : undefined}>{statusText(file, t)}</small>
    </li>
  );
}

function statusText(
  { status, doubt, modifiedByChatTitle: title }: RestorePlanFile,
  t: Translate,
): string {
  const byChat = title && t("restore.modifiedByChat", { title });
  if (doubt === "no-copy") return t("local.restore.noCopy");
  if (status === "conflict") {
    return byChat || t(doubt ? "local.restore.unnamed" : "restore.modifiedExternally");
  }
  if (status !== "mergeable") return t("restore.statusClean");
  return [byChat, t("restore.statusMergeable")].filter(Boolean).join(" · ");
}
