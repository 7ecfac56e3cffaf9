import { useEffect, useState } from "react";
import { openOutside } from "../../assistants/reach/open-outside.ts";
import { usePersonalBotsApi } from "../../kit/assistants/assistants-context.ts";
import { useBusyAction } from "../../kit/busy-action.ts";
import { Badge } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { useConnect } from "../tools/use-connect.ts";
import { useExtensionsInventory } from "../tools/use-extensions-inventory.ts";
import "./connected-accounts.css";

/** What agents may use of the user's accounts elsewhere. Without a way to connect any there is nothing to show. */
export function ConnectedAccounts() {
  const { t } = useTranslation();
  const inventory = useExtensionsInventory();
  const ofProgram = useConnect();
  const ofAssistants = useMailConnection();
  if (!inventory) return null;
  const { googleWorkspaceOffered: isOffered, googleWorkspaceConnected } = inventory;
  const connect = isOffered ? () => ofProgram.connect("google-workspace") : ofAssistants.connect;
  if (!connect) return null;
  const isConnected = googleWorkspaceConnected || ofAssistants.isConnected;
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
              disabled={ofProgram.busy || ofAssistants.busy}
              onClick={connect}
            >
              {t(isConnected ? "common.reconnect" : "common.connect")}
            </button>
          }
        />
      </div>
    </SettingsGroup>
  );
}

const signInOrigin = "https://accounts.google.com";
const mailIntent = "Important emails, action items, and urgent requests.";

/** The account's assistants have a way of their own to the user's mail and calendar. */
function useMailConnection() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { busy, run } = useBusyAction();
  const [isConnected, setConnected] = useState(false);
  const { chief, gmail, gmailStatus } = usePersonalBotsApi() ?? {};

  useEffect(() => {
    if (!chief || !gmailStatus) return undefined;
    let isShown = true;
    const look = async () => {
      const { connected } = await gmailStatus((await chief()).id);
      if (isShown) setConnected(connected);
    };
    // What was known stays while the service doesn't answer.
    const lookAgain = () => void look().catch(() => undefined);
    window.addEventListener("focus", lookAgain);
    lookAgain();
    return () => {
      isShown = false;
      window.removeEventListener("focus", lookAgain);
    };
  }, [chief, gmailStatus]);

  const signIn = async () => {
    if (!chief || !gmail) return;
    const { id } = await chief({ restore: true });
    const { url } = await gmail(id, mailIntent, true, true);
    const isGoogles = URL.canParse(url) && new URL(url).origin === signInOrigin;
    if (!isGoogles) throw new Error(t("mates.verifyFailed"));
    await openOutside(store, url);
    store.setNotice(t("notice.signInBrowser"));
  };
  return { busy, isConnected, connect: chief && gmail && (() => void run(signIn)) };
}

const GoogleMark = () => (
  <svg className="google-mark" width="16" height="16" viewBox="0 0 24 24" aria-hidden="true">
    <path d="M12.48 10.92v3.28h7.84c-.24 1.84-.853 3.187-1.787 4.133-1.147 1.147-2.933 2.4-6.053 2.4-4.827 0-8.6-3.893-8.6-8.72s3.773-8.72 8.6-8.72c2.6 0 4.507 1.027 5.907 2.347l2.307-2.307C18.747 1.44 16.133 0 12.48 0 5.867 0 .307 5.387.307 12s5.56 12 12.173 12c3.573 0 6.267-1.173 8.373-3.36 2.16-2.16 2.84-5.213 2.84-7.667 0-.76-.053-1.467-.173-2.053H12.48z" />
  </svg>
);
