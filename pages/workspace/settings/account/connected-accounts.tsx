import { Badge } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useConnect } from "../tools/use-connect.ts";
import { useExtensionsInventory } from "../tools/use-extensions-inventory.ts";
import "./connected-accounts.css";

/** What agents may use of the user's accounts elsewhere. Without a way to connect any there is nothing to show. */
export function ConnectedAccounts() {
  const { t } = useTranslation();
  const inventory = useExtensionsInventory();
  const { busy, connect } = useConnect();
  if (!inventory?.googleWorkspaceOffered) return null;
  const isConnected = inventory.googleWorkspaceConnected;
  return (
    <SettingsGroup id="connected-accounts" title={t("account.connectedAccountsTitle")}>
      <div className="card connected-accounts-card">
        <SettingsRow
          name={t("tools.googleWorkspace")}
          icon={<GoogleMark />}
          title={
            <>
              {t("tools.googleWorkspace")}
              {isConnected && <Badge tone="success">{t("general.connected")}</Badge>}
            </>
          }
          description={t("account.googleWorkspaceDesc")}
          control={
            <button
              type="button"
              className={isConnected ? "button quiet" : "button"}
              disabled={busy}
              onClick={() => connect("google-workspace")}
            >
              {t(isConnected ? "common.reconnect" : "common.connect")}
            </button>
          }
        />
      </div>
    </SettingsGroup>
  );
}

const GoogleMark = () => (
  <svg className="google-mark" width="16" height="16" viewBox="0 0 24 24" aria-hidden="true">
    <path d="M12.48 10.92v3.28h7.84c-.24 1.84-.853 3.187-1.787 4.133-1.147 1.147-2.933 2.4-6.053 2.4-4.827 0-8.6-3.893-8.6-8.72s3.773-8.72 8.6-8.72c2.6 0 4.507 1.027 5.907 2.347l2.307-2.307C18.747 1.44 16.133 0 12.48 0 5.867 0 .307 5.387.307 12s5.56 12 12.173 12c3.573 0 6.267-1.173 8.373-3.36 2.16-2.16 2.84-5.213 2.84-7.667 0-.76-.053-1.467-.173-2.053H12.48z" />
  </svg>
);
