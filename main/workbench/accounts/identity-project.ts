import { join } from "node:path";
import type { Settings } from "@zundra/protocol/settings";
import { isLoopbackUrl } from "../../network/loopback.ts";
import { type IdentityProject, LocalIdentity } from "../../../services/identity/local-identity.ts";

export interface OpenIdentityProject extends IdentityProject {
  close: () => Promise<void>;
}

/** Whether the accounts are this computer's own, and Google has no part in them. */
export const isLocalProject = ({ google }: Pick<Settings, "google">): boolean =>
  isLoopbackUrl(new URL(google.authorizationAddress));

/**
 * The identity project whose accounts the program takes: the one that it was built for, or else this
 * computer's own, which answers until `close`.
 */
export async function openIdentityProject(options: {
  settings: Pick<Settings, "identity" | "google">;
  /** The program's private folder. */
  home: string;
  resourcesFolder: string;
  /** The built sign-in pages. */
  pageFolder: string;
}): Promise<OpenIdentityProject> {
  const { settings, home, resourcesFolder, pageFolder } = options;
  if (settings.identity.projectId !== "") {
    const configPath = join(resourcesFolder, "account-auth.json");
    return { settings, configPath, close: async () => {} };
  }
  const service = new LocalIdentity({ home, pageFolder });
  return { ...(await service.start(settings)), close: () => service.stop() };
}
