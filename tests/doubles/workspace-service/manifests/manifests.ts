import { isDeepStrictEqual } from "node:util";
import { casManifest, type CasManifest } from "@zundra/protocol/manifest";
import { recordIdSchema } from "@zundra/protocol/schemas";
import * as z from "zod/mini";
import type { Account } from "../accounts/account.ts";
import { sha256 } from "../files/blob-store.ts";
import { objectsOf } from "../files/manifest-objects.ts";
import { Refusal, WrongRequest } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";
import { checkContent, type FileKey } from "./check-content.ts";

interface Folder {
  head: string | null;
  revisions: Map<string, CasManifest>;
  proposed: Map<string, CasManifest>;
  keys: Map<string, FileKey>;
}

interface Commit {
  manifest?: unknown;
  token: string;
}

/** The files of an account's workspaces, revision by revision. */
export class Manifests {
  readonly #folders = new Map<string, Folder>();
  readonly #account: Pick<Account, "files" | "workspaces" | "bridges" | "world">;

  constructor(account: Pick<Account, "files" | "workspaces" | "bridges" | "world">) {
    this.#account = account;
  }

  headOf(workspaceId: string): string | null {
    return this.#of(workspaceId).head;
  }

  /** One revision, or the head. */
  read(workspaceId: string, revision = this.headOf(workspaceId)): object {
    if (!revision) return { revision };
    const manifest = this.#of(workspaceId).revisions.get(revision);
    if (!manifest) throw new Refusal(404, "revision_not_found");
    const packs = manifest.packs ?? [];
    const urls = packs.map((pack) => [
      pack.sha256,
      this.#account.files.downloadObject(pack.sha256),
    ]);
    return {
      revision,
      manifest,
      ...(packs.length > 0 && { sourcePackUrls: Object.fromEntries(urls) }),
    };
  }

  /** The same document is the same revision, with fresh addresses for what is still missing. */
  propose(workspaceId: string, manifest: CasManifest): object {
    const folder = this.#open(workspaceId, manifest);
    const revision = `rev_${sha256(Buffer.from(JSON.stringify(manifest))).slice(0, 32)}`;
    folder.proposed.set(revision, manifest);
    const hasBases = this.#account.workspaces.get(workspaceId).mode === "sparse";
    const uploads = this.#account.files.uploadObjects(objectsOf(manifest, hasBases));
    return { revision, missingHashes: uploads.map((object) => object.sha256), uploads };
  }

  /** Of all devices that have the workspace, only the one that commits isn't told. */
  commit(workspaceId: string, revision: string, { manifest: given, token }: Commit): object {
    const manifest = this.#of(workspaceId).proposed.get(revision);
    if (!manifest) throw new WrongRequest("nobody has proposed this revision");
    const folder = this.#open(workspaceId, manifest);
    if (!this.#account.world.isTrusting) {
      if (given !== undefined && !isDeepStrictEqual(given, manifest)) {
        throw new WrongRequest("this isn't what was proposed");
      }
      checkContent(manifest, {
        read: (hash) => this.#account.files.readObject(hash),
        key: (id) => folder.keys.get(id),
      });
    }
    folder.revisions.set(revision, manifest);
    folder.head = revision;
    const sender = this.#account.workspaces.deviceWith(token);
    this.#account.bridges.tellRevision(workspaceId, sender);
    return { revision };
  }

  /** A new head as it stands, also one that nobody may propose: devices have to look for themselves. */
  publish(workspaceId: string, manifest: CasManifest): string {
    const folder = this.#of(workspaceId);
    const revision = `rev_${crypto.randomUUID()}`;
    folder.revisions.set(revision, manifest);
    folder.head = revision;
    this.#account.bridges.tellRevision(workspaceId);
    return revision;
  }

  /** As after a restored backup: whatever came later is gone. */
  goBack(workspaceId: string, revision: string): void {
    const folder = this.#of(workspaceId);
    const all = [...folder.revisions.keys()];
    for (const later of all.slice(all.indexOf(revision) + 1)) folder.revisions.delete(later);
    folder.head = revision;
    this.#account.bridges.tellRevision(workspaceId);
  }

