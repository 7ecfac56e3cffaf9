const secretNames: ReadonlySet<string> = new Set([
  ".env",
  ".npmrc",
  ".netrc",
  "id_rsa",
  "id_ed25519",
  "credentials.json",
  "replay.json",
  "antigravity-oauth-token",
  "auth.json",
  "account-session.json",
]);

/** Whether the name of a file or folder marks keys and passwords, which a search must not show. */
export function isSecretName(name: string): boolean {
  const lowerCase = name.toLowerCase();
  return (
    secretNames.has(lowerCase) ||
    lowerCase.startsWith(".env.") ||
    /\.(?:pem|key|p12|pfx)$/.test(lowerCase)
  );
}
