import type { SurfaceStatus } from "@zundra/protocol/records/agents";
import { isRecord } from "@zundra/protocol/values";
import type { Translate } from "@zundra/localization/strings";
import { useEffect, useState } from "react";
import { useCopied } from "../../content/copy-button.tsx";
import { useBusyAction } from "../../kit/busy-action.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { AgentIcon } from "../../kit/icons/agent-icon.tsx";
import { Switch } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { type AppActions, OpenAppButton, RestartDialog, useAppActions } from "./app-actions.tsx";
import { launchCommand } from "./launch-command.ts";

/** In the order in which they are shown. */
const surfaceTitles = {
  "codex-app": "integrations.codexApp",
  "codex-cli": "integrations.codexCli",
  "claude-code-cli": "integrations.claudeCli",
  "claude-app": "integrations.claudeApp",
} as const;
type SurfaceId = keyof typeof surfaceTitles;

/** The user's own Codex and Claude, which can work on their Gemini access. */
export function IntegrationsSettings() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { busy, run } = useBusyAction();
  const isRead = useFreshSurfaces();
  const apps = useAppActions();
  const { surfaces: api, gateway } = store.api ?? {};
  const { surfaces } = snapshot;
  if (!api?.status || (!isRead && surfaces.length === 0)) return null;
  const detected = (Object.keys(surfaceTitles) as SurfaceId[]).flatMap((id) => {
    const surface = surfaces.find((one) => one.id === id);
    return surface?.installed || surface?.state === "active" ? [{ id, surface }] : [];
  });
  /** The switches follow what is so, also after a failure. */
  const change = (action: () => unknown) =>
    void run(async () => {
      try {
        await action();
      } finally {
        await store.settings.refreshSurfaces();
      }
    });
  return (
    <SettingsGroup
      id="outsideApps"
      title={t("integrations.externalTitle")}
      note={detected.length > 0 && t("integrations.externalNote")}
      action={
        detected.some(({ surface }) => surface.state === "active") && (
          <button
            type="button"
            className="button quiet"
            data-tooltip={t("integrations.restoreNote")}
            disabled={busy}
            onClick={() => change(() => gateway?.stop?.())}
          >
            {t("integrations.restoreAll")}
          </button>
        )
      }
    >
      <div className="card">
        {detected.length === 0 && (
          <SettingsRow
            title={t("integrations.notInstalled")}
            description={t("integrations.noDetectedApps")}
          />
        )}
        {detected.map(({ id, surface }) => (
          <SurfaceRow
            key={id}
            id={id}
            surface={surface}
            busy={busy}
            apps={apps}
            connect={(isOn) =>
              change(async () => {
                await (isOn ? api.apply?.(id) : api.restore?.(id));
                if (isOn && isApp(id)) void apps?.offerRestart(id);
              })
            }
          />
        ))}
      </div>
      {apps?.plan && <RestartDialog plan={apps.plan} actions={apps} />}
    </SettingsGroup>
  );
}

const isApp = (id: SurfaceId) => id.endsWith("-app");

/** Asks when the page opens and whenever the user comes back; true once there was an answer. */
function useFreshSurfaces(): boolean {
  const { store } = useWorkspace();
  const [isRead, setIsRead] = useState(false);
  useEffect(() => {
    let isGone = false;
    const refresh = () =>
      void store.settings.refreshSurfaces().then(
        () => !isGone && setIsRead(true),
        () => undefined,
      );
    refresh();
    window.addEventListener("focus", refresh);
    return () => {
      isGone = true;
      window.removeEventListener("focus", refresh);
    };
  }, [store]);
  return isRead;
}

interface SurfaceRowProps {
  id: SurfaceId;
  surface: SurfaceStatus;
  busy: boolean;
  /** Missing where apps can't be opened from here. */
  apps: AppActions | undefined;
  connect: (isOn: boolean) => void;
}

function SurfaceRow({ id, surface, busy, apps, connect }: SurfaceRowProps) {
  const { t } = useTranslation();
  const title = t(surfaceTitles[id]);
  const { installed, state } = surface;
  const version = installed && surface.version?.trim().replace(/^v?/i, "v");
  const isActive = state === "active";
  const isBlocked = isBlockedVersion(surface);
  const canConnect = installed && state === "inactive" && !isBlocked;
  return (
    <SettingsRow
      icon={<AgentIcon agent={id.startsWith("codex") ? "codex" : "claude"} />}
      name={title}
      title={
        <>
          {title}
          {version && <span className="settings-version">{version}</span>}
        </>
      }
      description={statusText(surface, t)}
      control={
        <>
          {isActive && !isBlocked && !isApp(id) && <CopyCommandButton id={id} />}
          {isActive && !isBlocked && isApp(id) && apps && <OpenAppButton id={id} actions={apps} />}
          <Switch
            label={t("integrations.connect", { name: title })}
            checked={isActive}
            disabled={busy || (!isActive && !canConnect)}
            onChange={connect}
          />
        </>
      }
    />
  );
}

const isBlockedVersion = ({ compatibility }: SurfaceStatus) =>
  isRecord(compatibility) && compatibility.allowed === false;

function statusText(surface: SurfaceStatus, t: Translate): string | undefined {
  const { installed, state, detail, compatibility } = surface;
  const isLimited = isRecord(compatibility) && compatibility.state === "limited";
  const limits = isLimited && state !== "unknown" ? t("integrations.limited") : undefined;
  const status = () => {
    if (!installed) return t("integrations.notInstalled");
    if (isBlockedVersion(surface)) {
      return t(state === "active" ? "integrations.blockedActive" : "integrations.unverified");
    }
    if (state !== "unknown") return undefined;
    const isManaged = /organization/i.test(detail ?? "");
    return t(isManaged ? "integrations.managedByOrg" : "integrations.external");
  };
  return [status(), limits].filter(Boolean).join(" · ") || undefined;
}

/** Copies what starts the tool on Gemini. */
function CopyCommandButton({ id }: { id: SurfaceId }) {
  const { snapshot } = useWorkspace();
  const { t } = useTranslation();
  const isWindows = document.documentElement.dataset.platform === "win32";
  const command = launchCommand(id, snapshot.settings.preferences, isWindows);
  const [copied, copy] = useCopied(() => navigator.clipboard.writeText(command));
  return (
    <IconButton
      icon={copied ? "check" : "copy"}
      label={t(copied ? "common.copied" : "common.copy")}
      data-tooltip={copied ? t("common.copied") : command}
      onClick={copy}
    />
  );
}
