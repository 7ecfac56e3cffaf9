import { createHash } from "node:crypto";
import { constants, createReadStream, realpathSync } from "node:fs";
import { type FileHandle, lstat, open } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { run } from "@zundra/system/run";
import { cleanOutput, powershellArguments } from "../../../platform/powershell.ts";

const signerScript = `$signature = Get-AuthenticodeSignature -LiteralPath $env:ZUNDRA_UPDATE_FILE
if ($signature.Status -ne 'Valid' -or -not $signature.SignerCertificate) { exit 1 }
$digest = [Security.Cryptography.SHA256]::Create().ComputeHash($signature.SignerCertificate.RawData)
[BitConverter]::ToString($digest).Replace('-', '')`;

/** The SHA-256 digest of the certificate that has validly signed a file. Only Windows can tell. */
export async function windowsSigner(path: string): Promise<string | null> {
  const { SystemRoot } = process.env;
  if (process.platform !== "win32" || !SystemRoot) return null;
  const shell = join(SystemRoot, "System32", "WindowsPowerShell", "v1.0", "powershell.exe");
  try {
    const { code, stdout } = await run(shell, powershellArguments(signerScript), {
      env: { SystemRoot, windir: SystemRoot, ZUNDRA_UPDATE_FILE: realpathSync(path) },
      timeoutMs: 25_000,
      maximumBytes: 8192,
    });
    const digest = cleanOutput(stdout.toString()).toLowerCase();
    return code === 0 && /^[\da-f]{64}$/.test(digest) ? digest : null;
  } catch {
    return null;
  }
}

/** Fails unless the file is what was promised, byte for byte, and signed by one of the certificates. */
export async function verifyWindowsArtifact(
  path: string,
  sha512: string,
  certificates: readonly string[],
  signerOf: (path: string) => Promise<string | null> = windowsSigner,
): Promise<void> {
  const before = await lstat(path, { bigint: true });
  const isDigest = /^[\d+/A-Za-z]{86}==$/.test(sha512);
  if (!before.isFile() || !isDigest || certificates.length === 0) {
    throw new Error("Invalid Windows update metadata");
  }
  const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    const stamp = stampOf(before);
    if ((await stampOfOpen(file)) !== stamp) throw new Error("Windows update changed");
    const hash = createHash("sha512");
    await pipeline(createReadStream("", { fd: file.fd, autoClose: false, start: 0 }), hash);
    if (hash.digest("base64") !== sha512) throw new Error("Windows update checksum rejected");
    const signer = await signerOf(path);
    if (signer === null || !certificates.includes(signer)) {
      throw new Error("Windows update publisher rejected");
    }
    const now = [await stampOfOpen(file), stampOf(await lstat(path, { bigint: true }))];
    if (now.some((other) => other !== stamp)) {
      throw new Error("Windows update changed after verification");
    }
  } finally {
    await file.close();
  }
}

type Status = Record<"dev" | "ino" | "size" | "ctimeNs" | "mtimeNs", bigint>;

const stampOf = ({ dev, ino, size, ctimeNs, mtimeNs }: Status) =>
  [dev, ino, size, ctimeNs, mtimeNs].join(":");
const stampOfOpen = async (file: FileHandle) => stampOf(await file.stat({ bigint: true }));
