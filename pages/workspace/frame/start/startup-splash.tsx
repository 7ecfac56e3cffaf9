import { useTranslation } from "../../store/language.tsx";
import { ScreenTitle } from "./screen-title.tsx";

/** The page while it finds out who uses it, and loads what they see. */
export function StartupSplash() {
  const { t } = useTranslation();
  return (
    <main className="start-page" aria-busy="true" aria-labelledby="start-title">
      <div className="title-strip" />
      <ScreenTitle id="start-title" className="visually-hidden">
        {t("ui.58cdb36a5402")}
      </ScreenTitle>
      <output className="spinner start-spinner" aria-label={t("ui.0eb92c0d19c9")} />
    </main>
  );
}
