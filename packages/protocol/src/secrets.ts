/** Folders in which programs keep keys and logins. */
const keyFolders = /^\.(?:ssh|aws|azure|kube|docker|gnupg|zundra|codex|claude)$/i;
/** Those of them that lie in the folder for settings. */
const settingFolders = /^(?:gcloud|gh|zundra|op)$/i;

const credentialNames = [
  String.raw`\.env(?:\..*)?`,
  String.raw`id_(?:rsa|ed25519|ecdsa|dsa)(?:\..*)?`,
  // Also copies, such as server.key.bak.
  String.raw`.*\.(?:p8|p12|pfx|pem|key|keystore|jks|tfstate|tfvars)(?:\..*)?`,
  String.raw`\.(?:npmrc|pypirc|netrc|dockercfg|git-credentials)`,
  "auth\\.json|kubeconfig|credentials(?:\\.json)?|replay\\.json",
  String.raw`application_default_credentials\.json`,
  String.raw`.*(?:service[-_]?account|firebase[-_]?adminsdk).*\.json`,
].join("|");
const credentialName = new RegExp(`^(?:${credentialNames})$`, "is");

/** Whether a file would hold a key or login, by its name or by a folder on the way to it. */
export function credentialPath(path: string): boolean {
  const segments = path.split(/[\\/]/).filter(Boolean);
  return segments.some(
    (segment, index) =>
      keyFolders.test(segment) ||
      credentialName.test(segment) ||
      (/^\.config$/i.test(segment) && settingFolders.test(segments[index + 1] ?? "")),
  );
}

/** No part of it can be read in two ways, so that no text takes long. */
const secretForms = [
  "-----BEGIN [A-Z0-9 ]{0,40}PRIVATE KEY",
  String.raw`\b(?:sk-(?:live-|proj-)?|sk_live_|AIza|gh[pousr]_|github_pat_|xox[bapsr]-)[\w-]{12}`,
  String.raw`\bAKIA[A-Z0-9]{16}\b`,
  String.raw`(?<![\w-])eyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8}`,
];

/** Whatever has none of these holds no secret of a known form. To look for them takes far less time. */
export const secretStarts: readonly string[] = [
  "-----BEGIN ",
  ..."sk- sk_live_ AIza ghp_ gho_ ghu_ ghs_ ghr_ github_pat_ xox AKIA eyJ".split(" "),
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
