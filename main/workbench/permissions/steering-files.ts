import { homedir } from "node:os";
import { relative, sep } from "node:path";
import { isWithin } from "../../files/inside.ts";
import { canonicalWorkspacePath } from "./permission-modes.ts";

/** Without links; nothing for a link that leads nowhere yet, so that nobody can tell what would be written. */
export function realPathOf(path: string): string | undefined {
  try {
    return canonicalWorkspacePath(path);
  } catch {
    return undefined;
  }
}

/** In any project: git's hooks and programs, and what agents obey. The sandbox keeps them, too. */
const inProjects = /^\.(?:git|codex|agents)$/i;
/** Directly in the user's home: settings, profiles, programs of the user's own, and what starts at sign-in. */
const inHome = /^(?:\.|(?:bin|Library|AppData|Documents[\\/](?:Windows)?PowerShell)(?:[\\/]|$))/i;
const ofSystem =
  /^(?:\/(?:private\/)?(?:bin|boot|dev|etc|lib\w*|opt|proc|run|sbin|sys|usr|var\/spool|System|Library|Applications)|[a-z]:\\(?:Windows|Program)[^\\]*)(?:[\\/]|$)/i;

/** Outside of that home: another one, also the same in other letter case, and programs that lie beside the system's. */
const inOtherHomes = /[\\/](?:\.|Library[\\/])/i;

/** Whether other programs obey the file, so that changing it can start or steer them. All paths are real ones. */
export function steersPrograms(path: string, folders: readonly string[]): boolean {
  const home = realPathOf(homedir()) ?? homedir();
  // A chat that works in the user's whole home has not been given its settings.
  const own = folders.find((folder) => isWithin(folder, path) && !isWithin(folder, home));
  const way = relative(own ?? "/", path);
  if (way.split(sep).some((name) => inProjects.test(name))) return true;
  if (own !== undefined) return false;
  if (isWithin(home, path)) return inHome.test(relative(home, path));
  return ofSystem.test(path) || inOtherHomes.test(path);
}