  addKey(workspaceId: string, { id, ...key }: z.infer<typeof fileKey>): object {
    this.#account.workspaces.expectShared(workspaceId);
    const { keys } = this.#of(workspaceId);
    const known = keys.get(id);
    const isAgain = known && JSON.stringify(known) === JSON.stringify(key);
    const isUsed = [...keys.values()].some((one) => one.key === key.key || one.nonce === key.nonce);
    if (isUsed && !isAgain)
      throw new WrongRequest("each envelope has a key and a nonce of its own");
    keys.set(id, key);
    return {};
  }

  keyOf(workspaceId: string, id: string): FileKey {
    const key = this.#of(workspaceId).keys.get(id);
    if (!key) throw new Refusal(404, "file_key_not_found");
    return key;
  }

  download(workspaceId: string, hash: string): object {
    this.#of(workspaceId);
    if (!this.#account.files.readObject(hash)) throw new Refusal(404, "blob_not_found");
    return { url: this.#account.files.downloadObject(hash) };
  }

  #of(workspaceId: string): Folder {
    this.#account.workspaces.get(workspaceId);
    const known = this.#folders.get(workspaceId);
    const folder = known ?? {
      head: null,
      revisions: new Map(),
      proposed: new Map(),
      keys: new Map(),
    };
    this.#folders.set(workspaceId, folder);
    return folder;
  }

  /** The folder, for a manifest that may become its next one. */
  #open(workspaceId: string, manifest: CasManifest): Folder {
    const folder = this.#of(workspaceId);
    const { mode } = this.#account.workspaces.expectShared(workspaceId);
    if (manifest.workspaceId !== workspaceId) throw new WrongRequest("a manifest of another place");
    if (manifest.formatVersion !== 3 && mode !== "sparse") throw new WrongRequest("an old format");
    const tiers = mode === "sparse" ? "ABCLS" : "ACDEL";
    const isStrange = ({ tier }: { tier: string }) => !tiers.includes(tier);
    if (manifest.entries.some(isStrange)) throw new WrongRequest(`the tiers here are ${tiers}`);
    if (manifest.entries.some(({ relPath }) => /(?:^|\/)\.git(?:\/|$)/i.test(relPath))) {
      throw new WrongRequest("a repository's own folder never travels");
    }
    // Nothing else keeps two devices from writing over each other.
    if (manifest.baseRevision !== folder.head) throw new Refusal(409, "revision_conflict");
    return folder;
  }
}

const base64 = (bytes: number) =>
  z.string().check(
    z.refine((text) => {
      const decoded = Buffer.from(text, "base64");
      return decoded.length === bytes && decoded.toString("base64") === text;
    }, `Expected ${bytes} bytes in base64`),
  );
const id = recordIdSchema;
const fileKey = z.strictObject({ id, key: base64(32), nonce: base64(12), tag: base64(16) });
// What was proposed has been checked, and it must be the same.
const commit = z.strictObject({ revision: id, manifest: z.optional(z.unknown()) });

const place = "/v1/workspaces/:workspace";
const query = ["packs"];
export const manifestRoutes = [
  route(`GET ${place}/manifest`, { query }, ({ account, ids }) =>
    account.manifests.read(ids.workspace),
  ),
  route(`GET ${place}/manifest/:revision`, { query }, ({ account, ids }) =>
    account.manifests.read(ids.workspace, ids.revision),
  ),
  route(
    `POST ${place}/manifest`,
    { query, body: casManifest, limit: 64 },
    ({ account, ids, body }) => account.manifests.propose(ids.workspace, body),
  ),
  route(
    `POST ${place}/manifest/commit`,
    { query, body: commit, limit: 64 },
    ({ account, ids, query, body, token }) => {
      if ((query.packs === undefined) !== (body.manifest === undefined)) {
        throw new WrongRequest("a manifest comes again with its commit, unless it has no packs");
      }
      return account.manifests.commit(ids.workspace, body.revision, {
        manifest: body.manifest,
        token,
      });
    },
  ),
  route(`GET ${place}/blobs/:hash`, {}, ({ account, ids }) =>
    account.manifests.download(ids.workspace, ids.hash),
  ),
  route(`POST ${place}/file-keys`, { body: fileKey }, ({ account, ids, body }) =>
    account.manifests.addKey(ids.workspace, body),
  ),
  route(`GET ${place}/file-keys/:envelope`, {}, ({ account, ids }) =>
    account.manifests.keyOf(ids.workspace, ids.envelope),
  ),
];
