import { createHash } from "node:crypto";
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type {
  CompanionEvent,
  ImageCalls,
  PageCalls,
  WorkerCalls,
} from "../in-page/companion/messages.ts";
import pageScript from "../in-page/companion/page.ts?script";
import workerScript from "../in-page/companion/worker.ts?script";
import { pageOrigin } from "../page/page-files.ts";
import type { Connection, Session } from "./connection.ts";
import { noIcon } from "./no-icon.ts";
import { readBlob } from "./read-blob.ts";
import type { AttachedTarget } from "./window-browser.ts";

const permissions = [
  "clipboardRead",
  "clipboardWrite",
  "downloads",
  "downloads.ui",
  "notifications",
  "offscreen",
  "power",
  "privacy",
  "system.display",
];

interface Options {
  connection: Connection;
  browser: Session;
  profileFolder: string;
  /** Resolves when the browser has ended. */
  ended: Promise<unknown>;
  onEvent(event: CompanionEvent): void;
}

interface Evaluation {
  result: { value?: unknown };
  exceptionDetails?: { exception?: { description?: string } };
}

/** The browser makes an extension's origin of its key; without one, of its folder. */
const key = Buffer.from("The companion of the desktop shell");
const extensionId = createHash("sha256")
  .update(key)
  .digest("hex")
  .slice(0, 32)
  .replace(/./g, (digit) => "abcdefghijklmnop".charAt(Number.parseInt(digit, 16)));
const origin = `chrome-extension://${extensionId}`;

const folderName = "companion";

type Answer<Call extends (...args: never[]) => unknown> = Promise<Awaited<ReturnType<Call>>>;

const callOf = (name: string, args: readonly unknown[]) =>
  `companion.${name}(...${JSON.stringify(args)})`;

/** Calls what the companion has under the global `companion`, in its worker or its page. */
async function callIn(
  session: Session | undefined,
  name: string,
  args: readonly unknown[],
): Promise<unknown> {
  if (!session) throw new Error("The browser isn't ready for this.");
  const { result, exceptionDetails } = await session.send<Evaluation>("Runtime.evaluate", {
    expression: callOf(name, args),
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  });
  if (exceptionDetails) {
    throw new Error(exceptionDetails.exception?.description?.split("\n")[0] ?? `${name} failed.`);
  }
  return result.value;
}

/**
 * A small extension that we put into our own browser. It does what the protocol has no command for:
 * it opens windows without an address bar where they belong and follows them, and it speaks with
 * the desktop, also while no window is open.
 */
export class Companion {
  readonly #options: Options;
  readonly #folder: string;
  #worker: Session | undefined;
  #page: Session | undefined;
  /** Since the worker was there last: it mustn't crash and come for ever. */
  #isLoadedAgain = false;
  #workerReady = () => {};
  #pageReady = () => {};
  /** The hidden page comes a little later than the worker. */
  readonly #pageArrival: Promise<void>;

  constructor(options: Options) {
    this.#options = options;
    this.#folder = mkdtempSync(join(options.profileFolder, `${folderName}-`));
    this.#pageArrival = this.#arrival((arrived) => (this.#pageReady = arrived));
  }

  /**
   * Must be gone when the browser starts: it would run the one that it remembers, and stop it again
   * when this one comes.
   */
  static remove(profileFolder: string): void {
    if (!existsSync(profileFolder)) return;
    for (const name of readdirSync(profileFolder)) {
      if (!name.startsWith(folderName)) continue;
      rmSync(join(profileFolder, name), { recursive: true, force: true });
    }
  }

