import { randomUUID } from "node:crypto";
import type { Session } from "../browser/connection.ts";
import { blockingCallPath } from "../in-page/messages.ts";
import { pageOrigin, type PageFiles, type ServedFile } from "./page-files.ts";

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
/** In bytes: the browser gets a third more, and takes no answer above 100 MB. */
const longestParcel = 50_000_000;
/** What a browser asks of every site that names no icon of its own. */
const iconPath = "/favicon.ico";

const escape = (text: string) => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
const emptyPage = (title: string) => `<!doctype html>
<html><meta charset="utf-8"><meta name="color-scheme" content="light dark">
<title>${escape(title)}</title>`;

interface PageServerOptions {
  files: PageFiles;
  /** Of the program, for windows without a page. */
  name: string;
  icon?: Buffer | undefined;
  onBlockingCall: BlockingCallHandler;
  /** A server of its own answers its pages, but for what belongs to the line. */
  developmentOrigin?: string | undefined;
}

/** Answers all that pages ask of the program's origin. */
export class PageServer {
  /** What the browser must hold for us. */
  readonly held: readonly { urlPattern: string }[];
  readonly #options: PageServerOptions;
  readonly #parcels = new Map<string, { frameId: string; data: Buffer }>();
  readonly #newWindows = new Map<string, Promise<unknown>>();

  constructor(options: PageServerOptions) {
    const { developmentOrigin } = options;
    this.#options = options;
    this.held = [
      { urlPattern: `${pageOrigin}/*` },
      ...(developmentOrigin ? [{ urlPattern: `${developmentOrigin}${linePrefix}*` }] : []),
    ];
  }

  /**
   * Keeps a text until the frame fetches it, and gives the paths of its pieces: a long one gets into
   * a page faster like this than in a message.
   */
  addParcels(frameId: string, text: string): string[] {
    const data = Buffer.from(text);
    const paths: string[] = [];
    for (let start = 0; start < data.length; start += longestParcel) {
      const path = `${linePrefix}parcel/${randomUUID()}`;
      this.#parcels.set(path, { frameId, data: data.subarray(start, start + longestParcel) });
      paths.push(path);
    }
    return paths;
  }

  /** Forgets what a frame did not fetch before it went away. */
  dropParcels(frameId: string): void {
    for (const [path, parcel] of this.#parcels) {
      if (parcel.frameId === frameId) this.#parcels.delete(path);
    }
  }

  /** The address of the empty page that a new window begins with. */
  addNewWindow(): string {
    return `${pageOrigin}${newWindowPrefix}${randomUUID()}`;
  }

  /** The window is there. Its page comes when it is `ready` for pages. */
  openNewWindow(address: string, ready: Promise<unknown>): void {
    this.#newWindows.set(address, ready);
    ready.catch(() => {});
  }

  async answer(browser: Session, params: Record<string, unknown>): Promise<void> {
    const held = params as unknown as HeldRequest;
    const { requestId, resourceType } = held;
    const found = await this.#find(held).catch(() => undefined);
    if (!found && resourceType === "Document") {
      // A page that isn't there has failed to load; a page that says so would have loaded.
      browser.tell("Fetch.failRequest", { requestId, errorReason: "Failed" });
      return;
    }
    browser.tell("Fetch.fulfillRequest", {
      requestId,
      responseCode: found ? 200 : 404,
      responseHeaders: [
        { name: "content-type", value: found?.type ?? "text/plain" },
        { name: "cache-control", value: "no-store" },
        { name: "x-content-type-options", value: "nosniff" },
      ],
      body: found?.data.toString("base64") ?? "",
    });
  }

  async #find({ request, frameId }: HeldRequest): Promise<ServedFile | undefined> {
    const { files, name, icon, onBlockingCall } = this.#options;
    const { pathname } = new URL(request.url);
    if (pathname === blockingCallPath && request.method === "POST") {
      const answer = await onBlockingCall(frameId, request.postData ?? "");
      return { type: "application/json", data: Buffer.from(answer) };
    }
    if (request.method !== "GET") return undefined;
    const parcel = this.#parcels.get(pathname);
    if (parcel?.frameId === frameId) {
      this.#parcels.delete(pathname);
      return { type: "application/octet-stream", data: parcel.data };
    }
    if (pathname.startsWith(newWindowPrefix)) {
      await this.#newWindows.get(request.url);
      this.#newWindows.delete(request.url);
      return { type: "text/html; charset=utf-8", data: Buffer.from(emptyPage(name)) };
    }
    if (pathname === iconPath) return icon && { type: "image/png", data: icon };
    return files.read(request.url);
  }
}
