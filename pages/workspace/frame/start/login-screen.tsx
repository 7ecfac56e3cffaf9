import { useEffect, useRef } from "react";
import google from "../../../sign-in/google.svg";
import { Badge } from "../../kit/page-pieces.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { LoginHero } from "./login-hero.tsx";
import { ScreenTitle } from "./screen-title.tsx";
import { StartupSplash } from "./startup-splash.tsx";

/** Where everybody begins who isn't signed in. */
export function LoginScreen() {
  const { identity } = useWorkspace().snapshot;
  return identity.status === "checking" ? <StartupSplash /> : <SignInPage />;
}

function SignInPage() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { error, configured } = snapshot.identity;
  return (
    <main className="start-page">
      <div className="title-strip" />
      <section className="login" aria-labelledby="login-title">
        <LoginHero layout={store.clientProfile.shell} />
        <ScreenTitle id="login-title">{t("ui.90a093c82626")}</ScreenTitle>
        <p className="login-subtitle">{t("about.tagline")}</p>
        <SignInActions />
        {error && (
          <p className="login-error" role="alert">
            {error}
          </p>
        )}
        {configured === false && !error && (
          <output className="login-note">{t("ui.c0445891bb2a")}</output>
        )}
      </section>
    </main>
  );
}

function SignInActions() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { status, configured, local } = snapshot.identity;
  const { account, clientProfile } = store;
  const isSigningIn = status === "signing-in";
  const main = useRef<HTMLButtonElement>(null);

  // The button that cancels goes when a sign-in ends, and would take the focus with it.
  useEffect(() => {
    const button = main.current;
    return isSigningIn ? () => button?.focus({ preventScroll: true }) : undefined;
  }, [isSigningIn]);

  return (
    <div className="login-actions">
      <button
        ref={main}
        type="button"
        className="button primary"
        disabled={configured === false && !isSigningIn}
        onClick={() => void account.signIn("google")}
      >
        {isSigningIn && <span className="spinner" />}
        {!isSigningIn && !local && <img className="provider-icon" src={google} alt="" />}
        {t(isSigningIn ? "ui.64e52412f96d" : local ? "models.signIn" : "ui.cce937e89144")}
      </button>
      {isSigningIn && (
        <button type="button" className="button text" onClick={() => void account.cancelSignIn()}>
          {t("ui.9effa0b74884")}
        </button>
      )}
      {!isSigningIn && !local && clientProfile.platform !== "android" && (
        <button type="button" className="button" disabled>
          <span className="provider-icon apple-mark" />
          {t("ui.340ac4c3fd1f")}
          <Badge>{t("ui.cf0ee3547a4e")}</Badge>
        </button>
      )}
    </div>
  );
}
