import { type ReactNode, useEffect, useState } from "react";
import { Icon } from "../../kit/icons/icon.tsx";
import { IconButton } from "../../kit/icon-button.tsx";
import { Badge, Card, Switch } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import type { BridgeStatus, BrowserExtensionApi } from "../../store/workspace-api.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { AnotherSite } from "./another-site.tsx";
import { BrowserIntro } from "./browser-intro.tsx";
import { parseSiteAddress } from "./browser-sites.ts";
import { DeviceRow } from "./device-row.tsx";
import { Disclosure } from "./disclosure.tsx";
import { ExemptSites } from "./exempt-sites.tsx";
import { useAccountDevices } from "./use-account-devices.ts";
import "./browser-use.css";

const unknown: BridgeStatus = {
  installed: false,
  paired: false,
  enabled: true,
  connected: false,
  tabs: [],
};

/** The user's own browser, as agents reach it through an extension: for pages that run in that browser. */
export function BrowserBridgeSettings() {
  const { browserExtension } = useWorkspace().store.api ?? {};
  return browserExtension && <Bridge extension={browserExtension} />;
}

/** Which sites agents leave alone there. */
export function BridgePrivacy() {
  const { t } = useTranslation();
  return <ExemptSites note={t("browser.bridgeExemptNote")} />;
}

/** One thing at a time: what fails is said, and the status stays as it was. */
function useBridge(extension: BrowserExtensionApi) {
  const [status, setStatus] = useState(() => extension.peekStatus() ?? unknown);
  const [isBusy, setBusy] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    let isShown = true;
    const take = (next: BridgeStatus) => isShown && setStatus(next);
    const look = () => void extension.status().then(take, () => undefined);
    const stop = extension.onChange(take);
    window.addEventListener("focus", look);
    look();
    return () => {
      isShown = false;
      stop();
      window.removeEventListener("focus", look);
    };
  }, [extension]);
  const run = async (act: () => Promise<unknown>) => {
    setBusy(true);
    setFailed(false);
    try {
      const next = await act();
      if (isStatus(next)) setStatus(next);
    } catch {
      setFailed(true);
    }
    setBusy(false);
  };
  return { status, isBusy, hasFailed, run: (act: () => Promise<unknown>) => void run(act) };
}

const isStatus = (answer: unknown): answer is BridgeStatus =>
  typeof answer === "object" && answer !== null && "installed" in answer;

/** What a device runs that isn't the program for desktops. */
const withoutDesktop = new Set(["web", "ios", "android", "ipados"]);

function badgeOf({ connected, installed, paired, enabled }: BridgeStatus) {
  if (connected) return "browser.bridgeConnected";
  if (!installed) return "browser.bridgeNotInstalled";
  return paired && !enabled ? "browser.bridgePaused" : "browser.bridgeDetected";
}

function Bridge({ extension }: { extension: BrowserExtensionApi }) {
  const { t } = useTranslation();
  const { status, isBusy, hasFailed, run } = useBridge(extension);
  const { installed, paired, enabled, connected, version = "0.1.0", tabs } = status;
  const isPaired = installed && paired;
  const desktops = useAccountDevices().filter(
    ({ online, platform }) => online && platform && !withoutDesktop.has(platform),
  );
  const descriptionKey = isPaired ? "browser.bridgePairedDesc" : "browser.bridgeDetectedDesc";
  const button = (label: string, act: () => Promise<unknown>, look = "") => (
    <button
      type="button"
      className={`button ${look}`.trimEnd()}
      disabled={isBusy}
      onClick={() => run(act)}
    >
      {label}
    </button>
  );
  let control: ReactNode = (
    <>
      <a
        className="button primary"
        href={extension.downloadUrl}
        download="zundra-browser-extension.zip"
      >
        <Icon name="download" />
        {t("browser.bridgeDownload")}
      </a>
      <IconButton
        icon="refresh"
        label={t("common.refresh")}
        disabled={isBusy}
        onClick={() => run(extension.status)}
      />
    </>
  );
  if (isPaired) control = button(t("browser.bridgeDisconnect"), extension.disconnect, "quiet");
  else if (installed) control = button(t("browser.bridgeConnect"), extension.pair, "primary");

  const openSite = (text: string) => {
    const url = parseSiteAddress(text);
    if (url) run(() => extension.openSite(url.href));
    return url !== undefined;
  };
  return (
    <>
      <BrowserIntro
        title={t("browser.bridgeIntro")}
        points={[
          { icon: "globe", text: t("browser.bridgeBenefitReuse") },
          { icon: "shield", text: t("browser.bridgeBenefitControl") },
        ]}
      />
      <SettingsGroup title={t("browser.bridgeTitle")}>
        <Card>
          <SettingsRow
            icon={<Icon name="plug" />}
            title={
              <>
                {t("browser.bridgeTitle")}
                <Badge tone={connected ? "success" : ""}>{t(badgeOf(status))}</Badge>
              </>
            }
            description={
              installed ? t(descriptionKey, { version }) : t("browser.bridgeInstallDesc")
            }
            control={control}
          />
          {isPaired && (
            <SettingsRow
              title={t("browser.bridgeEnable")}
              description={t("browser.bridgeEnableDesc")}
              control={
                <Switch
                  label={t("browser.bridgeEnable")}
                  checked={enabled}
                  disabled={isBusy}
                  onChange={(isOn) => run(() => extension.setEnabled(isOn))}
                />
              }
            />
          )}
        </Card>
        {hasFailed && (
          <p className="settings-error" role="alert">
            {t("browser.settingsFailed")}
          </p>
        )}
      </SettingsGroup>
      {paired && tabs.length > 0 && (
        <SettingsGroup title={t("browser.bridgeActiveTabs")}>
          <Card>
            {tabs.map(({ tabId, title, url }) => (
              <SettingsRow
                key={tabId}
                name={title}
                icon={<Icon name="globe" />}
                title={<bdi>{title}</bdi>}
                description={<bdi dir="ltr">{url}</bdi>}
                control={
                  <>
                    {button(t("browser.bridgeFocusTab"), () => extension.focusTab(tabId), "quiet")}
                    {button(t("browser.bridgeStopTab"), () => extension.stopTab(tabId), "quiet")}
                  </>
                }
              />
            ))}
          </Card>
        </SettingsGroup>
      )}
      {desktops.length > 0 && (
        <SettingsGroup
          title={t("browser.bridgeDesktopTitle")}
          note={t("browser.bridgeDesktopNote")}
        >
          <Card>
            {desktops.map((device) => (
              <DeviceRow key={device.deviceId} device={device} />
            ))}
          </Card>
        </SettingsGroup>
      )}
      <div className="settings-disclosures">
        {!installed && (
          <Disclosure title={t("browser.bridgeInstallGuide")} isOpen>
            <ol className="install-steps">
              <li>{t("browser.bridgeStep1")}</li>
              <li>{t("browser.bridgeStep2")}</li>
              <li>{t("browser.bridgeStep3")}</li>
            </ol>
          </Disclosure>
        )}
        <AnotherSite openSite={openSite} />
      </div>
    </>
  );
}
