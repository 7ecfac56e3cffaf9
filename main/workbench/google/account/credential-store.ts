import { existsSync, lstatSync, readdirSync, realpathSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { replaceFile } from "@zundra/system/replace-file";
import {
  ZUNDRA_ACP_DIRECT_MCP_VERSION,
  ZUNDRA_ACP_SUBSCRIPTION_BASELINE,
} from "../../engine/versions.ts";
import { type CredentialSnapshot, readAccountCredential } from "./credential.ts";

export const credentialFolders = [".gemini", "antigravity-cli"] as const;
export const credentialName = "antigravity-oauth-token";

/**
 * The credential that the engine has got for the user, in a private home for each version of the engine. Some
 * versions share one: that of their canonical home holds, and the others get copies.
 */
export class CredentialStore {
  readonly #root: string;
  readonly #remembered: () => void;
  /**
   * What was last taken over, and the time of the file it came from: the canonical file itself is newer than its
   * content.
   */
  #known = { digest: "", originMtimeMs: 0 };

  /** `remembered` hears that a credential has been found good. */
  constructor(root: string, remembered: () => void) {
    this.#root = root;
    this.#remembered = remembered;
  }

  home(version: string): string {
    return join(this.#root, ...homeFolders(version));
  }

  /** Makes what the engine needs to run there. */
  prepareHome(version: string): string {
    const folders = homeFolders(version);
    privateRuntimeDirectory(this.#root, [...folders, "tmp"]);
    privateRuntimeDirectory(this.#root, [...folders, ...credentialFolders]);
    return this.home(version);
  }

  /** Its home has the credential that holds. */
  isCanonical(version: string): boolean {
    return canonicalVersion(version) === version;
  }

  /** The one that holds. */
  read(version: string): CredentialSnapshot | undefined {
    return this.readOwn(canonicalVersion(version));
  }

  /** For when an unsafe file only means that the account must be looked at again. */
  readIfSafe(version: string): CredentialSnapshot | undefined {
    return ifSafe(() => this.read(version));
  }

  /** What lies in the version's own home. */
  readOwn(version: string): CredentialSnapshot | undefined {
    return readAccountCredential(this.#path(version));
  }

  writeOwn(version: string, credential: CredentialSnapshot): void {
    privateRuntimeDirectory(this.#root, [...homeFolders(version), ...credentialFolders]);
    const path = this.#path(version);
    const status = lstatSync(path, { throwIfNoEntry: false });
    if (status && (!status.isFile() || status.nlink !== 1)) {
      throw new Error("The Google account profile was redirected.");
    }
    if (status && this.readOwn(version)?.digest === credential.digest) return;
    replaceFile(path, credential.bytes);
  }

  /** The engine has signed in: from now on that credential holds. */
  takeOver(version: string, credential: CredentialSnapshot): void {
    if (this.isCanonical(version)) this.remember(credential);
    else this.write(version, credential);
  }

  /** The engine has looked at the account, and may have renewed its credential. */
  takeOverChecked(version: string, credential: CredentialSnapshot): void {
    if (this.isCanonical(version)) {
      this.remember(credential);
      return;
    }
    const canonical = this.read(version);
    if (!canonical || canonical.email.toLowerCase() !== credential.email.toLowerCase()) {
      throw new Error("The Google account changed during its check.");
    }
    if (this.isNewer(credential, canonical)) this.write(version, credential);
    else this.remember(canonical);
  }

  write(version: string, credential: CredentialSnapshot): void {
    this.writeOwn(canonicalVersion(version), credential);
    this.remember(credential);
  }

  remember(credential: CredentialSnapshot): void {
    this.#known = { digest: credential.digest, originMtimeMs: credential.mtimeMs };
    this.#remembered();
  }

  /** Somebody else has changed the canonical file: from now on others are measured by it. */
  adopt(credential: CredentialSnapshot): void {
    if (credential.digest === this.#known.digest) return;
    this.#known = { digest: credential.digest, originMtimeMs: credential.mtimeMs };
  }

  isNewer(candidate: CredentialSnapshot, current: CredentialSnapshot): boolean {
    if (candidate.digest === current.digest) return false;
    const [expiry, currentExpiry] = [candidate.expiresAtMs, current.expiresAtMs];
    if (expiry !== undefined && currentExpiry !== undefined && expiry !== currentExpiry) {
      return expiry > currentExpiry;
    }
    const { digest, originMtimeMs } = this.#known;
    return candidate.mtimeMs >= (current.digest === digest ? originMtimeMs : current.mtimeMs);
  }

  /** For a sign-in that connects nobody: the engine may have stored its credential all the same. */
  undoSignIn(version: string, before: CredentialSnapshot | undefined): void {
    const path = this.#path(version);
    const isChanged = ifSafe(() => this.readOwn(version))?.digest !== before?.digest;
    if (before && isChanged) replaceFile(path, before.bytes);
    removeCredential(path, { isKept: before !== undefined });
  }

  /** Also what older versions of the engine have left. */
  remove(): void {
    this.#known = { digest: "", originMtimeMs: 0 };
    const versions = join(this.#root, ...versionFolders);
    if (!existsSync(versions)) return;
    for (const version of readdirSync(versions)) removeCredential(this.#path(version));
  }

  #path(version: string): string {
    return join(this.home(version), ...credentialFolders, credentialName);
  }
}

/** Nothing where it fails. */
export function ifSafe<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

const versionFolders = ["runtime", "zundra-terminal"];
const homeFolders = (version: string) => [...versionFolders, version, "google-account"];

const canonicalVersion = (version: string) =>
  version === ZUNDRA_ACP_DIRECT_MCP_VERSION ? ZUNDRA_ACP_SUBSCRIPTION_BASELINE : version;

/**
 * With what killed writes of it have left, our own and the engine's; one that is kept loses only those. Leaves whatever
 * a link leads to.
 */
export function removeCredential(path: string, { isKept = false } = {}): void {
  const folder = dirname(path);
  if (!existsSync(folder) || realpathSync(folder) !== folder) return;
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const isWhole = entry.name === credentialName && !isKept;
    const isMeant = isWhole || entry.name.startsWith(`${credentialName}.`);
    if (isMeant && entry.isFile()) rmSync(join(folder, entry.name));
  }
}
