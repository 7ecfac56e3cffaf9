import { rmSync } from "node:fs";
import type { ManifestUploadPlan } from "@zundra/protocol/manifest";
import { BridgeError } from "../../context.ts";
import type { LocalContent } from "./local-content.ts";
import type { ObjectPlace } from "./prepare-manifest.ts";
import type { PlannedUpload, SyncService } from "./sync-service.ts";

const spareMs = 30_000;
const isThere = 412;
const isForbidden = 403;

export interface Uploaded {
  requests: number;
  bytes: number;
}

/** Sends what a plan asks for. `planAgain` brings fresh addresses for the same document. */
export async function uploadCloudSource(
  first: ManifestUploadPlan,
  planAgain: () => Promise<ManifestUploadPlan>,
  send: (upload: PlannedUpload) => Promise<number>,
  now: () => number,
): Promise<Uploaded> {
  const done = { requests: 0, bytes: 0 };
  let plan = byHash(first);
  const renew = async () => {
    const fresh = await planAgain();
    if (fresh.revision !== first.revision) throw new BridgeError("workspace_changed_during_sync");
    plan = byHash(fresh);
  };
  for (const { sha256, size } of first.uploads) {
    for (let attempt = 1; ; attempt += 1) {
      const expiresAt = Date.parse(plan.get(sha256)?.expiresAt ?? "");
      if (attempt > 1 || expiresAt - now() < spareMs) await renew();
      const upload = plan.get(sha256);
      // Somebody else has sent it meanwhile.
      if (!upload) break;
      if (upload.size !== size || !(Date.parse(upload.expiresAt) > now())) {
        throw new BridgeError("invalid_manifest_response");
      }
      done.requests += 1;
      const status = await send(upload);
      if ((status >= 200 && status < 300) || status === isThere) {
        done.bytes += size;
        break;
      }
      if (status !== isForbidden || attempt > 1) throw new BridgeError("workspace_upload_failed");
    }
  }
  return done;
}

const byHash = ({ uploads }: ManifestUploadPlan) =>
  new Map(uploads.map((upload) => [upload.sha256, upload]));

/** Sends an object from where it lies. Only what belongs to the manifest may be asked for. */
export const sendFrom =
  (service: SyncService, objects: ReadonlyMap<string, ObjectPlace>, content: LocalContent) =>
  async (upload: PlannedUpload): Promise<number> => {
    const place = objects.get(upload.sha256);
    if (!place) throw new BridgeError("unexpected_upload");
    if ("staged" in place) return service.upload(upload, place.staged, place.offset);
    const staged = content.stage(place.entry, place.part);
    try {
      return await service.upload(upload, staged, 0);
    } finally {
      rmSync(staged, { force: true });
    }
  };
