import { useSyncExternalStore } from "react";
import { isPreview } from "../is-preview.ts";

/** How a browser without the program gets newer pages: its service worker fetches them, and they wait for a reload. */
export interface WebUpdate {
  /** Newer pages wait, or another page of the same browser has turned to them. */
  isReady: boolean;
  /** Holds them until it is told to go on. */
  waiting?: ServiceWorker | undefined;
  /** The user has asked whether there are any. */
  isChecking: boolean;
  hasFailed: boolean;
}

const firstCheckMs = 15_000;
const checkEveryMs = 15 * 60_000;
/** Between two checks that nobody asked for. */
const pauseMs = 120_000;
/** For the waiting worker to take over, before the page is loaded anyway. */
const takeOverMs = 3000;

/** Nothing in browsers that have none, and where nothing newer can come. */
export const workers: ServiceWorkerContainer | undefined =
  "serviceWorker" in navigator && !isPreview() ? navigator.serviceWorker : undefined;

let state: WebUpdate = { isReady: false, isChecking: false, hasFailed: false };
const listeners = new Set<() => void>();

function change(changes: Partial<WebUpdate>): void {
  // What has been found makes good an earlier failure.
  state = { ...state, ...(changes.isReady && { hasFailed: false }), ...changes };
  for (const listener of listeners) listener();
}

let checkedAt = -Infinity;
let running: Promise<void> | undefined;

async function look(): Promise<void> {
  checkedAt = performance.now();
  const registration = await workers?.getRegistration();
  await registration?.update();
  if (registration?.waiting) change({ isReady: true, waiting: registration.waiting });
}

/** Asks the server for newer pages. Never fails. */
export async function checkWebUpdate(isAsked = false): Promise<void> {
  if (!workers) return;
  if (!isAsked && (state.isReady || performance.now() - checkedAt < pauseMs)) return;
  if (isAsked) change({ isChecking: true, hasFailed: false });
  running ??= look().finally(() => (running = undefined));
  const hasFailed = await running.then(
    () => false,
    () => true,
  );
  if (isAsked) change({ isChecking: false, hasFailed });
}

function checkIfSeen(): void {
  if (document.visibilityState === "visible") void checkWebUpdate();
}

/** For as long as the page lives. */
function watch(container: ServiceWorkerContainer): void {
  let isControlled = container.controller !== null;
  container.addEventListener("controllerchange", () => {
    // The first worker of a page brings nothing newer.
    if (isControlled) change({ isReady: true, waiting: undefined });
    isControlled = true;
  });

  const follow = (registration: ServiceWorkerRegistration) => {
    const { waiting } = registration;
    if (waiting) change({ isReady: true, waiting });
    registration.addEventListener("updatefound", () => {
      const { installing } = registration;
      installing?.addEventListener("statechange", () => {
        if (installing.state !== "installed" || !isControlled) return;
        change({ isReady: true, waiting: registration.waiting ?? undefined });
      });
    });
  };
  // Comes also where the first worker is still to be installed.
  container.ready.then(follow, () => {});

  setTimeout(checkIfSeen, firstCheckMs);
  setInterval(checkIfSeen, checkEveryMs);
  document.addEventListener("visibilitychange", checkIfSeen);
  window.addEventListener("focus", checkIfSeen);
}

let isWatched = false;

function subscribe(listener: () => void): () => void {
  if (workers && !isWatched) {
    isWatched = true;
    watch(workers);
  }
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Newer pages, looked for from the first use on. */
export const useWebUpdate = (): WebUpdate => useSyncExternalStore(subscribe, () => state);

const reload = () => location.reload();

/** Loads the page anew, with the newer version. */
export function activateWebUpdate(): void {
  const { waiting } = state;
  if (!waiting) {
    reload();
    return;
  }
  // Loaded before the worker has taken over, the page would be the old one again.
  workers?.addEventListener("controllerchange", reload, { once: true });
  setTimeout(reload, takeOverMs);
  waiting.postMessage({ type: "SKIP_WAITING" }, []);
}
