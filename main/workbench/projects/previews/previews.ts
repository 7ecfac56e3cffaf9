import { realpathSync } from "node:fs";
import { get } from "node:http";
import { basename, isAbsolute } from "node:path";
import type { PreviewState, PreviewView } from "@zundra/protocol/records/previews";
import { withLimits } from "@zundra/system/limits";
import { isWithin } from "../../../files/inside.ts";
import type { PreviewLease, StartPreview } from "./leases.ts";
import { onceOpeningAddress, openingAddress, previewCookie, previewKey } from "./preview-door.ts";
import { statusOf } from "./served-files.ts";
import { candidates, type PreviewTarget, targetFor } from "./targets.ts";

/** "show" starts it as well, but unasked: its pages then reach nothing else until the user starts it. */
export type PreviewAction = "show" | "start" | "restart" | "stop";

export interface ProjectPreviewsOptions {
  start: StartPreview;
  /** Told of every change, in the order in which they happen. */
  onChange: (state: PreviewState) => void;
}

/** What is known of a folder that was ever acted on. */
interface Place {
  state: PreviewState;
  /** What is served, or is to be: it stays the same while a server lives, whatever becomes of the files. */
  target?: PreviewTarget | undefined;
  lease?: PreviewLease | undefined;
  pending?: { done: Promise<void>; abort: AbortController } | undefined;
  /** Its pages reach nothing else. */
  isOffline?: boolean;
}

const longestPath = 4096;
/** Milliseconds. */
const pageLimit = 5000;

/** Runs one server for each folder that is previewed. Folders are known by their real paths. */
export class ProjectPreviews {
  readonly #options: ProjectPreviewsOptions;
  readonly #places = new Map<string, Place>();
  #revision = 0;
  #stopping: Promise<void> | undefined;

  constructor(options: ProjectPreviewsOptions) {
    this.#options = options;
  }

