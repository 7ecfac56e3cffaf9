import { isAbsolute, relative, sep } from "node:path";

/**
 * Whether `path` lies somewhere below `folder`. No link is followed: give real paths where that matters.
 * Nothing lies below a folder without a whole path: it would mean wherever the program was started.
 */
export function isInside(folder: string, path: string): boolean {
  if (!isAbsolute(folder) || !isAbsolute(path)) return false;
  const way = relative(folder, path);
  return way !== "" && way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** The same, or the folder itself. */
export const isWithin = (folder: string, path: string): boolean =>
  path === folder || isInside(folder, path);
