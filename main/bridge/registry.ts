import {
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  randomUUID,
  sign,
} from "node:crypto";
import { join } from "node:path";
import { syncPolicySchema } from "@zundra/protocol/records/device-bridge";
import { recordIdSchema } from "@zundra/protocol/schemas";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { readCheckedFile } from "@zundra/system/read-file";
import { replaceFile } from "@zundra/system/replace-file";
import { sha256 } from "@zundra/system/sha256";
import * as z from "zod/mini";
import type { MountRecord } from "./context.ts";

const maximumBytes = 48 * 1024 * 1024;

export const workspaceIdPattern = /^ws_[a-z0-9-]+$/i;

const maybeText = z.optional(z.string());
const gitValue = z.optional(z.nullable(z.string()));
const mountRecord = z.object({
  id: z.string().check(z.regex(workspaceIdPattern)),
  root: z.string(),
  identity: z.string(),
  policy: syncPolicySchema,
  cloudAllowed: z.optional(z.literal(false)),
  base: z.nullable(recordIdSchema),
  chatId: maybeText,
  chatIds: z.optional(z.array(z.string())),
  projectId: maybeText,
  repoFingerprint: maybeText,
  remoteUrl: maybeText,
  branch: gitValue,
  headCommit: gitValue,
  dirtyCount: z.optional(z.nullable(z.number())),
});

const registryFile = z.object({
  version: z.literal(1),
  uid: z.string(),
  device: z.uuid(),
  /** Ed25519, as PKCS#8 in PEM. */
  key: z.string(),
  mounts: z.array(mountRecord),
});

/** What an account has of this computer: who the device is for the service, and the mounted folders. */
export class MountRegistry {
  /** Also for whatever else belongs to the bridges of this computer. */
  readonly folder: string;
  readonly deviceId: string;
  /** In the order in which they were added. */
  readonly mounts: MountRecord[];
  /** SPKI in base64. */
  readonly publicKey: string;
  readonly #uid: string;
  readonly #path: string;
  readonly #key: string;

  constructor(home: string, uid: string, onProblem: (error: unknown) => void) {
    this.folder = bridgeFolder(home);
    this.#uid = uid;
    this.#path = registryPath(home, uid);
    const kept = readOrBeginAnew(this.#path, onProblem, () => this.#read());
    this.deviceId = kept?.device ?? randomUUID();
    this.mounts = kept?.mounts ?? [];
    this.#key = kept?.key ?? newKey();
    this.publicKey = createPublicKey(this.#key)
      .export({ type: "spki", format: "der" })
      .toString("base64");
    if (!kept) this.save();
  }

  /** In base64, as the service proves it with the public key. */
  sign(text: string): string {
    return sign(null, Buffer.from(text), createPrivateKey(this.#key)).toString("base64");
  }

  save(): void {
    const { deviceId: device, mounts } = this;
    const document = { version: 1, uid: this.#uid, device, key: this.#key, mounts };
    replaceFile(this.#path, JSON.stringify(document));
  }

  #read(): z.infer<typeof registryFile> | undefined {
    let text: string;
    try {
      text = readCheckedFile(this.#path, { maximumBytes, ownerOnly: true }).bytes.toString();
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
      throw new Error("Invalid private mount registry", { cause: error });
    }
    const kept = registryFile.parse(JSON.parse(text));
    if (kept.uid !== this.#uid) throw new Error("Unknown mount registry format");
    if (createPrivateKey(kept.key).asymmetricKeyType !== "ed25519") {
      throw new Error("Unknown mount registry format");
    }
    return kept;
  }
}

const newKey = () =>
  generateKeyPairSync("ed25519").privateKey.export({ type: "pkcs8", format: "pem" }) as string;

export function bridgeFolder(home: string): string {
  try {
    return privateRuntimeDirectory(home, ["local-bridge"]);
  } catch (error) {
    throw new Error("Invalid mount registry directory", { cause: error });
  }
}

export const registryPath = (home: string, uid: string): string =>
  join(home, "local-bridge", `${sha256(uid)}.json`);
