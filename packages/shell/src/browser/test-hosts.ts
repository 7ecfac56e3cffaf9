import { createHash, X509Certificate } from "node:crypto";

/** A host of a test: no resolver knows its name, and nobody trusts its certificate. */
export interface TestHost {
  /** May begin with "*.". */
  name: string;
  /** Where it answers on this computer. */
  port: number;
  /** As PEM. */
  certificate: string;
}

/** Digest of a certificate's key, as the browser compares it. */
function keyDigest(certificate: string): string {
  const key = new X509Certificate(certificate).publicKey.export({ type: "spki", format: "der" });
  return createHash("sha256").update(key).digest("base64");
}

/** What a browser must be started with to find hosts: it reads each switch once. */
export function hostSwitches(rules: readonly string[], tested: readonly TestHost[]): string[] {
  const all = [...rules, ...tested.map(({ name, port }) => `MAP ${name} 127.0.0.1:${port}`)];
  const digests = tested.map(({ certificate }) => keyDigest(certificate));
  return [
    ...(all.length > 0 ? [`--host-resolver-rules=${all.join()}`] : []),
    ...(digests.length > 0 ? [`--ignore-certificate-errors-spki-list=${digests.join()}`] : []),
  ];
}
