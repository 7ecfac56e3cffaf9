import type { CloudStorageStatus } from "@zundra/protocol/records/billing";
import { useEffect, useState } from "react";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";

const gibibyte = 1024 ** 3;

interface ShortfallProps {
  /** What the folder's files take, in bytes. */
  size: number;
  /** The files stay on this computer after all. */
  onKeepLocal: () => void;
}

/** Says when the cloud may have no room for a folder, and what can be done about it. */
export function StorageShortfall({ size, onKeepLocal }: ShortfallProps) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { closeDialog } = useMenuHost();
  const ask = store.api?.cloudStorage?.status;
  const [status, setStatus] = useState<CloudStorageStatus>();
  useEffect(() => {
    let isShown = true;
    // Without an answer the files go as far as there is room, and the composer tells of the end.
    ask?.().then(
      (answer) => isShown && setStatus(answer),
      () => undefined,
    );
    return () => {
      isShown = false;
    };
  }, [ask]);

  const missing = status ? size - Math.max(0, status.quotaBytes - status.usedBytes) : 0;
  if (missing <= 0) return null;
  const open = (settingsSection: string) => () => {
    closeDialog();
    store.ui.setUi({ settingsOpen: true, settingsTab: "general", settingsSection });
  };
  const choices = [
    ["storage.upgrade", open("zundra-plans")],
    ["shell.openLocal", onKeepLocal],
    ["storage.manage", open("cloud-storage")],
  ] as const;
  return (
    <div className="storage-shortfall">
      <output>
        {t("storage.estimatedShortfall", { size: `${(missing / gibibyte).toFixed(1)} GiB` })}
      </output>
      {choices.map(([key, onClick]) => (
        <button key={key} type="button" className="button text" onClick={onClick}>
          {t(key)}
        </button>
      ))}
    </div>
  );
}
