import { spawnSync } from "node:child_process";
import { mkdirSync } from "node:fs";
import { afterEach } from "vitest";

const run = (name: string, ...args: string[]) => spawnSync(name, args).status === 0;

/** A small disk, which can be there and away again with all that it holds. */
export class DiskForTests {
  /** Where it can always be reached. */
  readonly #store: string;
  #place: string | undefined;

  constructor(store: string) {
    this.#store = store;
  }

  get isConnected(): boolean {
    return this.#place !== undefined;
  }

  connect(place: string): void {
    mkdirSync(place, { recursive: true });
    if (run("mount", "--bind", this.#store, place)) this.#place = place;
  }

  disconnect(): void {
    if (this.#place !== undefined) run("umount", "-l", this.#place);
    this.#place = undefined;
  }

  remove(): void {
    this.disconnect();
    run("umount", "-l", this.#store);
  }
}

/** A "ramfs" doesn't keep when a folder was made. */
type MakeDisk = (store: string, kind?: "tmpfs" | "ramfs") => DiskForTests | undefined;

/** Makes disks that go with each test; not every system lets a test have one. */
export function disksForTests(): MakeDisk {
  const disks: DiskForTests[] = [];
  afterEach(() => {
    for (const disk of disks.splice(0)) disk.remove();
  });
  return (store, kind = "tmpfs") => {
    mkdirSync(store, { recursive: true });
    if (!run("mount", "-t", kind, "-o", "size=12m", kind, store)) return undefined;
    const disk = new DiskForTests(store);
    disks.push(disk);
    return disk;
  };
}
