import { lstatSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { DeviceEnrollment } from "@zundra/protocol/records/google-account";
import { privateFilePermissions } from "@zundra/system/private-folders";
import { readCheckedFile } from "@zundra/system/read-file";
import { sha256 } from "@zundra/system/sha256";
import * as z from "zod";
import { writePrivateFile } from "../files/private-file.ts";

const enrollmentSchema = z.object({
  proof: z.string().regex(/^[\w-]{43}$/),
  device: z.string().regex(/^[0-9a-f-]{36}$/),
  email: z.string().max(254),
});
const invalid = "Invalid device enrollment.";

/** With which proof this computer's Google account is paired with the cloud account. One file an account. */
export class DeviceEnrollments {
  readonly #home: string;

  constructor(home: string) {
    this.#home = home;
  }

  read(uid: string): DeviceEnrollment | null {
    const path = this.#path(uid);
    if (!lstatSync(path, { throwIfNoEntry: false })) return null;
    try {
      const { bytes, status } = readCheckedFile(path, { maximumBytes: 1024, singleLink: true });
      if (!privateFilePermissions(path, status.mode)) throw new Error("Others can read it.");
      return enrollmentSchema.parse(JSON.parse(bytes.toString()));
    } catch (error) {
      throw new Error(invalid, { cause: error });
    }
  }

  write(uid: string, value: DeviceEnrollment): void {
    const { data } = enrollmentSchema.safeParse(value);
    if (!data) throw new Error(invalid);
    writePrivateFile(this.#path(uid), JSON.stringify(data));
  }

  forget(uid: string): void {
    rmSync(this.#path(uid), { force: true });
  }

  #path(uid: string): string {
    return join(this.#home, `google-device-${sha256(uid)}.json`);
  }
}
