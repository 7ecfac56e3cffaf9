import mark from "../assets/mark.svg";
import { ScreenTitle } from "../start/screen-title.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";

/** What somebody sees who is signed in: who they are, and the way out. */
export function DesktopWorkspaceShell() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { identity, notice } = snapshot;
  return (
    <main className="start-page">
      <div className="title-strip" />
      <section className="start-message" aria-labelledby="account-name">
        <img src={mark} width="40" height="40" alt="" />
        <p>{t("general.accountTitle")}</p>
        <ScreenTitle id="account-name">{identity.user?.displayName}</ScreenTitle>
        <p>{identity.user?.email}</p>
        <button type="button" className="button" onClick={() => void store.account.signOut()}>
          {t("general.signOut")}
        </button>
        {notice && <p role={notice.error ? "alert" : "status"}>{notice.message}</p>}
      </section>
    </main>
  );
}
