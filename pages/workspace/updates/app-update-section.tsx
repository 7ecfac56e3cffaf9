import type { Translate } from "@zundra/localization/strings";
import { useState } from "react";
import { lateView } from "../kit/late-view.tsx";
import { Switch } from "../kit/page-pieces.tsx";
import { SettingsRow } from "../kit/settings-rows.tsx";
import { useTranslation } from "../store/language.tsx";
import { isWebClient } from "../store/page/is-web-client.ts";
import { useWorkspace } from "../store/workspace-context.tsx";
import { isPreview } from "./is-preview.ts";
import { type Updates, useUpdates } from "./use-updates.ts";

/** What happened to what the user asked for here. */
type Asked = "nothing" | "working" | "checked" | "failed";

const WebUpdateSection = lateView(
  async () => (await import("./web/web-update-section.tsx")).WebUpdateSection,
);

/** Tells how the program and its pages are kept up to date. Nothing on systems where they can't be. */
export function AppUpdateSection() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const updates = useUpdates();
  const [asked, setAsked] = useState<Asked>("nothing");
  const { pages, program, whyNoProgram, isBlocked } = updates;
  if (!pages && !program) {
    if (isWebClient(store)) return <WebUpdateSection isBlocked={isBlocked} />;
    const [title, reason] = isPreview()
      ? [t("appUpdate.preview"), t("appUpdate.previewDescription")]
      : [t("appUpdate.notAvailable"), whyNoProgram];
    if (!reason) return null;
    return (
      <section className="card about-updates" aria-label={t("appUpdate.title")}>
        <SettingsRow title={title} description={reason} />
      </section>
    );
  }
  const isReady = program?.phase === "ready" || Boolean(pages?.prepared);
  const isBusy = asked === "working" || isUnderWay(updates);

  const press = async () => {
    setAsked("working");
    try {
      setAsked((await act(updates, store.api)) ? "checked" : "failed");
    } catch {
      setAsked("failed");
    }
  };
  const { automaticAppUpdateChecks } = snapshot.settings.preferences;
  const setAutomatic = (isOn: boolean) =>
    void store.settings
      .updatePreferences({ automaticAppUpdateChecks: isOn })
      .catch(() => setAsked("failed"));
  return (
    <section className="card about-updates" aria-label={t("appUpdate.title")}>
      <SettingsRow
        title={<output>{titleOf(updates, asked, t)}</output>}
        description={descriptionOf(updates, asked, t)}
        control={
          <button
            type="button"
            className={isReady ? "button primary" : "button"}
            data-update-action
            disabled={isBusy || (isReady && isBlocked)}
            onClick={() => void press()}
          >
            {t(
              program?.phase === "ready"
                ? "appUpdate.restart"
                : pages?.prepared
                  ? "appUpdate.refresh"
                  : "appUpdate.check",
            )}
          </button>
        }
      />
      <SettingsRow
        title={t("appUpdate.automatic")}
        description={t("appUpdate.automaticDescription")}
        control={
          <Switch
            label={t("appUpdate.automatic")}
            checked={automaticAppUpdateChecks !== false}
            disabled={asked === "working"}
            onChange={setAutomatic}
          />
        }
      />
    </section>
  );
}

const isUnderWay = ({ program }: Updates) =>
  program?.phase === "checking" || program?.phase === "downloading";

/** Installs what is ready, or looks for something. False when the main process didn't want to. */
async function act(
  { pages, program, setPages, setProgram }: Updates,
  api: ReturnType<typeof useWorkspace>["store"]["api"],
): Promise<boolean> {
  const { uiUpdates, appUpdates } = api ?? {};
  if (program?.phase === "ready") {
    await appUpdates?.install?.();
    return true;
  }
  if (pages?.prepared) {
    const isShown = await uiUpdates?.activate?.();
    const status = isShown ? { ...pages, prepared: null } : await uiUpdates?.status?.();
    if (status) setPages(status);
    return Boolean(isShown);
  }
  await Promise.all([
    pages &&
      uiUpdates?.check?.().then(setPages, () => setPages({ ...pages, error: "verification" })),
    program &&
      appUpdates
        ?.check?.()
        .then(setProgram, () => setProgram({ phase: "failed", blocked: program.blocked })),
  ]);
  return true;
}

function titleOf(updates: Updates, asked: Asked, t: Translate): string {
  const { pages, program } = updates;
  if (asked === "working" || isUnderWay(updates)) {
    return t(program?.phase === "downloading" ? "appUpdate.downloading" : "appUpdate.checking");
  }
  if (asked === "failed" || program?.phase === "failed" || pages?.error)
    return t("appUpdate.failed");
  if (program?.phase === "ready" || pages?.prepared) return t("appUpdate.ready");
  return t(asked === "checked" ? "appUpdate.idle" : "appUpdate.title");
}

function descriptionOf(
  { pages, program, isBlocked }: Updates,
  asked: Asked,
  t: Translate,
): string | undefined {
  if (pages?.error === "rollback") return t("appUpdate.uiRolledBack");
  if (pages?.error) return t("appUpdate.uiFailed");
  if (asked === "failed") return undefined;
  if (program?.message) return program.message;
  const isReady = program?.phase === "ready" || Boolean(pages?.prepared);
  if (isReady && isBlocked) return t("appUpdate.blocked");
  return pages?.prepared ?? undefined;
}
