import { agentEntry } from "../../../facts/models/gemini-access.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { Badge, Progress } from "../../../kit/page-pieces.tsx";
import { SettingsRow } from "../../../kit/settings-rows.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { isWebClient } from "../../../store/page/is-web-client.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { GoogleUsageDetails } from "./google-usage-details.tsx";
import { isGoogleUsageExpired } from "./google-usage.ts";
import { type GoogleAccount, useGoogleAccount } from "./use-google-account.ts";
import { useGoogleUsage } from "./use-google-usage.ts";

interface GoogleAccountSectionProps {
  /** The plan pays just now. */
  isActive: boolean;
  isExpanded: boolean;
  toggle: () => void;
}

const deepLink = "zundra://settings/google";

/** The user's AI plan with Google: the account that has it, and what is left of it. */
export function GoogleAccountSection({ isActive, isExpanded, toggle }: GoogleAccountSectionProps) {
  const { t, locale } = useTranslation();
  const google = useGoogleAccount();
  const { group, isUsable, isOffline, isElsewhere, error, pairCode } = google;
  const usage = useGoogleUsage(google, isExpanded);
  if (!isElsewhere && !group?.connect) {
    return (
      <SettingsRow
        id="google-billing"
        icon={<Icon name="sparkle" />}
        title={t("general.googleSubscription")}
        description={t("local.google.noEngine")}
        isInactive
      />
    );
  }

  const { connected, detail } = google.subscription;
  const problem = error || (!connected && !google.isConnecting && detail);
  const checkedAt = usage.usage && new Date(usage.usage.checkedAt);
  const time = checkedAt?.toLocaleTimeString(locale, { hour: "2-digit", minute: "2-digit" });
  const updated = time && t("general.usageUpdated", { time });
  const isOpen = isUsable && isExpanded;
  const toggleLabel = t(isOpen ? "general.collapseDetails" : "general.expandDetails");
  return (
    <>
      <SettingsRow
        id="google-billing"
        icon={<Icon name="sparkle" />}
        title={
          <>
            <span id="google-billing-title">{planName(google, usage.usage?.tier, t)}</span>
            {isUsable && isActive && <Badge tone="success">{t("general.active")}</Badge>}
            {isOffline && <Badge>{t("general.deviceOffline")}</Badge>}
          </>
        }
        onPress={isUsable ? toggle : undefined}
        description={<Description google={google} isLoading={usage.isLoading && !usage.usage} />}
        control={
          <>
            {isOpen && (
              <button
                type="button"
                className="icon-button"
                aria-label={t("general.refreshUsage")}
                data-tooltip={[t("general.refreshUsage"), updated].filter(Boolean).join(" · ")}
                disabled={usage.isLoading}
                onClick={() => void usage.refresh(true)}
              >
                {usage.isLoading ? <span className="spinner" /> : <Icon name="refresh" />}
              </button>
            )}
            <AccountButtons google={google} />
            {isUsable && (
              <button
                type="button"
                className="icon-button"
                aria-label={toggleLabel}
                data-tooltip={toggleLabel}
                aria-expanded={isOpen}
                aria-controls={isOpen ? "google-usage-details" : undefined}
                onClick={toggle}
              >
                <Icon name="chevronDown" className="fold" />
              </button>
            )}
          </>
        }
      >
        {problem && (
          <div className="settings-row-description settings-error" role="alert">
            <bdi>{problem}</bdi>
          </div>
        )}
        <SetupProgressBar google={google} />
      </SettingsRow>
      {pairCode && (
        <SettingsRow
          title={<code>{pairCode.code}</code>}
          description={t("general.googleWebSignInNote")}
          control={
            <>
              <OpenDesktop />
              <button type="button" className="button" onClick={() => void google.cancel()}>
                {t("common.cancel")}
              </button>
            </>
          }
        />
      )}
      {isOpen && <GoogleUsageDetails usage={usage} isActive={isActive} />}
    </>
  );
}

type Translation = ReturnType<typeof useTranslation>["t"];

function planName(
  { subscription, isUsable }: GoogleAccount,
  shownTier: string | undefined,
  t: Translation,
): string {
  const { tier, usage } = subscription;
  // A plan that came with old figures may have ended since.
  const isOld = isGoogleUsageExpired(usage) && usage?.tier === tier;
  const known = isUsable ? (shownTier ?? (isOld ? undefined : tier)) : undefined;
  return known && known !== "Google account" ? known : t("general.googleSubscription");
}

