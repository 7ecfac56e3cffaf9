export type SecretKind = "env_file" | "private_key" | "credential_file";

const envTemplate = /^\.env\.(?:example|sample|template|defaults|schema|dist)$/i;

const kinds: readonly (readonly [SecretKind, RegExp])[] = [
  ["env_file", /^\.env(?:\..*)?$/is],
  ["private_key", /\.(?:p8|p12|pfx|pem|key|keystore|jks)$|^id_(?:rsa|ed25519|ecdsa|dsa)(?:\.|$)/i],
  ["credential_file", /^(?:\.(?:npmrc|pypirc|netrc|dockercfg)|auth\.json|kubeconfig)$/i],
  [
    "credential_file",
    /(?:^|[-_.])(?:service[-_]?account|gcp[-_]?key|firebase[-_]?adminsdk).*\.json$/is,
  ],
  ["credential_file", /\.tfstate(?:\.|$)|\.tfvars$/i],
];

/** What secret the name of a file or folder speaks of. Templates of settings hold none. */
export function classifySecretFile(name: string): SecretKind | undefined {
  if (envTemplate.test(name)) return undefined;
  return kinds.find(([, pattern]) => pattern.test(name))?.[0];
}

const readBytes = 64 * 1024;
const mostNames = 256;
const setting = /^[^\S\n]*(?:export[^\S\n]+)?([A-Za-z_][A-Za-z0-9_]{0,127})[^\S\n]*=/gm;

/** The names of the variables that a file of settings sets, never their values. */
export function extractEnvKeyNames(bytes: Uint8Array): string[] {
  const text = Buffer.from(bytes.subarray(0, readBytes)).toString("utf8");
  const names = new Set<string>();
  for (const [, name = ""] of text.matchAll(setting)) {
    if (names.size < mostNames) names.add(name);
  }
  return [...names];
}
