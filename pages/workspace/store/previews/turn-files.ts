import type { TurnRecord } from "@zundra/protocol/records/turn";
import { folderOf } from "../../facts/paths/workspace-paths.ts";

type Turn = Pick<TurnRecord, "checkpoint">;

/** Every file that a turn changed: what a command did is told by no item, but by the record of its files. */
export const filesOfTurn = ({ checkpoint }: Turn): string[] =>
  (checkpoint?.files ?? []).map(({ path }) => path);

const page = /\.x?html?$/i;

/** One file tells of its folder. Pages come first: a command may have unpacked thousands of others. */
export function oneOfEachFolder(paths: readonly string[]): string[] {
  const pagesFirst = [...paths.filter((path) => page.test(path)), ...paths];
  return [
    ...new Map(pagesFirst.toReversed().map((path) => [folderOf(path), path])).values(),
  ].toReversed();
}
