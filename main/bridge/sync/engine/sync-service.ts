import type { ManifestUploadPlan } from "@zundra/protocol/manifest";

export type PlannedUpload = ManifestUploadPlan["uploads"][number];

/** A body that is written down already: a long one takes its time. */
export class JsonText {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

/** The workspace service and its store, as the sync reaches them: through the program, which has the account's token. */
export interface SyncService {
  /** Fails with a `BridgeError` that has the service's code. */
  api: (path: string, method?: "GET" | "POST", body?: object | JsonText) => Promise<unknown>;
  /** Sends a part of a private file. Gives the store's status. */
  upload: (upload: PlannedUpload, file: string, offset: number) => Promise<number>;
  /** Writes an object of exactly this size to a new private file. False when there is none. */
  download: (url: string, size: number, file: string) => Promise<boolean>;
  /** By the service's clock. */
  now: () => number;
}