  /** Whether a server lives, or is about to. */
  get active(): boolean {
    return [...this.#places.values()].some(({ target }) => target);
  }

  /** What can be previewed in the scope. `paths`: files that tell where else to look. */
  async list(scope: string, paths: readonly unknown[]): Promise<PreviewView[]> {
    const views: PreviewView[] = [];
    const listed = new Set<string>();
    for (const root of await candidates(scope, paths, this.#places.keys())) {
      const fresh = await targetFor(scope, root);
      const target = this.#places.get(root)?.target ?? fresh;
      if (!target || target.entryPaths.some((path) => listed.has(path))) continue;
      for (const path of [...target.entryPaths, ...(fresh?.entryPaths ?? [])]) listed.add(path);
      views.push(this.#view(target, fresh));
    }
    return views;
  }

  /** Answers at once; what becomes of it is told as changes. */
  async action(scope: string, requested: string, action: PreviewAction): Promise<PreviewView> {
    this.#refuseWhileStopping();
    const ending = action === "stop" ? this.#places.get(requested)?.target : undefined;
    // A server whose folder has gone must end, too.
    const root = ending && isWithin(scope, requested) ? requested : this.path(scope, requested);
    const bound = this.#boundTarget(root, action);
    const fresh = bound ? undefined : await targetFor(scope, root);
    this.#refuseWhileStopping();
    // Somebody else may have been quicker.
    const target = this.#boundTarget(root, action) ?? bound ?? fresh;
    if (!target) throw new Error("The project entry could not be found.");

    const place = this.#place(root);
    if (place.pending) {
      if (action === "stop" && !place.pending.abort.signal.aborted) {
        this.#publish(root, { status: "stopping" });
        place.pending.abort.abort();
      }
    } else if (!isStart(action) || !place.lease) this.#begin(scope, place, target, action);
    if (action === "start") this.#allowNetwork(place);
    return this.#view(target, target);
  }

  /** The real path of a folder in the scope. */
  path(scope: string, requested: string): string {
    try {
      const isPath = requested.length <= longestPath && isAbsolute(requested);
      const real = isPath ? realpathSync.native(requested) : "";
      if (isWithin(scope, real) && statusOf(real)?.isDirectory()) return real;
    } catch {
      // It isn't there.
    }
    throw new Error("This project is outside the selected folder.");
  }

  /** Where its page is, for the user's own browser. */
  activeUrl(scope: string, requested: string): string {
    const place = this.#places.get(this.path(scope, requested));
    const { status, url } = place?.state ?? {};
    if (status !== "running" || !url || !place?.lease) {
      throw new Error("Start this project preview first.");
    }
    this.#allowNetwork(place);
    return onceOpeningAddress(url, previewKey);
  }

  /** The ports of what runs in the folder; without one, of all that runs. */
  portsForScope(folder?: string): number[] {
    return [...this.#places.values()].flatMap(({ state: { root, status, url }, lease }) =>
      status === "running" && url && lease && (folder === undefined || isWithin(folder, root))
        ? [Number(new URL(url).port)]
        : [],
    );
  }

  /** Afterwards previews can be started again. Fails when something still runs. */
  stopAll(): Promise<void> {
    this.#stopping ??= this.#stopAll().finally(() => (this.#stopping = undefined));
    return this.#stopping;
  }

  /** Ends what belongs to none of the folders any more. */
  async stopUnscoped(scopes: readonly string[]): Promise<void> {
    const left = [...this.#places].filter(
      ([root, { target }]) => target && !scopes.some((scope) => isWithin(scope, root)),
    );
    // One that has just ended by itself may refuse, which keeps none of the others.
    await Promise.allSettled(left.map(([root]) => this.action(root, root, "stop")));
    await this.#stopping;
    await pendingOf(left);
    if (left.some(([, { lease }]) => lease)) throw stopFailure();
  }

  async #stopAll(): Promise<void> {
    const places = [...this.#places];
    for (const [, { pending }] of places) pending?.abort.abort();
    await pendingOf(places);
    const ends = places.map(async ([root, place]) => {
      if (!place.lease) return;
      await this.#endLease(place);
      place.target = undefined;
      this.#publish(root, { status: "stopped" });
    });
    const results = await Promise.allSettled(ends);
    if (results.some(({ status }) => status === "rejected")) throw stopFailure();
  }

  #refuseWhileStopping(): void {
    if (this.#stopping) throw new Error("Project preview control is unavailable.");
  }

  /** What a running server or operation is bound to; a restart looks at the folder anew. */
  #boundTarget(root: string, action: PreviewAction): PreviewTarget | undefined {
    const { target, pending, lease } = this.#places.get(root) ?? {};
    return action === "stop" || pending || (isStart(action) && lease) ? target : undefined;
  }

  #begin(scope: string, place: Place, target: PreviewTarget, action: PreviewAction): void {
    if (action !== "stop" && !canStart(target)) {
      throw new Error("Install this project's Vite dependencies before starting its preview.");
    }
    const { root, url } = place.state;
    const port = action === "restart" && url ? Number(new URL(url).port) : 0;
    const abort = new AbortController();
    place.target = target;
    if (action === "show") place.isOffline = target.mode !== "vite";
    this.#publish(root, { status: action === "stop" ? "stopping" : "starting" });
    const done = this.#run(place, { scope, action, port, signal: abort.signal }).finally(() => {
      place.pending = undefined;
      if (!place.lease) place.target = undefined;
    });
    place.pending = { done, abort };
  }

  /** Never fails: what went wrong is told as a state. */
  async #run(
    place: Place,
    given: { scope: string; action: PreviewAction; port: number; signal: AbortSignal },
  ): Promise<void> {
    const { scope, action, port, signal } = given;
    const { root } = place.state;
    let error: "start" | "stop" = "stop";
    try {
      await this.#endLease(place);
      if (action === "stop" || signal.aborted) {
        this.#publish(root, { status: "stopped" });
        return;
      }
      error = "start";
      const target = await targetFor(scope, root);
      if (!target || !canStart(target)) throw new Error("The project entry changed.");
      signal.throwIfAborted();
      place.target = target;
      const lease = this.#options.start(target, port, () => place.isOffline ?? false);
      place.lease = lease;
      const url = await withLimits({ signal }, (limit) => pageOf(lease, limit));
      this.#publishPage(place, url);
      void lease.closed.then(() => this.#ended(place, lease));
    } catch {
      const hasEnded = await this.#endLease(place).then(
        () => true,
        () => false,
      );
      if (!hasEnded) this.#publish(root, { status: "failed", error: "stop" });
      else if (signal.aborted) this.#publish(root, { status: "stopped" });
      else this.#publish(root, { status: "failed", error });
    }
  }

  /** Of itself: whoever ends a server on purpose tells it another state first. */
  async #ended(place: Place, lease: PreviewLease): Promise<void> {
    await place.pending?.done;
    const isOwn = () => place.state.status === "running" && !place.pending;
    if (place.lease !== lease || !isOwn()) return;
    const { root } = place.state;
    try {
      await this.#endLease(place);
      if (isOwn()) this.#publish(root, { status: "failed", error: "exit" });
    } catch {
      if (isOwn()) this.#publish(root, { status: "failed", error: "stop" });
    }
    if (!place.lease && !place.pending) place.target = undefined;
  }

  async #endLease(place: Place): Promise<void> {
    const { lease } = place;
    await lease?.stop();
    if (place.lease === lease) place.lease = undefined;
  }

  #place(root: string): Place {
    const known = this.#places.get(root);
    if (known) return known;
    const place: Place = { state: { root, status: "stopped", revision: 0 } };
    this.#places.set(root, place);
    return place;
  }

  #publishPage({ state: { root }, isOffline }: Place, url: string): void {
    const entry = openingAddress(url, previewKey);
    this.#publish(root, { status: "running", url, entry, ...(isOffline && { offline: true }) });
  }

  #allowNetwork(place: Place): void {
    place.isOffline = false;
    const { url, offline } = place.state;
    if (url && offline) this.#publishPage(place, url);
  }

  #publish(root: string, change: Omit<PreviewState, "root" | "revision">): void {
    this.#revision += 1;
    const state = { root, revision: this.#revision, ...change };
    this.#place(root).state = state;
    this.#options.onChange(state);
  }

  /** `fresh`: what the folder is now. */
  #view(target: PreviewTarget, fresh: PreviewTarget | undefined): PreviewView {
    const { root, entryPaths, mode } = target;
    const state = this.#places.get(root)?.state ?? { root, status: "stopped", revision: 0 };
    return {
      ...state,
      title: basename(root) || root,
      entryPaths,
      mode,
      available: fresh !== undefined && canStart(fresh),
      ...(fresh?.installedOutside && { installedOutside: true }),
    };
  }
}

