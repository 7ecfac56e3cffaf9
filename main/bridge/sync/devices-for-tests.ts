import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, vi } from "vitest";
import {
  type ServiceForTests,
  serviceForTests,
} from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import { fetchWithTestBlobs } from "../../network/test-blobs.ts";
import { Device } from "./device-for-tests.ts";

export interface DevicesForTests {
  cloud: ServiceForTests;
  root: string;
  one: Device;
  two: Device;
  /** The first device's folder goes to the cloud, and from there to the second one. */
  share: () => Promise<void>;
}

/** Two new computers for each test of a file. */
export function devicesForTests(): DevicesForTests {
  const cloud = serviceForTests();
  const all = {
    cloud,
    async share() {
      await all.one.share();
      await all.two.checkOut(all.one.workspaceId);
    },
  } as DevicesForTests;
  beforeEach(() => {
    vi.stubGlobal("fetch", fetchWithTestBlobs(fetch, cloud.service.blobs));
    all.root = realpathSync(mkdtempSync(join(tmpdir(), "two-devices-")));
    all.one = new Device("one", all.root, cloud);
    all.two = new Device("two", all.root, cloud);
    mkdirSync(all.one.folder);
  });
  afterEach(async () => {
    await Promise.all([all.one.bridge.close(), all.two.bridge.close()]);
    vi.unstubAllGlobals();
    rmSync(all.root, { recursive: true });
  });
  return all;
}