  /** Resolves when it can open windows. */
  async load({ name, icon }: { name: string; icon?: Uint8Array | undefined }): Promise<void> {
    const files = {
      "manifest.json": JSON.stringify({
        manifest_version: 3,
        name,
        key: key.toString("base64"),
        version: "1",
        background: { service_worker: "worker.js" },
        permissions,
        host_permissions: [`${pageOrigin}/*`],
      }),
      "worker.js": workerScript,
      "page.html": '<!doctype html><meta charset="utf-8"><body><script src="page.js"></script>',
      "page.js": pageScript,
      "icon.png": icon ?? noIcon,
    };
    for (const [file, data] of Object.entries(files)) writeFileSync(join(this.#folder, file), data);
    const workerArrival = this.#arrival((arrived) => (this.#workerReady = arrived));
    await Promise.all([this.#start(), workerArrival]);
  }

  /**
   * Lets the companion's worker or hidden page start, with a line to us. Answers false for everything
   * else: any site may have workers, and none of them may pass for the companion.
   */
  attach({ sessionId, targetInfo: { type, url } }: AttachedTarget): boolean {
    // The hidden page has no address yet when it comes.
    if (!this.owns(url) && !(type === "other" && url === "")) return false;
    const ownContexts = new Set<unknown>();
    const session = this.#options.connection.session(({ method, params }) => {
      if (method === "Runtime.executionContextCreated") {
        const context = params.context as { id: number; origin: string };
        // A worker's is its whole address.
        if (`${context.origin}/`.startsWith(`${origin}/`)) ownContexts.add(context.id);
      }
      if (method === "Runtime.bindingCalled" && ownContexts.has(params.executionContextId)) {
        this.#hear(session, JSON.parse(String(params.payload)) as CompanionEvent);
      }
      if (method === "Inspector.targetCrashed" && type === "service_worker") this.#workerCrashed();
    }, sessionId);
    session.tell("Runtime.enable");
    session.tell("Runtime.addBinding", { name: "tellShell" });
    session.tell("Runtime.runIfWaitingForDebugger");
    // It may have told already, when nobody heard it.
    session.tell("Runtime.evaluate", { expression: "globalThis.companion?.greet()" });
    return true;
  }

  owns(address: string): boolean {
    return address.startsWith(`${origin}/`);
  }

  worker<Name extends keyof WorkerCalls>(name: Name, ...args: Parameters<WorkerCalls[Name]>) {
    return callIn(this.#worker, name, args) as Answer<WorkerCalls[Name]>;
  }

  async page<Name extends keyof PageCalls>(
    name: Name,
    ...args: Parameters<PageCalls[Name]>
  ): Answer<PageCalls[Name]> {
    await this.#pageArrival;
    return callIn(this.#page, name, args) as Answer<PageCalls[Name]>;
  }

  /** As PNG. */
  async image<Name extends keyof ImageCalls>(name: Name, ...args: Parameters<ImageCalls[Name]>) {
    await this.#pageArrival;
    if (!this.#page) throw new Error("The browser isn't ready for this.");
    const expression = callOf(name, args);
    return readBlob(this.#page, { expression });
  }

  /** Fails when the browser ends before. */
  #arrival(listen: (arrived: () => void) => void): Promise<void> {
    const arrival = new Promise<void>((resolve, reject) => {
      listen(resolve);
      void this.#options.ended.then(() => reject(new Error("The browser has ended.")));
    });
    // Perhaps nobody waits for it.
    arrival.catch(() => {});
    return arrival;
  }

  /**
   * Without it no window opens. Its hidden page ends and comes with the worker. One that has crashed
   * before it was there finds no script where the browser keeps them, until it is loaded again.
   */
  #workerCrashed(): void {
    if (this.#isLoadedAgain) return;
    this.#isLoadedAgain = true;
    this.#start().catch(() => {});
  }

  #start(): Promise<unknown> {
    return this.#options.browser.send("Extensions.loadUnpacked", { path: this.#folder });
  }

  #hear(session: Session, event: CompanionEvent): void {
    if (event.type === "worker-ready") {
      this.#worker = session;
      this.#isLoadedAgain = false;
      this.#workerReady();
    }
    if (event.type === "page-ready") {
      this.#page = session;
      this.#pageReady();
      // Writing to the clipboard is for documents that have the focus.
      session.tell("Emulation.setFocusEmulationEnabled", { enabled: true });
    }
    this.#options.onEvent(event);
  }
}
