import * as z from "zod";
import { normalizeScopes } from "./google-scopes.ts";

/** No token in use is nearly as long. */
export const tokenSchema = z.string().max(20_000);

/** What Google allowed in one sign-in or renewal; what is absent stays as it was. */
export interface GoogleGrant {
  accessToken?: string | undefined;
  refreshToken?: string | undefined;
  /** When the access token expires, in milliseconds since 1970. */
  expiresAt?: number | undefined;
  scopes: readonly string[];
}

const recordSchema = z.object({
  format: z.literal(1),
  uid: z.string(),
  idToken: tokenSchema,
  refreshToken: tokenSchema,
  googleAccessToken: tokenSchema.optional(),
  googleRefreshToken: tokenSchema.optional(),
  googleExpiresAt: z.number().optional(),
  googleScopes: z.array(z.unknown()).optional(),
});

/** The session as it is stored: the account, its tokens and what Google granted it. */
export interface SessionRecord {
  format: 1;
  uid: string;
  idToken: string;
  refreshToken: string;
  googleAccessToken?: string;
  googleRefreshToken?: string;
  googleExpiresAt?: number;
  googleScopes?: string[];
}

export type AccountTokens = Pick<SessionRecord, "uid" | "idToken" | "refreshToken">;

export function parseSessionRecord(value: unknown): SessionRecord {
  const record = recordSchema.parse(value);
  return sessionRecord(record, null, {
    accessToken: record.googleAccessToken,
    refreshToken: record.googleRefreshToken,
    expiresAt: record.googleExpiresAt,
    scopes: normalizeScopes(record.googleScopes),
  });
}

/**
 * The record for an account's newest tokens. What Google granted earlier stays, unless it was granted
 * to another account.
 */
export function sessionRecord(
  { uid, idToken, refreshToken }: AccountTokens,
  earlier: SessionRecord | null,
  grant: GoogleGrant = { scopes: [] },
): SessionRecord {
  const own = earlier?.uid === uid ? earlier : undefined;
  const accessToken = grant.accessToken || own?.googleAccessToken;
  const googleRefreshToken = grant.refreshToken || own?.googleRefreshToken;
  const expiresAt = grant.expiresAt ?? own?.googleExpiresAt;
  const scopes = normalizeScopes([...(own?.googleScopes ?? []), ...grant.scopes]);
  return {
    format: 1,
    uid,
    idToken,
    refreshToken,
    ...(accessToken ? { googleAccessToken: accessToken } : {}),
    ...(googleRefreshToken ? { googleRefreshToken } : {}),
    ...(expiresAt === undefined ? {} : { googleExpiresAt: expiresAt }),
    ...(scopes.length > 0 ? { googleScopes: scopes } : {}),
  };
}
