import { IconButton } from "../../kit/icon-button.tsx";
import {
  type PortraitPreset,
  portraitLabel,
  portraitPicture,
  portraitPresets,
} from "../../kit/assistants/portraits.ts";
import { useTranslation } from "../../store/language.tsx";

interface PortraitPickerProps {
  /** The name of a portrait, or "custom". */
  value: string;
  disabled: boolean;
  onChoose: (portrait: PortraitPreset) => void;
  /** The user wants to choose a photo. */
  onUpload: () => void;
}

/** The drawn faces, and the way to a photo. */
export function PortraitPicker({ value, disabled, onChoose, onUpload }: PortraitPickerProps) {
  const { t } = useTranslation();
  return (
    <fieldset className="portraits" disabled={disabled} aria-label={t("ui.29a0eeca2e73")}>
      {portraitPresets.map((preset) => (
        <label key={preset} data-tooltip={portraitLabel(preset)}>
          <input
            type="radio"
            name="portrait"
            className="visually-hidden"
            aria-label={portraitLabel(preset)}
            checked={value === preset}
            onChange={() => onChoose(preset)}
          />
          <img className="assistant-avatar" src={portraitPicture(preset)} alt="" width={40} />
        </label>
      ))}
      <IconButton
        icon="camera"
        className="upload"
        label={t("ui.32258ba63e80")}
        aria-pressed={value === "custom"}
        onClick={onUpload}
      />
    </fieldset>
  );
}
