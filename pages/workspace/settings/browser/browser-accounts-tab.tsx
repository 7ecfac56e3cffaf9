import type { AccountPlatform } from "@zundra/protocol/browser-accounts";
import { UserError } from "@zundra/protocol/user-error";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import { SettingsGroup } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { BrowserAccountTile } from "./account-tile.tsx";
import { AnotherSite } from "./another-site.tsx";
import { BrowserIntro } from "./browser-intro.tsx";
import {
  commonPlatforms,
  groupBrowserSites,
  type OtherSite,
  otherPlatforms,
} from "./browser-sites.ts";
import { Disclosure } from "./disclosure.tsx";
import { useBrowserData } from "./use-browser-data.ts";
import { useSiteOpener } from "./use-site-opener.ts";
import "./browser-use.css";

/** Where the built-in browser is signed in. */
export function BrowserAccountsTab() {
  const { t } = useTranslation();
  const openSite = useSiteOpener();
  const { sites, accounts, isLoading, hasFailed, reload } = useBrowserData();
  const { platforms, others } = groupBrowserSites(sites);
  const tileOf = (platform: AccountPlatform) => (
    <BrowserAccountTile
      key={platform.id}
      platform={platform}
      account={accounts.find(({ platformId }) => platformId === platform.id)}
      isKept={platforms.has(platform.id)}
      reload={reload}
    />
  );
  return (
    <>
      <BrowserIntro
        title={t("browser.accountsDescription")}
        points={[
          { icon: "message", text: t("browser.accountReuse") },
          { icon: "sliders", text: t("browser.accountControl") },
        ]}
      />
      <SettingsGroup
        title={t("browser.accounts")}
        action={
          <IconButton
            icon="refresh"
            label={t("common.refresh")}
            aria-busy={isLoading}
            disabled={isLoading}
            onClick={() => void reload()}
          />
        }
      >
        <div className="browser-account-grid">{commonPlatforms.map(tileOf)}</div>
        {hasFailed && (
          <p className="settings-error" role="alert">
            {t("browser.settingsUnavailable")}{" "}
            <button type="button" className="text-button" onClick={() => void reload()}>
              {t("common.retry")}
            </button>
          </p>
        )}
      </SettingsGroup>
      <div className="settings-disclosures">
        <Disclosure title={t("browser.morePlatforms")} count={otherPlatforms.length}>
          <div className="browser-account-grid">{otherPlatforms.map(tileOf)}</div>
        </Disclosure>
        {others.length > 0 && (
          <Disclosure title={t("browser.otherSites")} count={others.length}>
            <ul className="browser-sites">
              {others.map((site) => (
                <OtherSiteRow key={site.domain} site={site} reload={reload} />
              ))}
            </ul>
          </Disclosure>
        )}
        <AnotherSite openSite={openSite} />
      </div>
    </>
  );
}

interface OtherSiteRowProps {
  site: OtherSite;
  reload: () => Promise<void>;
}

function OtherSiteRow({ site, reload }: OtherSiteRowProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu, dialog } = useMenuHost();
  const openSite = useSiteOpener();
  const { domain, domains } = site;
  const clear = async () => {
    try {
      for (const own of domains) await store.api?.browser?.clearSite?.(own);
    } catch {
      throw new UserError("browser.settingsFailed");
    }
    void reload();
  };
  const askClear = () =>
    dialog({
      danger: true,
      title: t("browser.clearSite"),
      message: t("browser.clearSiteConfirm", { site: domain }),
      confirm: t("browser.confirmClear"),
      submit: clear,
    });
  return (
    <li className="browser-account-tile" data-menu="">
      <button type="button" className="browser-account-main" onClick={() => openSite(domain)}>
        <Icon name="globe" />
        <bdi dir="ltr">{domain}</bdi>
      </button>
      <IconButton
        icon="more"
        label={t("browser.siteActions", { site: domain })}
        aria-haspopup="menu"
        aria-expanded="false"
        onClick={({ currentTarget }) =>
          openMenu(
            currentTarget,
            [{ label: t("browser.clearSite"), action: askClear }],
            false,
            true,
          )
        }
      />
    </li>
  );
}
