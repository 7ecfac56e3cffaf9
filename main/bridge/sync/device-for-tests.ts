import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Clock } from "@zundra/system/clock";
import { testSettings } from "@zundra/protocol/settings";
import type { ServiceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import type { BridgeNews, ConflictNews } from "../context.ts";
import { LocalBridge } from "../local-bridge.ts";

type Cloud = { service: Pick<ServiceForTests["service"], "url">; clock: Clock };

/** A computer of Ada's, with a folder that her other one has too. */
export class Device {
  readonly name: string;
  readonly folder: string;
  readonly #root: string;
  readonly #cloud: Cloud;
  readonly conflicts: ConflictNews[] = [];
  readonly news: BridgeNews[] = [];
  readonly #uid: string;
  bridge: LocalBridge;
  workspaceId = "";

  constructor(name: string, root: string, cloud: Cloud, uid = "ada") {
    this.#uid = uid;
    this.name = name;
    this.#root = root;
    this.#cloud = cloud;
    this.folder = join(root, name, "project");
    mkdirSync(dirname(this.folder), { recursive: true });
    this.bridge = this.#open();
  }

  get home(): string {
    return join(this.#root, `${this.name}-home`);
  }

  #open(): LocalBridge {
    mkdirSync(this.home, { recursive: true });
    const { service, clock } = this.#cloud;
    return new LocalBridge({
      home: this.home,
      uid: this.#uid,
      origin: service.url,
      blobHostSuffix: testSettings.cloud.blobHostSuffix,
      appVersion: "1.0",
      ephemeral: false,
      token: async () => `${this.#uid}@${this.name}`,
      services: () => undefined,
      previewPorts: () => [],
      tell: (news) => this.news.push(news),
      tellConflicts: (news) => this.conflicts.push(news),
      workChanged: () => {},
      onProblem: (error) => console.error(error),
      clock,
    });
  }

  /** Ends the program, whatever it is doing, and starts it again. */
  async restart(): Promise<void> {
    await this.bridge.close();
    this.bridge = this.#open();
    this.bridge.restore();
  }

  /** Brings the folder into the cloud. */
  async share(): Promise<void> {
    this.workspaceId = this.bridge.mounts.mount(this.folder).workspaceId;
    await this.bridge.cloudMode.enable(this.folder);
  }

  async checkOut(workspaceId: string): Promise<void> {
    this.workspaceId = workspaceId;
    await this.bridge.copies.checkout(workspaceId, dirname(this.folder), "project");
  }

  /** A pass of its own: one that runs already may have looked at the folder before it changed. */
  async sync(): Promise<void> {
    const isBusy = () => this.bridge.sync.status(this.workspaceId).syncing;
    while (isBusy()) await sleep(5);
    await this.bridge.sync.run(this.workspaceId);
  }

  write(name: string, content: string | Buffer): void {
    mkdirSync(dirname(join(this.folder, name)), { recursive: true });
    writeFileSync(join(this.folder, name), content);
  }

  read(name: string): string {
    return readFileSync(join(this.folder, name), "utf8");
  }

  has(name: string): boolean {
    return existsSync(join(this.folder, name));
  }

  git(...args: string[]): string {
    const asAda = ["-c", "user.name=Ada", "-c", "user.email=ada@x.test"];
    return execFileSync("git", [...asAda, ...args], { cwd: this.folder, encoding: "utf8" }).trim();
  }
}
