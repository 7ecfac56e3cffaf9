import { existsSync, readdirSync, rmSync, statfsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { devicesForTests } from "./devices-for-tests.ts";
import { disksForTests } from "./disks-for-tests.ts";

const MiB = 1024 * 1024;
const all = devicesForTests();
const makeDisk = disksForTests();

const texts = (letter: string) => letter.repeat(MiB);

test.each([
  ["the folder", "two"],
  ["what the program keeps", "two-home"],
])(
  "where the disk with %s is full, files stay whole, and come once there is room",
  async (_, disk) => {
    const place = join(all.root, disk);
    if (!makeDisk(place)) return;
    const { one, two } = all;
    for (const name of ["a", "b"]) one.write(name, texts("1"));
    await all.share();
    for (const name of ["a", "b", "c"]) one.write(name, texts("2"));
    // The other device would begin while its disk is being filled.
    all.cloud.service.strike({ name: "missing", at: "bridge.revision" });
    await one.sync();
    const ballast = join(place, "ballast");
    for (const leftBytes of [0, MiB / 2]) {
      const { bavail, bsize } = statfsSync(place);
      writeFileSync(ballast, Buffer.alloc(bavail * bsize - leftBytes));
      await expect(two.sync()).rejects.toThrow("device_storage_full");
      rmSync(ballast);
      for (const name of ["a", "b"]) expect([texts("1"), texts("2")]).toContain(two.read(name));
      expect(readdirSync(two.folder).filter((name) => name.startsWith("."))).toEqual([]);
    }
    // Attempts leave nothing behind that would take the last room.
    const backups = join(two.home, "local-bridge/rollback", two.workspaceId);
    const kept = existsSync(backups) ? readdirSync(backups, { recursive: true }) : [];
    const changed = ["a", "b"].filter((name) => two.read(name) === texts("2"));
    expect(kept.filter((name) => String(name).endsWith(".before"))).toHaveLength(changed.length);
    await two.sync();
    for (const name of ["a", "b", "c"]) expect(two.read(name)).toBe(texts("2"));
  },
);
