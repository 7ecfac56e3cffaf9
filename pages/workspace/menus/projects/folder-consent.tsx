import type { FolderCheck } from "@zundra/protocol/records/device-bridge";
import { useEffect, useRef, useState } from "react";
import { friendlyErrorText } from "../../facts/errors/error-feedback.ts";
import { referencePathTooltip } from "../../facts/paths/references.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { Switch } from "../../kit/page-pieces.tsx";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import type { NewProjectOptions } from "../../store/projects/cloud-projects.ts";
import { StorageShortfall } from "./storage-shortfall.tsx";
import "./delete-project.css";
import "./folder-consent.css";

const mebibyte = 1024 ** 2;

/** In mebibytes. A folder that holds something isn't said to be empty. */
function sizeText(bytes: number): string {
  const text = (bytes / mebibyte).toFixed(1);
  return bytes > 0 && text === "0.0" ? "<0.1" : text;
}

/** A folder of the system, or the whole home: its files must stay here. */
export const isProtectedFolder = (error: unknown): boolean =>
  error instanceof Error && error.message.includes("protected_directory");

interface FolderConsentProps {
  folder: string;
  /** Looks at the folder; without it, its files can't go to the cloud. */
  check?: ((folder: string) => Promise<FolderCheck>) | undefined;
  onProtected: () => void;
  onChange: (choice: Required<NewProjectOptions>) => void;
}

/** Whether the files of a folder may go to the cloud, and which of them. */
export function FolderConsent({ folder, check, onProtected, onChange }: FolderConsentProps) {
  const { t } = useTranslation();
  const [found, setFound] = useState<FolderCheck>();
  const [error, setError] = useState("");
  const [isSynced, setSynced] = useState(false);
  const [excluded, setExcluded] = useState<readonly string[]>([]);
  const isLoading = check !== undefined && !found && !error;

  const look = useRef({ check, onProtected, t });
  useEffect(() => {
    let isShown = true;
    const { check: ask, onProtected: refuse, t: translate } = look.current;
    const find = async () => {
      try {
        const answer = await ask?.(folder);
        if (!isShown || !answer) return;
        setFound(answer);
        setExcluded(answer.externalLinks);
      } catch (failure) {
        if (!isShown) return;
        if (isProtectedFolder(failure)) refuse();
        else setError(friendlyErrorText(failure, translate));
      }
    };
    void find();
    return () => {
      isShown = false;
    };
  }, [folder]);

  const choose = (cloudSync: boolean, excludedFiles: readonly string[]) => {
    setSynced(cloudSync);
    setExcluded(excludedFiles);
    onChange({ cloudSync, excludedFiles: cloudSync ? excludedFiles : [] });
  };
  const summary =
    found &&
    t("shell.folderSummary", {
      files: `${found.files}${found.partial ? "+" : ""}`,
      size: sizeText(found.bytes),
    });
  return (
    <div className="local-project-consent">
      <p className="project-path">
        <Icon name="folder" />
        <bdi title={referencePathTooltip(folder)}>{folder}</bdi>
        <span className="folder-summary">{summary ?? (isLoading && t("tools.loading"))}</span>
      </p>
      <SettingsRow
        title={t("shell.cloudSync")}
        description={t("shell.localPrivacy")}
        control={
          <Switch
            label={t("shell.cloudSync")}
            checked={isSynced}
            disabled={!found?.cloudAllowed}
            onChange={(isOn) => choose(isOn, excluded)}
          />
        }
      />
      {found && !found.cloudAllowed && <p>{t("shell.protectedCloudFolder")}</p>}
      {found?.managed && <p>{t("shell.managedFolder")}</p>}
      {isSynced && found && found.largeFiles.length > 0 && (
        <fieldset>
          <legend>{t("shell.largeFiles")}</legend>
          {found.largeFiles.map((file) => (
            <label key={file} className="choice">
              <input
                type="checkbox"
                checked={!excluded.includes(file)}
                onChange={({ target }) => {
                  const others = excluded.filter((each) => each !== file);
                  choose(true, target.checked ? others : [...others, file]);
                }}
              />
              <bdi title={file}>{file}</bdi>
            </label>
          ))}
        </fieldset>
      )}
      {isSynced && found && found.externalLinks.length > 0 && (
        <p>{t("shell.externalLinksSkipped", { paths: found.externalLinks.join(", ") })}</p>
      )}
      {isSynced && found && (
        <StorageShortfall size={found.bytes} onKeepLocal={() => choose(false, excluded)} />
      )}
      {error && (
        <p className="project-refusal" role="alert">
          {error}
        </p>
      )}
    </div>
  );
}
