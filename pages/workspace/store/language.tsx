import { isLanguagePreference } from "@zundra/localization/languages";
import { getLanguage, subscribe, t } from "@zundra/localization/strings";
import { useEffect, useSyncExternalStore } from "react";
import { readStoredLanguage } from "./page/language-preference.ts";
import { followLanguage } from "./page/page-language.ts";
import { useWorkspace } from "./workspace-context.tsx";

/** The texts of the language in force; whoever uses them is drawn again in the next one. */
export function useTranslation() {
  const locale = useSyncExternalStore(subscribe, getLanguage);
  return { t, locale };
}

/** Keeps the page in the language that the user has chosen. */
export function LanguageSync() {
  const { store, snapshot } = useWorkspace();
  const chosen = snapshot.settings.preferences.language;
  const preference = isLanguagePreference(chosen) ? chosen : readStoredLanguage();

  useEffect(
    () =>
      followLanguage(preference, {
        onFailure: () => store.setNotice(t("general.languageLoadFailed"), true),
      }),
    [store, preference],
  );
  return null;
}
