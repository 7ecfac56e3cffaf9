import { Badge } from "../../kit/page-pieces.tsx";
import { ReadingText } from "../../kit/reading/reading-text.tsx";
import { useTranslation } from "../../store/language.tsx";

interface OptionRowProps {
  type: "radio" | "checkbox";
  name: string;
  title: string;
  description?: string | undefined;
  recommended?: boolean | undefined;
  checked: boolean;
  disabled?: boolean | undefined;
  onChange: () => void;
}

/** One answer that can be chosen. */
export function OptionRow({ title, description, recommended, ...input }: OptionRowProps) {
  const { t } = useTranslation();
  return (
    <label className="option">
      <input {...input} />
      <span>
        <span className="option-title">
          <ReadingText text={title} dir="auto" />
          {recommended && <Badge tone="accent">{t("request.recommended")}</Badge>}
        </span>
        {description && (
          <ReadingText className="option-description" text={description} dir="auto" />
        )}
      </span>
    </label>
  );
}
