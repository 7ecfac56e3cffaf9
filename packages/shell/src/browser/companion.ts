import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { CompanionEvent, PageCalls, WorkerCalls } from "../in-page/companion/messages.ts";
import pageScript from "../in-page/companion/page.ts?script";
import workerScript from "../in-page/companion/worker.ts?script";
import { pageOrigin } from "../page/page-files.ts";
import type { Connection, ProtocolEvent, Session } from "./connection.ts";

/** A transparent picture, for programs that give their notifications no icon. */
const noIcon = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAAC0lEQVR42mNgAAIAAAUAAen63NgAAAAASUVORK5CYII=",
  "base64",
);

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
  onEvent(event: CompanionEvent): void;
}

interface Evaluation {
  result: { value?: unknown };
  exceptionDetails?: { exception?: { description?: string } };
}

const folderIn = (profileFolder: string) => join(profileFolder, "companion");

type Answer<Call extends (...args: never[]) => unknown> = Promise<Awaited<ReturnType<Call>>>;

/** Calls what the companion has under the global `companion`, in its worker or its page. */
async function callIn(
  session: Session | undefined,
  name: string,
  args: readonly unknown[],
): Promise<unknown> {
  if (!session) throw new Error("The browser isn't ready for this.");
  const { result, exceptionDetails } = await session.send<Evaluation>("Runtime.evaluate", {
    expression: `companion.${name}(...${JSON.stringify(args)})`,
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

  constructor(options: Options) {
    this.#options = options;
    this.#folder = folderIn(options.profileFolder);
  }

  /**
   * Must be gone when the browser starts: it would run the one that it remembers, and stop it again
   * when this one comes.
   */
  static async remove(profileFolder: string): Promise<void> {
    await rm(folderIn(profileFolder), { recursive: true, force: true });
  }

  async load({ name, icon }: { name: string; icon?: Uint8Array | undefined }): Promise<void> {
    await mkdir(this.#folder, { mode: 0o700 });
    const files = {
      "manifest.json": JSON.stringify({
        manifest_version: 3,
        name,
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
    await Promise.all(
      Object.entries(files).map(([file, data]) => writeFile(join(this.#folder, file), data)),
    );
    await this.#start();
  }

  /** Lets a worker or hidden page of the browser start, with a line to us. */
  attach(sessionId: string): void {
    const { connection } = this.#options;
    const session = connection.session((event) => this.#read(session, event), sessionId);
    session.tell("Runtime.enable");
    session.tell("Runtime.addBinding", { name: "tellShell" });
    session.tell("Runtime.runIfWaitingForDebugger");
  }

  worker<Name extends keyof WorkerCalls>(name: Name, ...args: Parameters<WorkerCalls[Name]>) {
    return callIn(this.#worker, name, args) as Answer<WorkerCalls[Name]>;
  }

  page<Name extends keyof PageCalls>(name: Name, ...args: Parameters<PageCalls[Name]>) {
    return callIn(this.#page, name, args) as Answer<PageCalls[Name]>;
  }

  #start(): Promise<unknown> {
    return this.#options.browser.send("Extensions.loadUnpacked", { path: this.#folder });
  }

  #read(session: Session, { method, params }: ProtocolEvent): void {
    // Without it no window opens. Its hidden page ends and comes with the worker.
    if (method === "Inspector.targetCrashed" && session === this.#worker) {
      this.#start().catch(() => {});
    }
    if (method !== "Runtime.bindingCalled") return;
    const event = JSON.parse(String(params.payload)) as CompanionEvent;
    if (event.type === "worker-ready") this.#worker = session;
    if (event.type === "page-ready") {
      this.#page = session;
      // Writing to the clipboard is for documents that have the focus.
      session.tell("Emulation.setFocusEmulationEnabled", { enabled: true });
    }
    this.#options.onEvent(event);
  }
}
