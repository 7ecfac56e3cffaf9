import type { AccountPlatform } from "@zundra/protocol/browser-accounts";
import type { BrowserAccount } from "@zundra/protocol/records/browser";
import { UserError } from "@zundra/protocol/user-error";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { accountHandle } from "./browser-sites.ts";
import { brandMarks } from "./brand-marks.ts";
import { useSiteOpener } from "./use-site-opener.ts";

interface BrowserBrandIconProps {
  platform: AccountPlatform;
  /** Somebody is signed in there. */
  isColoured?: boolean;
}

export function BrowserBrandIcon({ platform, isColoured = false }: BrowserBrandIconProps) {
  const { id, monochrome } = platform;
  const mark = brandMarks[id];
  if (!mark) return <Icon name="globe" className="brand-icon" />;
  if (isColoured && !monochrome) {
    return <img className="brand-icon" src={mark} width={18} height={18} alt="" />;
  }
  return <i className="brand-icon is-ink" style={{ maskImage: `url("${mark}")` }} />;
}

interface BrowserAccountTileProps {
  platform: AccountPlatform;
  account: BrowserAccount | undefined;
  /** The browser keeps something of the site. */
  isKept: boolean;
  reload: () => Promise<void>;
}

const statusKeys = {
  "signed-in": "browser.signedIn",
  "signed-out": "browser.signedOut",
  unknown: "browser.checkLogin",
} as const;

/** A site on which people have accounts, and whether this browser is signed in there. */
export function BrowserAccountTile({ platform, account, isKept, reload }: BrowserAccountTileProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu, dialog } = useMenuHost();
  const openSite = useSiteOpener();
  const { id, name, url, manageUrl } = platform;
  const { status = "unknown", checking, account: person = {} } = account ?? {};
  const isSignedIn = status === "signed-in";
  const hasData = isKept || account?.hasSiteData === true;
  const hasMenu = isSignedIn || hasData;
  const isChecking = !isSignedIn && checking === true;
  const statusText = t(isChecking ? "browser.checkingAccount" : statusKeys[status]);
  const { email, username, name: fullName } = person;
  const owner = email || username || fullName;
  const label = t(isSignedIn ? "browser.manageAccountNamed" : "browser.signInAccount", {
    site: name,
  });
  const told = new Set([fullName, email, username].filter(Boolean));
  const note = isChecking ? t("browser.checkingAccount") : t("browser.signIn");

  const askSignOut = () =>
    dialog({
      danger: true,
      title: t("general.signOut"),
      message: t("browser.signOutConfirm", { site: name }),
      confirm: t("general.signOut"),
      submit: async () => {
        await store.api?.browser?.signOutAccount?.(id).catch(() => {
          throw new UserError("browser.settingsFailed");
        });
        void reload();
      },
    });
  return (
    <div
      className="browser-account-tile"
      data-provider={id}
      data-status={status}
      data-menu={hasMenu || undefined}
    >
      <button
        type="button"
        className="browser-account-main"
        aria-label={isSignedIn && owner ? `${label} · ${owner}` : label}
        data-tooltip={isSignedIn ? [name, statusText, ...told].join(" · ") : undefined}
        onClick={() => openSite(hasMenu ? manageUrl : url)}
      >
        <BrowserBrandIcon platform={platform} isColoured={isSignedIn} />
        <span>
          <strong>{name}</strong>
          <small dir="auto">{isSignedIn ? accountHandle(person) : note}</small>
        </span>
      </button>
      {hasMenu && (
        <IconButton
          icon="more"
          label={t("browser.siteActions", { site: name })}
          aria-haspopup="menu"
          aria-expanded="false"
          onClick={({ currentTarget }) =>
            openMenu(
              currentTarget,
              [
                { label: t("browser.manageAccount"), action: () => openSite(manageUrl) },
                { label: t("general.signOut"), action: askSignOut },
              ],
              false,
              true,
            )
          }
        />
      )}
      {isSignedIn && (
        // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- drawn, but read as one thing
        <span className="browser-account-check" role="img" aria-label={t("browser.signedIn")}>
          <Icon name="check" />
        </span>
      )}
    </div>
  );
}
