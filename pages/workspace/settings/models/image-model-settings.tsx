import {
  currentImageModels,
  defaultImageModelId,
  normalizeImageModels,
  resolveImageModelId,
  selectableImageModelIds,
} from "@zundra/protocol/image-models";
import { SelectRow } from "../../kit/select-button.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { usePreferences } from "../use-preferences.ts";

const isSelectable = ({ id }: { id: string }) => selectableImageModelIds.includes(id);

/** With which model pictures are made. */
export function ImageModelSettings() {
  const { snapshot } = useWorkspace();
  const { t } = useTranslation();
  const [preferences, change] = usePreferences();
  const { imageModels } = snapshot.settings;
  const told = normalizeImageModels(imageModels).filter(isSelectable);
  const models = told.length > 0 ? told : currentImageModels;
  const chosen = resolveImageModelId(preferences.geminiImageModel);
  return (
    <SettingsGroup title={t("models.imageTitle")}>
      <div className="card">
        <SettingsRow
          title={t("models.geminiProviderName")}
          description={t("models.geminiSingleDesc")}
          control={
            <SelectRow
              id="geminiImageModel"
              label={t("models.geminiImageModel")}
              value={isSelectable({ id: chosen }) ? chosen : defaultImageModelId}
              options={models.map(({ id, displayName }) => [id, displayName] as const)}
              onChange={(geminiImageModel) => change({ geminiImageModel })}
            />
          }
        />
      </div>
    </SettingsGroup>
  );
}
