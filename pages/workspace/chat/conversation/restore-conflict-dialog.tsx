import type { Translate } from "@zundra/localization/strings";
import type { RestorePlanFile } from "@zundra/protocol/records/restore-plan";
import { runtimePathDisplay } from "../../facts/paths/path-labels.ts";
import { Callout } from "../../kit/callout.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import type { IconName } from "../../kit/icons/icon.tsx";
import { Badge } from "../../kit/page-pieces.tsx";
import { TitledDialog } from "../../kit/titled-dialog.tsx";
import { useTranslation } from "../../store/language.tsx";
import type { RestoreConflict } from "../../store/snapshot.ts";
import "./restore-conflict-dialog.css";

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

/** Files have changed since the turn that is to be undone: the user says what becomes of them. */
export function RestoreConflictDialog({ conflict, onResolve }: RestoreConflictDialogProps) {
  const { t } = useTranslation();
  const { plan } = conflict;
  const files = plan.files.filter(({ status }) => status !== "already-restored");
  const cancel = () => onResolve("cancel");
  return (
    <TitledDialog
      title={t("restore.conflictTitle")}
      message={t("restore.conflictBody")}
      closeLabel={t("common.cancel")}
      onClose={cancel}
    >
      {plan.busyConflictChatTitle && (
        <Callout tone="warning">
          {t("restore.busyWarning", { title: plan.busyConflictChatTitle })}
        </Callout>
      )}
      {files.length > 0 && (
        <ul className="restore-files" aria-label={t("composer.files")}>
          {files.map((file) => (
            <li key={file.path}>
              <Icon name="fileDiff" />
              <code dir="ltr" data-tooltip={runtimePathDisplay(file.path)}>
                {file.relativePath}
              </code>
              <Badge tone={file.status === "conflict" ? "warning" : ""}>
                {statusText(file, t)}
              </Badge>
            </li>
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
      <div className="prompt-actions">
        <button type="button" className="button" onClick={cancel}>
          {t("common.cancel")}
        </button>
      </div>
    </TitledDialog>
  );
}

function statusText({ status, modifiedByChatTitle: title }: RestorePlanFile, t: Translate): string {
  const byChat = title && t("restore.modifiedByChat", { title });
  if (status === "conflict") return byChat || t("restore.modifiedExternally");
  if (status !== "mergeable") return t("restore.statusClean");
  return [byChat, t("restore.statusMergeable")].filter(Boolean).join(" · ");
}
