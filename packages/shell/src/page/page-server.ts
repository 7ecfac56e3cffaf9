import { randomUUID } from "node:crypto";
import type { Session } from "../browser/connection.ts";
import { blockingCallPath, tooLarge } from "../in-page/messages.ts";
import { pageOrigin, type PageFiles } from "./page-files.ts";
import { inBase64, type Parcel } from "./parcels.ts";

/** A request that the browser holds until we answer it. */
interface HeldRequest {
  requestId: string;
  request: { url: string; method: string; postData?: string };
  resourceType: string;
  frameId: string;
}

/** Answers a call that the page in the frame stands still for. Both are JSON. */
export type BlockingCallHandler = (frameId: string, call: string) => Promise<string>;

/** Paths that are no files: the line between the pages and the main process uses them. */
const linePrefix = "/-/";
const newWindowPrefix = `${linePrefix}window/`;
/**
 * A page whose address asks for it has no network, and no frame in it has: a policy in the page leaves
 * out calls from browser to browser.
 */
const offlineMark = "offline";
/** Two policies would both hold, and frames for what is foreign need one that fits them. */
const bringsPolicy = 'http-equiv="Content-Security-Policy"';
const withoutNetwork = { name: "connection-allowlist", value: "()" };
/** What a browser asks of every site that names no icon of its own. */
const iconPath = "/favicon.ico";

const escape = (text: string) => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
const systemColors = '<meta name="color-scheme" content="light dark">';
const emptyPage = (title: string, ground = "") => `<!doctype html>
<meta charset="utf-8">${ground ? `<style>html{background:${ground}}</style>` : systemColors}
<title>${escape(title)}</title>`;

interface PageServerOptions {
  files: PageFiles;
  /** Of the program, for windows without a page. */
  name: string;
  icon?: Buffer | undefined;
  onBlockingCall: BlockingCallHandler;
  /** A server of its own answers its pages, but for what belongs to the line. */
  developmentOrigin?: string | undefined;
  /** What pages may load and reach, unless they bring a policy of their own. */
  policy?: string | undefined;
}

interface NewWindow {
  ground: string;
  ready?: Promise<unknown>;
}

interface Found {
  type: string;
  body: Buffer;
  policy?: string | undefined;
}

const served = (type: string, data: Buffer | string): Found => ({
  type,
  body: inBase64(Buffer.from(data)),
});

/** Answers all that pages ask of the program's origin. */
export class PageServer {
  /** Of the program's own pages. */
  readonly origins: readonly string[];
  /** What the browser must hold for us. */
  readonly held: readonly { urlPattern: string }[];
  readonly #options: PageServerOptions;
  readonly #parcels = new Map<string, { frameId: string; parcel: Parcel }>();
  readonly #newWindows = new Map<string, NewWindow>();

  constructor(options: PageServerOptions) {
    const { developmentOrigin } = options;
    this.#options = options;
    this.origins = [pageOrigin, ...(developmentOrigin ? [developmentOrigin] : [])];
    this.held = [
      { urlPattern: `${pageOrigin}/*` },
      ...(developmentOrigin ? [{ urlPattern: `${developmentOrigin}${linePrefix}*` }] : []),
    ];
  }

  /** Whether a request is for us, wherever else the browser holds some. */
  answers(address: string): boolean {
    return this.held.some(({ urlPattern }) => address.startsWith(urlPattern.slice(0, -1)));
  }

  /**
   * Keeps parcels until the frame fetches them, and gives their paths: what is long gets into a page
   * faster like this than in a message.
   */
  addParcels(frameId: string, parcels: readonly Parcel[]): string[] {
    return parcels.map((parcel) => {
      const path = `${linePrefix}parcel/${randomUUID()}`;
      this.#parcels.set(path, { frameId, parcel });
      return path;
    });
  }

  /** Forgets what a frame did not fetch before it went away. */
  dropParcels(frameId: string): void {
    for (const [path, parcel] of this.#parcels) {
      if (parcel.frameId === frameId) this.#parcels.delete(path);
    }
  }

  /** The address of the empty page that a new window begins with. */
  addNewWindow(ground: string): string {
    const address = `${pageOrigin}${newWindowPrefix}${randomUUID()}`;
    this.#newWindows.set(address, { ground });
    return address;
  }

  /** The window is there. Its page comes when it is `ready` for pages. */
  openNewWindow(address: string, ready: Promise<unknown>): void {
    const window = this.#newWindows.get(address);
    if (window) window.ready = ready;
    ready.catch(() => {});
  }

  async answer(browser: Session, params: Record<string, unknown>): Promise<void> {
    const held = params as unknown as HeldRequest;
    const { requestId, resourceType } = held;
    const found = await this.#find(held).catch(() => undefined);
    const fail = () => browser.tell("Fetch.failRequest", { requestId, errorReason: "Failed" });
    if (!found && resourceType === "Document") {
      // A page that isn't there has failed to load; a page that says so would have loaded.
      fail();
      return;
    }
    const response = {
      requestId,
      responseCode: found ? 200 : 404,
      responseHeaders: [
        { name: "content-type", value: found?.type ?? "text/plain" },
        { name: "cache-control", value: "no-store" },
        { name: "x-content-type-options", value: "nosniff" },
        ...(found?.policy ? [{ name: "content-security-policy", value: found.policy }] : []),
        ...(new URL(held.request.url).searchParams.has(offlineMark) ? [withoutNetwork] : []),
      ],
    };
    const body = found?.body ?? Buffer.alloc(0);
    browser.sendBody("Fetch.fulfillRequest", response, body).catch(() => {
      // What is too long for the browser must not leave the page waiting.
      if (resourceType === "Document") fail();
      else browser.tell("Fetch.fulfillRequest", { requestId, responseCode: tooLarge });
    });
  }

  async #find({ request, frameId }: HeldRequest): Promise<Found | undefined> {
    const { files, name, icon, onBlockingCall } = this.#options;
    const { pathname } = new URL(request.url);
    if (pathname === blockingCallPath && request.method === "POST") {
      return served("application/json", await onBlockingCall(frameId, request.postData ?? ""));
    }
    if (request.method !== "GET") return undefined;
    const kept = this.#parcels.get(pathname);
    if (kept?.frameId === frameId) {
      this.#parcels.delete(pathname);
      return { type: "application/gzip", body: await kept.parcel.body };
    }
    if (pathname.startsWith(newWindowPrefix)) {
      const window = this.#newWindows.get(request.url);
      await window?.ready;
      this.#newWindows.delete(request.url);
      return served("text/html; charset=utf-8", emptyPage(name, window?.ground));
    }
    if (pathname === iconPath) return icon && served("image/png", icon);
    const file = await files.read(request.url);
    if (!file) return undefined;
    const isPage = file.type.startsWith("text/html") && !file.data.includes(bringsPolicy);
    return { ...served(file.type, file.data), policy: isPage ? this.#options.policy : undefined };
  }
}
