/** Positive when `left` is newer. Both are three numbers, with or without what came before a release: "1.2.3-beta.1". */
export function compareVersions(left: string, right: string): number {
  const [leftCore = "", leftPre] = left.split("-");
  const [rightCore = "", rightPre] = right.split("-");
  const cores = compareLists(leftCore.split("."), rightCore.split("."));
  if (cores !== 0 || leftPre === rightPre) return cores;
  // What comes before a release is older than it.
  if (leftPre === undefined) return 1;
  if (rightPre === undefined) return -1;
  return compareLists(leftPre.split("."), rightPre.split("."));
}

function compareLists(left: readonly string[], right: readonly string[]): number {
  for (let index = 0; index < Math.max(left.length, right.length); index += 1) {
    const order = compareParts(left[index], right[index]);
    if (order !== 0) return order;
  }
  return 0;
}

function compareParts(left: string | undefined, right: string | undefined): number {
  if (left === right) return 0;
  if (left === undefined) return -1;
  if (right === undefined) return 1;
  const isNumber = [left, right].map((part) => /^\d+$/.test(part));
  if (isNumber[0] && isNumber[1]) return Math.sign(Number(left) - Number(right));
  if (isNumber[0] !== isNumber[1]) return isNumber[0] ? -1 : 1;
  return left < right ? -1 : 1;
}
