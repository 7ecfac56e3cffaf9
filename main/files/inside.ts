import { isAbsolute, relative, sep } from "node:path";

/** Whether `path` lies somewhere below `folder`. No link is followed: give real paths where that matters. */
export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== "" && way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
