import { Icon } from "../../kit/icons/icon.tsx";
import { Card, Switch } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { themeOptions } from "../../store/settings/appearance.ts";
import { usePreferences } from "../use-preferences.ts";
import "./appearance-settings.css";

function systemDescription(): string {
  const { client, platform } = document.documentElement.dataset;
  if (client === "web") return "shell.themeSystemWebDesc";
  return platform === "mac" ? "shell.themeSystemDesc" : "shell.themeSystemGenericDesc";
}

export function AppearanceSettings() {
  const { t } = useTranslation();
  const [{ appearance = "system", dailyVignette = true }, change] = usePreferences();
  return (
    <>
      <SettingsGroup id="general-appearance" title={t("general.theme")}>
        <div className="theme-options" role="radiogroup" aria-label={t("general.theme")}>
          {themeOptions.map(({ value, label, description }) => (
            <label key={value} className="theme-option">
              <input
                type="radio"
                name="appearance"
                className="visually-hidden"
                checked={value === appearance}
                onChange={() => change({ appearance: value })}
              />
              <span className="theme-swatch" aria-hidden="true">
                {(value === "system" ? (["light", "dark"] as const) : [value]).map((tone) => (
                  <AppearanceScene key={tone} tone={tone} />
                ))}
              </span>
              <span className="theme-option-title">
                {t(label)}
                {value === appearance && <Icon name="check" />}
              </span>
              <span className="settings-note">
                {t(value === "system" ? systemDescription() : description)}
              </span>
            </label>
          ))}
        </div>
      </SettingsGroup>
      <SettingsGroup title={t("appearance.homeSection")}>
        <Card>
          <SettingsRow
            title={t("appearance.dailyVignette")}
            description={t("appearance.dailyVignetteDesc")}
            control={
              <Switch
                label={t("appearance.dailyVignette")}
                checked={dailyVignette}
                onChange={(isOn) => change({ dailyVignette: isOn })}
              />
            }
          />
        </Card>
      </SettingsGroup>
    </>
  );
}

/** The window in small: sidebar, a message with its answer, and the composer. */
function AppearanceScene({ tone }: { tone: "light" | "dark" }) {
  return (
    <svg
      className={`theme-scene ${tone}`}
      viewBox="0 0 160 90"
      preserveAspectRatio="xMinYMin slice"
    >
      <rect className="scene-ground" width="160" height="90" />
      <rect className="scene-sheet" x="46" y="5" width="109" height="80" rx="4" />
      <rect className="scene-sheet" x="6" y="14" width="34" height="8" rx="2" />
      <path className="scene-text" d="M10 18h18M10 28h24M10 37h14" />
      <rect className="scene-said" x="104" y="14" width="42" height="12" rx="6" />
      <path className="scene-text" d="M56 38h70M56 46h48" />
      <rect className="scene-composer" x="56" y="62" width="89" height="15" rx="5" />
      <circle className="scene-send" cx="137" cy="69.500" r="4" />
    </svg>
  );
}
