export type SecretKind = "env_file" | "private_key" | "credential_file";

/** Names of files that hold keys and logins, wherever a program may come across them. */
const secretNames = Object.entries({
  env_file: [String.raw`\.env(?:\..*)?`],
  private_key: [
    String.raw`id_(?:rsa|ed25519|ecdsa|dsa)(?:\..*)?`,
    String.raw`.*\.(?:p8|p12|pfx|pem|key|keystore|jks)`,
  ],
  credential_file: [
    String.raw`\.(?:npmrc|pypirc|netrc|dockercfg|git-credentials)`,
    String.raw`(?:auth|credentials|replay|account-session|application_default_credentials)\.json`,
    "kubeconfig|antigravity-oauth-token",
    String.raw`(?:.*[-_.])?(?:service[-_]?account|gcp[-_]?key|firebase[-_]?adminsdk).*\.json`,
    String.raw`.*\.(?:tfstate(?:\..*)?|tfvars)`,
  ],
} satisfies Record<SecretKind, string[]>).map(
  ([kind, names]) => [kind as SecretKind, new RegExp(`^(?:${names.join("|")})$`, "is")] as const,
);

/** What secret the name of a file or folder speaks of. */
export const secretKindOf = (name: string): SecretKind | undefined =>
  secretNames.find(([, names]) => names.test(name))?.[0];

/** What leaves the computer may be no copy either, such as server.key.bak, nor what merely sounds like a login. */
const likelyNames = new RegExp(
  [
    String.raw`\.(?:p8|p12|pfx|pem|key|keystore|jks|tfstate|tfvars)(?:\.|$)`,
    String.raw`(?:service[-_]?account|firebase[-_]?adminsdk).*\.json$`,
    "^credentials$",
  ].join("|"),
  "is",
);

/** Folders in which programs keep keys and logins. */
const keyFolders = /^\.(?:ssh|aws|azure|kube|docker|gnupg|zundra|codex|claude)$/i;
/** Those of them that lie in the folder for settings. */
const settingFolders = /^(?:gcloud|gh|zundra|op)$/i;

/** Whether a file would hold a key or login, by its name or by a folder on the way to it. */
export function credentialPath(path: string): boolean {
  const segments = path.split(/[\\/]/).filter(Boolean);
  return segments.some(
    (segment, index) =>
      keyFolders.test(segment) ||
      secretKindOf(segment) !== undefined ||
      likelyNames.test(segment) ||
      (/^\.config$/i.test(segment) && settingFolders.test(segments[index + 1] ?? "")),
  );
}

/** No part of it can be read in two ways, so that no text takes long. */
const secretForms = [
  "-----BEGIN [A-Z0-9 ]{0,40}PRIVATE KEY",
  String.raw`\b(?:sk-(?:live-|proj-)?|sk_live_|AIza|gh[pousr]_|github_pat_|glpat-|xox[a-z]-)[\w-]{12}`,
  String.raw`\b(?:AKIA|ASIA)[A-Z0-9]{16}\b`,
  String.raw`(?<![\w-])eyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8}`,
];

/** Whatever has none of these holds no secret of a known form. To look for them takes far less time. */
export const secretStarts: readonly string[] = [
  "-----BEGIN ",
  ..."sk- sk_live_ AIza ghp_ gho_ ghu_ ghs_ ghr_ github_pat_ glpat- xox AKIA ASIA eyJ".split(" "),
];

/** Finds keys and tokens of known forms in a line or a longer text. */
export const SECRET_PATTERN = new RegExp(secretForms.join("|"));

const sliceBytes = 64 * 1024;
/** Characters. A secret may begin in one slice and end in the next. */
const carried = 2048;

export interface CredentialScanner {
  /** Takes the next bytes of the file. True as soon as a secret was seen. */
  push(bytes: Uint8Array): boolean;
}

/** Looks for secrets in one file while it is read. */
export function credentialScanner(): CredentialScanner {
  const decoder = new TextDecoder();
  let end = "";
  let found = false;
  return {
    push(bytes) {
      for (let at = 0; at < bytes.length && !found; at += sliceBytes) {
        const text = end + decoder.decode(bytes.subarray(at, at + sliceBytes), { stream: true });
        found = SECRET_PATTERN.test(text);
        end = text.slice(-carried);
      }
      return found;
    },
  };
}
