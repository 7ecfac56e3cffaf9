/** A line of a diff without its sign, and its numbers before and after the change. */
export interface DiffLine {
  /** "meta" lines name the files and tell what else changed with them. */
  kind: "meta" | "hunk" | "add" | "del" | "ctx";
  body: string;
  oldNo?: number;
  newNo?: number;
}

/** How a diff begins that has no headers: what an agent did to one text, or a patch as people write it. */
export type DiffForm = "change" | "patch";

const hunk = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;
const fileStart = /^diff --git /;
const fileNote =
  /^(?:diff |index [\da-f]+\.\.[\da-f]+|(?:old|new|new file|deleted file) mode \d|(?:dis)?similarity index \d|(?:rename|copy) (?:from|to) |Binary files )/;
const noLineEnd = /^\\ No newline at end of file/;

/**
 * The lines of a diff. A deleted comment `-- note` reads `--- note`, as the name of a file does, so no line is
 * taken by its look alone: a part is as long as its header says, and names stand only between parts.
 */
export function readDiffLines(text: string, form: DiffForm = "change"): DiffLine[] {
  const given = text.split("\n");
  const isNumbered = given.some((line) => hunk.test(line));
  const first = form === "change" && !isNumbered ? 1 : undefined;
  const next = { oldNo: first, newNo: first };
  /** How many lines of the part are still to come. */
  let left = { oldNo: 0, newNo: 0 };

  const isPartOver = () => left.oldNo <= 0 && left.newNo <= 0;
  const isName = (index: number) => {
    const start = given[index]?.startsWith("+++ ") ? index - 1 : index;
    const [before = "", after = "", part = ""] = given.slice(Math.max(start, 0), start + 3);
    const isPair = before.startsWith("--- ") && after.startsWith("+++ ");
    if (!isPair) return false;
    // Whoever writes a patch by hand miscounts its lines; what an agent did was counted by a tool.
    return form === "patch" ? isPartOver() || hunk.test(part) : isPartOver() && hunk.test(part);
  };
  const isMeta = (line: string, index: number) => {
    if (fileStart.test(line) || noLineEnd.test(line)) return true;
    return isName(index) || (isPartOver() && fileNote.test(line));
  };
  /** Counts a line on its sides; before the first part that says where it begins none has a number. */
  const count = (...sides: ("oldNo" | "newNo")[]) => {
    const numbers: Pick<DiffLine, "oldNo" | "newNo"> = {};
    for (const side of sides) {
      left[side] -= 1;
      const number = next[side];
      if (number === undefined) continue;
      numbers[side] = number;
      next[side] = number + 1;
    }
    return numbers;
  };

  return given.map((line, index): DiffLine => {
    if (line.startsWith("@@")) {
      const [place, oldNo, oldCount = 1, newNo, newCount = 1] = hunk.exec(line) ?? [];
      if (place) {
        [next.oldNo, next.newNo] = [Number(oldNo), Number(newNo)];
        left = { oldNo: Number(oldCount), newNo: Number(newCount) };
      }
      return { kind: "hunk", body: line };
    }
    if (isMeta(line, index)) {
      if (fileStart.test(line)) left = { oldNo: 0, newNo: 0 };
      return { kind: "meta", body: line };
    }
    if (line.startsWith("+")) return { kind: "add", body: line.slice(1), ...count("newNo") };
    if (line.startsWith("-")) return { kind: "del", body: line.slice(1), ...count("oldNo") };
    return { kind: "ctx", body: line.replace(/^ /, ""), ...count("oldNo", "newNo") };
  });
}
