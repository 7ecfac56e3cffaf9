import type { IconName } from "./icon-drawings.ts";

interface KnownProject {
  kind?: string | null | undefined;
  cwd?: string | null | undefined;
}

/** Tells where a project lies: in a folder of this computer, in the cloud or in a repository. */
export function projectKindIcon(project?: KnownProject): IconName {
  const { kind, cwd = "" } = project ?? {};
  if (kind ? kind === "remote-git" : /^git:\/\//i.test(cwd ?? "")) return "github";
  if (kind ? kind === "cloud" : /^cloud:\/\//i.test(cwd ?? "")) return "cloud";
  return "folder";
}
