import { memo, useMemo, useState } from "react";
import { DiffLines } from "../../content/code/diff-view.tsx";
import { ScrollGroup } from "../../content/scroll-group.tsx";
import type { CodeDiffLine } from "../../facts/changes/parsed-diff.ts";
import { parseUnifiedDiff } from "../../facts/changes/unified-diff.ts";
import { Icon } from "../../kit/icons/icon.tsx";
import { useTranslation } from "../../store/language.tsx";
import { type Fold, unchangedFolds } from "./diff-view-folds.ts";

interface DiffViewProps {
  diff: string;
  /** What it is the change of. */
  path?: string | undefined;
  label: string;
}

/** Names of files stand above already, and the first part begins where the text does. */
function linesOf(diff: string, path?: string): readonly CodeDiffLine[] {
  const lines = parseUnifiedDiff(diff, path).lines.filter(({ kind }) => kind !== "meta");
  return lines[0]?.kind === "hunk" ? lines.slice(1) : lines;
}

/** The changes of a file, with what lies between them folded away. */
export const DiffView = memo(function DiffView({ diff, path, label }: DiffViewProps) {
  const { t } = useTranslation();
  const lines = useMemo(() => linesOf(diff, path), [diff, path]);
  const [opened, setOpened] = useState<{ diff: string; ids: readonly string[] }>({ diff, ids: [] });
  const ids = opened.diff === diff ? opened.ids : [];
  const folds = unchangedFolds(lines).filter(({ id }) => !ids.includes(id));
  const open = ({ id }: Fold) => setOpened({ diff, ids: [...ids, id] });
  const starts = [0, ...folds.map(({ last }) => last + 1)];
  return (
    <ScrollGroup label={label} className="canvas-code-scroll">
      <div className="canvas-diff">
        {starts.map((start, index) => {
          const fold = folds[index];
          const count = fold ? fold.last - fold.first + 1 : 0;
          return (
            <div key={start}>
              <DiffLines lines={lines.slice(start, fold?.first)} />
              {fold && (
                <button type="button" className="canvas-diff-fold" onClick={() => open(fold)}>
                  <Icon name="chevronDown" />
                  {t("canvas.expandUnchanged", { count })}
                </button>
              )}
            </div>
          );
        })}
      </div>
    </ScrollGroup>
  );
});
