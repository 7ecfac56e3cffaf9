import { readCheckedFile } from "@zundra/system/read-file";
import * as z from "zod";
import { writePrivateFile } from "../../files/private-file.ts";
import { tokenSchema } from "../accounts/session-record.ts";

const maximumBytes = 256 * 1024;

const grantSchema = z.object({
  /** Whose it is. A grant serves nobody else who uses this computer. */
  uid: z.string().min(1),
  token: z.object({
    access_token: tokenSchema.catch(""),
    token_type: z.string().catch("Bearer"),
    /** Empty where Google gave none. */
    refresh_token: tokenSchema.catch(""),
    expiry: z.string().catch(""),
  }),
  scopes: z.array(z.string()).catch([]),
  client_id: z.string().catch(""),
  client_secret: z.string().catch(""),
});

/** What Google lets the program do for one user, with the client that asked for it. */
export type WorkspaceGrant = z.infer<typeof grantSchema>;

/** The grant in the file; nothing where there is none that can be used. Links are not followed. */
export function readGoogleWorkspaceCredentials(path: string): WorkspaceGrant | undefined {
  try {
    const { bytes } = readCheckedFile(path, { maximumBytes });
    return grantSchema.parse(JSON.parse(bytes.toString()));
  } catch {
    return undefined;
  }
}

/** Google gives a refresh token only when the user was asked: one that came earlier stays. */
export function writeGoogleWorkspaceCredentials(path: string, grant: WorkspaceGrant): void {
  const earlier = readGoogleWorkspaceCredentials(path);
  const isSame = earlier?.uid === grant.uid && earlier.client_id === grant.client_id;
  const refresh_token = grant.token.refresh_token || (isSame && earlier.token.refresh_token) || "";
  writePrivateFile(path, JSON.stringify({ ...grant, token: { ...grant.token, refresh_token } }));
}
