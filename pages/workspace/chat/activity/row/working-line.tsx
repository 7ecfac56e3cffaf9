import { firstText } from "../../../facts/tools/tool-call.ts";
import { isRecord } from "@zundra/protocol/values";
import { useTranslation } from "../../../store/language.tsx";

interface WorkingLineProps {
  item: { mediaResult?: unknown; progressNote?: string | undefined };
  /** Until the tool says more. */
  label?: string | undefined;
}

/** How far a tool is that has nothing to show yet. */
export function WorkingLine({ item, label = "turn.working" }: WorkingLineProps) {
  const { t } = useTranslation();
  const { mediaResult, progressNote } = item;
  const note = isRecord(mediaResult) ? mediaResult.progressNote : undefined;
  return (
    <output className="working-line">
      <span className="spinner" />
      <span className="shimmer">{firstText([note, progressNote]) || t(label)}</span>
    </output>
  );
}