const pendingOf = (places: readonly [string, Place][]) =>
  Promise.all(places.flatMap(([, { pending }]) => pending?.done ?? []));

const isStart = (action: PreviewAction) => action === "start" || action === "show";

const canStart = ({ mode, viteModule }: PreviewTarget) => mode !== "vite" || Boolean(viteModule);

const stopFailure = () => new Error("A project preview could not stop.");

/** Its address, once it shows its page. */
async function pageOf(lease: PreviewLease, signal: AbortSignal): Promise<string> {
  const ended = lease.closed.then(() => Promise.reject(new Error("The server has ended.")));
  const address = await Promise.race([lease.ready, ended]);
  await Promise.race([verifyEntry(address, signal), ended]);
  return address;
}

/** A server may run and have no page to show. */
function verifyEntry(address: string, outer: AbortSignal): Promise<void> {
  return withLimits(
    { signal: outer, timeoutMs: pageLimit },
    (signal) =>
      new Promise((resolve, reject) => {
        const cookie = previewCookie(previewKey, new URL(address).port);
        const headers = { accept: "text/html", cookie };
        const request = get(address, { agent: false, signal, headers });
        request.on("error", reject).on("response", (response) => {
          response.resume().on("error", reject);
          const type = response.headers["content-type"] ?? "";
          if (response.statusCode === 200 && /html/i.test(type)) resolve();
          else reject(new Error("The project page did not load."));
        });
      }),
  );
}
