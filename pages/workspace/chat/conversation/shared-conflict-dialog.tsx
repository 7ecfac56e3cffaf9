import { useId } from "react";
import type { RestorePlanFile } from "@zundra/protocol/records/restore-plan";
import { runtimePathDisplay } from "../../facts/paths/path-labels.ts";
import { Dialog } from "../../kit/dialog.tsx";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import type { RestoreConflict } from "../../store/snapshot.ts";
import type { RestoreChoice } from "./restore-conflict-dialog.tsx";
import "../../kit/column-dialog.css";
import "./shared-conflict-dialog.css";
import "./version-files.css";

interface SharedConflictDialogProps {
  conflict: RestoreConflict;
  onResolve: (choice: RestoreChoice) => void;
}

/** The file is missing here, and nobody else has changed it. */
const hasVanished = ({ diskHash, targetHash, expectedCurrentHash }: RestorePlanFile): boolean =>
  !diskHash && targetHash !== null && targetHash === expectedCurrentHash;

/** Files differ between this device and the cloud. Both versions weigh the same, so no key chooses one by itself. */
export function SharedConflictDialog({ conflict, onResolve }: SharedConflictDialogProps) {
  const { t } = useTranslation();
  const titleId = useId();
  const bodyId = useId();
  const cancel = () => onResolve("cancel");
  const { files } = conflict.plan;
  const isVanished = files.every(hasVanished);
  return (
    <Dialog
      isUnasked
      className="dialog column-dialog"
      labelledBy={titleId}
      describedBy={bodyId}
      onClose={cancel}
    >
      <form onSubmit={(event) => event.preventDefault()}>
        <header>
          <h2 id={titleId} tabIndex={-1} data-autofocus>
            {t("restore.conflictTitle")}
          </h2>
          <IconButton icon="x" label={t("common.cancel")} onClick={cancel} />
          <p id={bodyId}>{t(isVanished ? "local.bridge.filesMissing" : "bridge.conflictBody")}</p>
        </header>
        <div className="dialog-body">
          <ul className="version-files" aria-label={t("composer.files")}>
            {files.map(({ path, relativePath }) => (
              <li key={path}>
                <Icon name="fileDiff" />
                <code dir="ltr" data-tooltip={runtimePathDisplay(path)}>
                  {relativePath}
                </code>
                <small>
                  {t(isVanished ? "local.approval.deletedFile" : "restore.modifiedExternally")}
                </small>
              </li>
            ))}
          </ul>
          <div className="version-choices">
            <button type="button" onClick={() => onResolve("smart")}>
              <Icon name="check" />
              {t(isVanished ? "local.bridge.removeMissing" : "bridge.keepLocal")}
            </button>
            <button type="button" onClick={() => onResolve("force")}>
              <Icon name="refresh" />
              {t(isVanished ? "local.bridge.bringBack" : "bridge.useCloud")}
            </button>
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
