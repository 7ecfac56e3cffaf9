import { settings } from "@zundra/protocol/settings";
import { useState } from "react";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { isPreview } from "../is-preview.ts";
import { activateWebUpdate, checkWebUpdate, useWebUpdate, workers } from "./web-update.ts";

/** Tells how a browser keeps its pages up to date, and where the program is to be had. */
export function WebUpdateSection({ isBlocked }: { isBlocked: boolean }) {
  const { t } = useTranslation();
  return (
    <section className="card about-updates" aria-label={t("appUpdate.title")}>
      {isPreview() ? (
        <SettingsRow
          title={t("appUpdate.preview")}
          description={t("appUpdate.previewDescription")}
        />
      ) : (
        <PagesRow isBlocked={isBlocked} />
      )}
      <DownloadRow />
    </section>
  );
}

function PagesRow({ isBlocked }: { isBlocked: boolean }) {
  const { t } = useTranslation();
  const { isReady, isChecking, hasFailed } = useWebUpdate();
  const [isReloading, setIsReloading] = useState(false);
  const isBusy = isReloading || isChecking;

  const press = () => {
    if (isReady) {
      setIsReloading(true);
      activateWebUpdate();
    } else {
      void checkWebUpdate(true);
    }
  };
  const titleKey = isBusy ? "checking" : hasFailed ? "failed" : isReady ? "ready" : "idle";
  const descriptionKey = !isReady ? "webAutomaticDesc" : isBlocked ? "blocked" : "webReadyDesc";
  return (
    <SettingsRow
      title={<output>{t(`appUpdate.${titleKey}`)}</output>}
      description={t(`appUpdate.${descriptionKey}`)}
      control={
        workers && (
          <button
            type="button"
            className={isReady ? "button primary" : "button"}
            data-update-action
            disabled={isBusy || (isReady && isBlocked)}
            onClick={press}
          >
            {t(isReady ? "appUpdate.refresh" : "appUpdate.check")}
          </button>
        )
      }
    />
  );
}

function DownloadRow() {
  const { t } = useTranslation();
  const { downloadPage } = settings.web;
  if (!downloadPage) return null;
  return (
    <SettingsRow
      title={t("about.downloadTitle")}
      description={t("about.downloadDesc")}
      control={
        <a
          className="button about-download-link"
          href={downloadPage}
          target="_blank"
          rel="noopener noreferrer"
        >
          {t("about.downloadAction")}
        </a>
      }
    />
  );
}
