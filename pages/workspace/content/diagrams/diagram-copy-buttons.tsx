import { IconButton } from "../../kit/icon-button.tsx";
import { useTranslation } from "../../store/language.tsx";
import { CopyButton, useCopied } from "../copy-button.tsx";
import { copyDiagramImage } from "./diagram-export.ts";

/** Copies a diagram as a picture, or as its text. */
export function DiagramCopyButtons({ source }: { source: string }) {
  const { t } = useTranslation();
  const [copied, copy] = useCopied(() => copyDiagramImage(source));
  return (
    // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a fieldset is for what one fills in
    <span className="diagram-copy" role="group" aria-label={t("common.copy")}>
      <IconButton
        icon={copied ? "check" : "image"}
        label={t(copied ? "turn.copiedImage" : "turn.copyImage")}
        onClick={copy}
      />
      <CopyButton text={source} code />
    </span>
  );
}
