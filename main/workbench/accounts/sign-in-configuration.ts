import { readFileSync } from "node:fs";
import type { Settings } from "@zundra/protocol/settings";
import * as z from "zod";

/** The program's registration with Google. */
export interface GoogleClient {
  id: string;
  secret: string;
}

/** How this program is known to the identity platform and, with a client of its own, to Google. */
export interface SignInConfiguration {
  /** What the sign-in page may know. */
  web: { apiKey: string; authDomain: string; projectId: string; appId: string };
  googleClient?: GoogleClient;
}

const fileSchema = z.object({
  projectId: z.string().min(1),
  authDomain: z.string(),
  apiKey: z.string().regex(/^AIza[\w-]{30,}$/),
  appId: z.string(),
  googleClientId: z.string().optional(),
  googleClientSecret: z.string().optional(),
});

const clientSchema = z.object({
  googleClientId: z.string().min(1),
  googleClientSecret: z.string().min(1),
});

/** The client alone, which doesn't depend on who answers for accounts. Most builds have none. */
export function readGoogleClient(path: string): GoogleClient | undefined {
  try {
    const file = clientSchema.parse(JSON.parse(readFileSync(path, "utf8")));
    return { id: file.googleClientId, secret: file.googleClientSecret };
  } catch {
    return undefined;
  }
}

/** Reads the configuration, which has to belong to the identity project that the program was built for. */
export function readSignInConfiguration(
  path: string,
  project: Settings["identity"],
): SignInConfiguration {
  try {
    const file = fileSchema.parse(JSON.parse(readFileSync(path, "utf8")));
    const { projectId, authDomain, apiKey, appId, googleClientId, googleClientSecret } = file;
    const isOurs =
      projectId === project.projectId &&
      authDomain === project.webAuthDomain &&
      appId.startsWith(`1:${project.projectNumber}:web:`);
    if (!isOurs) throw new Error("The configuration belongs to another identity project.");
    const web = { apiKey, authDomain, projectId, appId };
    if (!googleClientId || !googleClientSecret) return { web };
    return { web, googleClient: { id: googleClientId, secret: googleClientSecret } };
  } catch (cause) {
    throw new Error("Zundra sign-in configuration is unavailable.", { cause });
  }
}
