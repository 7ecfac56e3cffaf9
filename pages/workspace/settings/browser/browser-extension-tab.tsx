import type { Preferences } from "@zundra/protocol/records/preferences";
import { UserError } from "@zundra/protocol/user-error";
import { useCopied } from "../../content/copy-button.tsx";
import { useBusyAction } from "../../kit/busy-action.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { Badge, Card } from "../../kit/page-pieces.tsx";
import { SelectButton } from "../../kit/select-button.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import type { AccountDevice } from "../../store/workspace-api.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { usePreferences } from "../use-preferences.ts";
import { BrowserIntro } from "./browser-intro.tsx";
import { Disclosure } from "./disclosure.tsx";
import { useAccountDevices } from "./use-account-devices.ts";
import "./browser-use.css";

const extensionsPage = "chrome://extensions";

/** The account knows a browser with the extension as a device of its own. */
const isExtension = ({ platform, capabilities, deviceName = "" }: AccountDevice) =>
  platform === "web" &&
  (capabilities?.includes("browser-use") || /chrome|browser/i.test(deviceName));

/** Whether agents work in the program's own browser or in the user's, and how they get into that one. */
export function BrowserExtensionTab() {
  const { t } = useTranslation();
  const [preferences, change] = usePreferences();
  const { browserPreferredTarget: target = "builtin" }: Partial<Preferences> = preferences;
  const devices = useAccountDevices().filter(isExtension);
  const connected = devices.find(({ online }) => online);
  const targets = [
    {
      value: "builtin",
      label: t("browser.targetBuiltin"),
      description: t("browser.targetBuiltinShort"),
    },
    {
      value: "extension",
      label: t("browser.targetExtension"),
      description: t("browser.targetExtensionShort"),
    },
  ];
  return (
    <>
      <BrowserIntro
        title={t("browser.bridgeIntro")}
        points={[
          { icon: "globe", text: t("browser.bridgeBenefitReuse") },
          { icon: "shield", text: t("browser.bridgeBenefitControl") },
        ]}
      />
      <Card>
        <SettingsRow
          icon={<Icon name="globe" />}
          title={t("browser.targetLabel")}
          description={t(
            target === "extension" ? "browser.targetExtensionDesc" : "browser.targetBuiltinDesc",
          )}
          control={
            <SelectButton
              label={t("browser.targetLabel")}
              value={target}
              options={targets}
              alignEnd
              onChange={(next) =>
                change({ browserPreferredTarget: next === "extension" ? next : "builtin" })
              }
            />
          }
        />
      </Card>
      <SettingsGroup title={t("browser.extensionSectionTitle")}>
        <Card>
          <ExtensionRow isKnown={devices.length > 0} connected={connected} />
        </Card>
      </SettingsGroup>
      <div className="settings-disclosures">
        {!connected && (
          <Disclosure title={t("browser.bridgeInstallGuide")} isOpen>
            <ol className="install-steps">
              <li>{t("browser.desktopExtStep1")}</li>
              <li>
                {t("browser.bridgeStep2")} <CopyAddress />
              </li>
              <li>{t("browser.desktopExtStep3")}</li>
            </ol>
          </Disclosure>
        )}
      </div>
    </>
  );
}

interface ExtensionRowProps {
  /** The account has had a browser with the extension. */
  isKnown: boolean;
  connected: AccountDevice | undefined;
}

function ExtensionRow({ isKnown, connected }: ExtensionRowProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { busy, run } = useBusyAction();
  const save = async () => {
    const answer = await store.api?.browser?.saveExtension?.().catch(() => {
      throw new UserError("browser.settingsFailed");
    });
    if (answer?.saved) {
      store.notices.setNotice(t("browser.extensionSavedNotice"), false, undefined, "success");
    }
  };
  const name = connected?.deviceName;
  const missing = isKnown ? "general.deviceOffline" : "browser.bridgeNotInstalled";
  const advice = isKnown ? "browser.desktopExtOfflineDesc" : "browser.bridgeInstallDesc";
  return (
    <SettingsRow
      icon={<Icon name="plug" />}
      title={
        <>
          <bdi>{name || t("browser.bridgeTitle")}</bdi>
          <Badge tone={connected ? "success" : ""}>
            {t(connected ? "browser.bridgeConnected" : missing)}
          </Badge>
        </>
      }
      description={
        connected
          ? t("browser.desktopExtConnectedDesc", { name: name || "Google Chrome" })
          : t(advice)
      }
      control={
        <button
          type="button"
          className={connected ? "button" : "button primary"}
          disabled={busy}
          onClick={() => void run(save)}
        >
          <Icon name="download" />
          {t("browser.bridgeDownload")}
        </button>
      }
    />
  );
}

/** Chrome lets no page lead there. */
function CopyAddress() {
  const { t } = useTranslation();
  const [copied, copy] = useCopied(
    () => navigator.clipboard.writeText(extensionsPage),
    () => undefined,
  );
  return (
    <button type="button" className="text-button" onClick={copy}>
      {copied ? t("common.copied") : <bdi dir="ltr">{extensionsPage}</bdi>}
    </button>
  );
}
