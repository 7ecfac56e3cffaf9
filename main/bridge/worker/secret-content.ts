/** A key or token in the form in which its maker gives it out. */
const secretContent = new RegExp(
  [
    "-----BEGIN (?:RSA |EC |OPENSSH |DSA |ENCRYPTED )?PRIVATE KEY-----",
    String.raw`"type"\s{0,20}:\s{0,20}"service_account"[^]{0,400}"private_key"`,
    String.raw`\b(?:AKIA[A-Z0-9]{16}|ghp_[A-Za-z0-9]{36}|sk_live_[A-Za-z0-9]{24,})\b`,
    String.raw`\bgithub_pat_[A-Za-z0-9_]{40,}\b`,
    String.raw`\bxox[baprs]-[A-Za-z0-9-]{20,}`,
  ].join("|"),
);

const sampleBytes = 8192;

/** Whether a text begins with a secret. Files that are no texts aren't looked at. */
export function beginsWithSecret(bytes: Uint8Array): boolean {
  const sample = Buffer.from(bytes.subarray(0, sampleBytes));
  return !sample.includes(0) && secretContent.test(sample.toString("utf8"));
}
