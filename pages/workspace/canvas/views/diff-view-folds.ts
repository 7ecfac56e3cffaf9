/** Unchanged lines that stay beside a change, on each side. */
const context = 5;
/** Fewer lines than this aren't worth a fold. */
const shortestFold = 8;

export interface Fold {
  id: string;
  /** The first and the last line that it hides. */
  first: number;
  last: number;
}

const isChange = ({ kind }: { kind: string }) => kind === "add" || kind === "del";

/** The parts of a diff in which nothing changes; none when nothing changes at all. */
export function unchangedFolds(lines: readonly { kind: string }[]): Fold[] {
  if (!lines.some(isChange)) return [];
  const folds: Fold[] = [];
  let first = 0;
  const end = (last: number) => {
    if (last - first + 1 >= shortestFold) folds.push({ id: `${first}-${last}`, first, last });
  };
  for (const [index, line] of lines.entries()) {
    if (line.kind === "ctx") continue;
    end(index - context - 1);
    first = index + context + 1;
  }
  end(lines.length - 1);
  return folds;
}
