import type { PageApi } from "@zundra/protocol/page-api/types";
import { useEffect, useState } from "react";
import { Callout } from "../../kit/callout.tsx";
import { DialogActions } from "../../kit/dialog-actions.tsx";
import { isolated } from "../../kit/direction.ts";
import { SelectButton } from "../../kit/select-button.tsx";
import { TitledDialog } from "../../kit/titled-dialog.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import "./dialogs.css";

type ExportInfo = Awaited<ReturnType<PageApi["chatExport"]["info"]>>;
type ExportedAttachment = ExportInfo["attachments"][number];
type Format = "markdown" | "json";

const formats = [
  { value: "markdown", label: "Markdown (.md)" },
  { value: "json", label: "JSON (.json)" },
];

/** The program writes files with these names itself, or never hands them out. */
const keptBack = new Set(["credentials.json", "replay.json"]);

/** What of the chat can be saved beside it. */
function useAttachments(chatId: string) {
  const { store } = useWorkspace();
  const [attempt, setAttempt] = useState(0);
  const [found, setFound] = useState<{
    attempt: number;
    attachments?: ExportInfo["attachments"];
  }>();
  useEffect(() => {
    let isOpen = true;
    const read = async () => {
      const info = await store.api?.chatExport?.info?.(chatId).catch(() => undefined);
      if (isOpen) setFound({ attempt, ...(info && { attachments: info.attachments }) });
    };
    void read();
    return () => {
      isOpen = false;
    };
  }, [store, chatId, attempt]);
  const isRead = found?.attempt === attempt;
  return {
    attachments: isRead ? found.attachments : undefined,
    isUnreadable: isRead && !found.attachments,
    readAgain: () => setAttempt(attempt + 1),
  };
}

interface AttachmentChoiceProps {
  attachments: readonly ExportedAttachment[];
  chosen: ReadonlySet<string>;
  disabled: boolean;
  onChange: (chosen: ReadonlySet<string>) => void;
}

function AttachmentChoice({ attachments, chosen, disabled, onChange }: AttachmentChoiceProps) {
  const { t } = useTranslation();
  const toggle = (id: string) => {
    const next = new Set(chosen);
    if (!next.delete(id)) next.add(id);
    onChange(next);
  };
  return (
    <fieldset className="export-attachments">
      <legend>{t("export.attachments")}</legend>
      {attachments.map(({ id, name, kind }) => (
        <label key={id} className="choice">
          <input
            type="checkbox"
            checked={chosen.has(id)}
            disabled={disabled || kind === "folder" || keptBack.has(name.toLowerCase())}
            onChange={() => toggle(id)}
          />
          <span>
            <bdi>{name}</bdi>
            {kind === "folder" && <small>{t("export.folderReference")}</small>}
          </span>
        </label>
      ))}
    </fieldset>
  );
}

function ExportDialog({ chatId, close }: { chatId: string; close: () => void }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { attachments, isUnreadable, readAgain } = useAttachments(chatId);
  const [format, setFormat] = useState<Format>("markdown");
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set());
  const [isSaving, setSaving] = useState(false);
  const [hasFailed, setFailed] = useState(false);

  const save = async () => {
    const write = store.api?.chatExport?.save;
    if (!write || isSaving || !attachments) return;
    setSaving(true);
    setFailed(false);
    try {
      const saved = await write(chatId, { format, attachmentIds: [...chosen] });
      if (!saved.canceled) {
        close();
        const text = `${t("export.saved")} ${isolated(saved.path)}`;
        store.setNotice(text, false, undefined, "success");
      }
    } catch {
      setFailed(true);
    } finally {
      setSaving(false);
    }
  };

  return (
    <TitledDialog
      title={t("export.title")}
      message={t("export.description")}
      className="dialog small"
      isBusy={isSaving}
      onClose={close}
    >
      <div className="export-format">
        <span>{t("export.format")}</span>
        <SelectButton
          label={t("export.format")}
          value={format}
          options={formats}
          alignEnd
          disabled={isSaving}
          onChange={(value) => setFormat(value as Format)}
        />
      </div>
      {!attachments && !isUnreadable && <output>{t("tools.loading")}</output>}
      {attachments && attachments.length > 0 && (
        <AttachmentChoice
          attachments={attachments}
          chosen={chosen}
          disabled={isSaving}
          onChange={setChosen}
        />
      )}
      {(isUnreadable || hasFailed) && (
        <Callout
          tone="error"
          action={isUnreadable ? { label: t("common.retry"), onClick: readAgain } : undefined}
        >
          {t("export.failed")}
        </Callout>
      )}
      <DialogActions
        label={t(isSaving ? "export.saving" : "export.choose")}
        isBusy={isSaving}
        isReady={attachments !== undefined}
        cancel={close}
        act={() => void save()}
      />
    </TitledDialog>
  );
}

/** Saves a chat as a file, while the snapshot names one. */
export function ExportDialogHost() {
  const { store } = useWorkspace();
  const chatId = useWorkspaceValue(({ exportChatId }) => exportChatId);
  if (!chatId) return null;
  const close = () => store.ui.setUi({ exportChatId: null });
  return <ExportDialog key={chatId} chatId={chatId} close={close} />;
}
