import { IconButton } from "../../kit/icon-button.tsx";
import { useTranslation } from "../../store/language.tsx";
import { ArtifactOpenButton } from "../artifact-open-button.tsx";
import { CopyButton } from "../copy-button.tsx";
import { DiagramCopyButtons } from "../diagrams/diagram-copy-buttons.tsx";
import { useCodeOpener, useFollowedCode } from "./use-code-canvas.ts";
import type { CodePlace } from "./use-code-canvas.ts";

interface CodeActionsProps {
  place: CodePlace;
  /** Nothing where there are no lines to wrap. */
  isWrapped: boolean | undefined;
  onWrap: () => void;
}

/** What can be done with a code block. */
export function CodeActions({ place, isWrapped, onWrap }: CodeActionsProps) {
  const { t } = useTranslation();
  const isShown = useFollowedCode(place);
  const open = useCodeOpener(place);
  const { isDiagram, code, raw } = place.code;
  return (
    <div className="code-block-actions">
      {open && (
        <ArtifactOpenButton label={t("canvas.openInCanvas")} pressed={isShown} onClick={open} />
      )}
      {isWrapped !== undefined && (
        <IconButton
          icon="textWrap"
          label={t(isWrapped ? "turn.unwrapCode" : "turn.wrapCode")}
          aria-pressed={isWrapped}
          onClick={onWrap}
        />
      )}
      {isDiagram ? <DiagramCopyButtons source={code} /> : <CopyButton text={raw} code />}
    </div>
  );
}