function Description({ google, isLoading }: { google: GoogleAccount; isLoading: boolean }) {
  const { t } = useTranslation();
  const { subscription, isUsable, isOffline, isElsewhere, isConnecting, progress, error } = google;
  const { email } = subscription;
  const withEmail = (text: string) => [email, text].filter(Boolean).join(" · ");
  if (isUsable && isElsewhere) return withEmail(t("general.googleConnectedViaDesktop"));
  if (isUsable) return email ?? t(isLoading ? "general.usageLoading" : "general.connected");
  if (isOffline) return withEmail(t("general.googleOfflineNote"));
  if (isConnecting) {
    const { phase, percent } = progress ?? {};
    if (phase === "downloading" && percent !== undefined) {
      return <DownloadText google={google} text={t("accountConnect.downloading", { percent })} />;
    }
    const isSetup = phase === "downloading" || phase === "preparing";
    const signIn = isElsewhere ? "general.googleWebSignInNote" : "general.googleBrowserSignInNote";
    return <output>{t(isSetup ? "accountConnect.verifying" : signIn)}</output>;
  }
  if (error) return null;
  return t(isElsewhere ? "general.googleWebSignInNote" : "general.googleConnectDescription");
}

const megabytes = (bytes = 0) => Math.ceil(bytes / 1024 / 1024);

function DownloadText({ google, text }: { google: GoogleAccount; text: string }) {
  const { t } = useTranslation();
  const { snapshot } = useWorkspace();
  const { downloadBytes } = agentEntry(snapshot.settings, "zundra") ?? {};
  const { percent = 0, downloadedBytes, totalBytes = downloadBytes } = google.progress ?? {};
  const sizes = { downloaded: megabytes(downloadedBytes), total: megabytes(totalBytes) };
  return <output data-tooltip={t("runtime.downloading", { percent, ...sizes })}>{text}</output>;
}

function SetupProgressBar({ google: { isConnecting, progress } }: { google: GoogleAccount }) {
  const { t } = useTranslation();
  const { phase, percent = 0 } = progress ?? {};
  if (!isConnecting || (phase !== "downloading" && phase !== "preparing")) return null;
  const value = phase === "preparing" ? 100 : percent;
  return <Progress label={t("general.googleSubscription")} value={value} />;
}

/** The program itself can't open the program of another computer. */
const OpenDesktop = () => {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  if (!isWebClient(store)) return null;
  return (
    <a className="button" href={deepLink}>
      {t("general.openDesktop")}
    </a>
  );
};

/** Connects the account, or lets it go. */
function AccountButtons({ google }: { google: GoogleAccount }) {
  const { t } = useTranslation();
  const { snapshot } = useWorkspace();
  const { isUsable, isOffline, isElsewhere, isConnecting, isBusy, error, pairCode } = google;
  if (isOffline) return <OpenDesktop />;
  if (isUsable) {
    const isMac = document.documentElement.dataset.platform === "mac";
    return (
      <>
        {google.canSwitchDevice && (
          <button
            type="button"
            className="button"
            disabled={isBusy}
            onClick={() => void google.switchDevice()}
          >
            {t(isMac ? "general.useThisMac" : "general.useThisComputer")}
          </button>
        )}
        <button
          type="button"
          className="button quiet"
          disabled={isBusy}
          onClick={() => void google.disconnect()}
        >
          {t("general.disconnect")}
        </button>
      </>
    );
  }
  if (isConnecting) {
    return (
      <button type="button" className="button" onClick={() => void google.cancel()}>
        {t("common.cancel")}
      </button>
    );
  }
  if (pairCode) return null;
  const { installedSource, downloadBytes } = agentEntry(snapshot.settings, "zundra") ?? {};
  const size = !isElsewhere && !installedSource ? megabytes(downloadBytes) : 0;
  const label = isElsewhere ? "general.signInOnDesktop" : "general.connectGoogle";
  return (
    <button
      type="button"
      className="button"
      disabled={isBusy}
      data-tooltip={size > 0 ? t("accountConnect.optionalDownload", { size }) : undefined}
      onClick={() => void google.connect()}
    >
      {t(error ? "runtime.retry" : label)}
    </button>
  );
}
