import { isLanguagePreference, languages } from "@zundra/localization/languages";
import { useState } from "react";
import { Card } from "../../kit/page-pieces.tsx";
import { SelectRow } from "../../kit/select-button.tsx";
import { SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { loadPreferredCatalog } from "../../store/page/page-language.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";

export function LanguageSetting() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const [isLoading, setLoading] = useState(false);
  const { language } = snapshot.settings.preferences;

  const choose = async (next: string) => {
    setLoading(true);
    try {
      await loadPreferredCatalog(next);
      await store.settings.updatePreferences({ language: next });
    } catch {
      store.setNotice(t("general.languageLoadFailed"), true);
    } finally {
      setLoading(false);
    }
  };

  return (
    <Card>
      <SettingsRow
        title={t("general.language")}
        description={t("general.languageDesc")}
        control={
          <SelectRow
            id="app-language"
            label={t("general.language")}
            value={isLanguagePreference(language) ? language : "system"}
            options={[
              ["system", t("general.languageSystem")],
              ...languages.map(({ id, name }) => [id, name] as const),
            ]}
            disabled={isLoading}
            onChange={choose}
          />
        }
      />
    </Card>
  );
}
