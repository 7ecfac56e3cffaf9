import { useBusyAction } from "../../kit/busy-action.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { Badge, Switch } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import {
  chosenModels,
  descriptionKey,
  type ListedModel,
  listedModels,
  withModel,
  withStandard,
} from "./chat-models.ts";
import { ImageModelSettings } from "./image-model-settings.tsx";
import { usePreferences } from "../use-preferences.ts";

export function ModelsSettings() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { busy, run } = useBusyAction();
  const { availableModels, modelsSource } = snapshot.settings;
  return (
    <>
      <SettingsGroup
        title={t("models.chatTitle")}
        note={t(modelsSource === "catalog" ? "models.catalogFallback" : "models.tokensNote")}
        action={
          <IconButton
            icon="refresh"
            label={t("models.refreshModels")}
            disabled={busy}
            onClick={() => void run(() => store.settings.refreshSettings({ refreshModels: true }))}
          />
        }
      >
        <div className="card">
          {listedModels(availableModels).map((model) => (
            <ModelRow key={model.id} model={model} isBusy={busy} />
          ))}
        </div>
      </SettingsGroup>
      <ImageModelSettings />
    </>
  );
}

function ModelRow({ model, isBusy }: { model: ListedModel; isBusy: boolean }) {
  const { t } = useTranslation();
  const [preferences, change] = usePreferences();
  const { enabled, standard } = chosenModels(preferences);
  const { id, displayName, description } = model;
  const isOn = enabled.includes(id);
  const ownText = descriptionKey(model);
  return (
    <SettingsRow
      name={displayName}
      title={
        <>
          {displayName}
          {id === standard && <Badge>{t("model.default")}</Badge>}
        </>
      }
      description={(ownText ? t(ownText) : description).replace(/[.。]+$/, "")}
      control={
        <>
          {isOn && id !== standard && (
            <button
              type="button"
              className="button text"
              disabled={isBusy}
              onClick={() => change(withStandard(preferences, id))}
            >
              {t("models.setDefault")}
            </button>
          )}
          <Switch
            label={displayName}
            checked={isOn}
            disabled={isBusy || (isOn && enabled.length === 1)}
            onChange={(next) => change(withModel(preferences, id, next) ?? {})}
          />
        </>
      }
    />
  );
}
