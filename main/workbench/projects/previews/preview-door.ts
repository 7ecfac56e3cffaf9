import { createHmac, randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { matchesLoopbackToken } from "../../../platform/desktop-platform.ts";

/** Opens the previews of this process to browsers for as long as it lives, so that a page survives a restart. */
export const previewKey = randomBytes(32).toString("base64url");

const mark = "zundra-preview";
/** The server's part of an address is all that is known of it here. */
const portOf = (host = "") => host.slice(host.indexOf(":") + 1);
const signed = (key: string, word: string) =>
  createHmac("sha256", key).update(word).digest("base64url");

/** What a browser that was let in sends with each request. Browsers send the cookies of one port to all others. */
export const previewCookie = (key: string, port: string | number): string =>
  `${mark}-${port}=${signed(key, String(port))}`;

/** For the program's own windows, which may open it as often as they like. */
export const openingAddress = (address: string, key: string): string => `${address}?${mark}=${key}`;

/** How long a program may take to start, in milliseconds. */
const patienceMs = 60_000;

/** For another program: all users of the computer can read what it is started with, so this address opens once. */
export function onceOpeningAddress(address: string, key: string): string {
  const word = `${Date.now() + patienceMs}-${randomBytes(16).toString("base64url")}`;
  return openingAddress(address, `${word}.${signed(key, word)}`);
}

const opening = new RegExp(String.raw`^([^?]*)\?${mark}=([\w-]+)(?:\.([\w-]+))?$`);

/**
 * Every user of a computer can ask its ports. So a preview answers only browsers that have come with an address that
 * the program opened, and have had a cookie for it.
 */
export class PreviewDoor {
  readonly #key: string;
  readonly #used = new Set<string>();

  constructor(key: string) {
    this.#key = key;
  }

  knows({ headers }: Pick<IncomingMessage, "headers">): boolean {
    const cookie = previewCookie(this.#key, portOf(headers.host));
    return (headers.cookie ?? "").split("; ").some((each) => matchesLoopbackToken(each, cookie));
  }

  /** Whether the request may go on. Otherwise it has been answered. */
  admits(request: IncomingMessage, response: ServerResponse): boolean {
    const [, path, word, proof] = opening.exec(request.url ?? "") ?? [];
    const isKnown = this.knows(request);
    if (!isKnown && !this.#opens(word, proof)) {
      response.writeHead(403, { "Content-Length": 0 }).end();
      return false;
    }
    if (path === undefined) return true;
    // In a frame of the program's page, the preview is a stranger there.
    const isFrame = request.headers["sec-fetch-dest"] === "iframe";
    const reach = isFrame ? "SameSite=None; Secure; Partitioned" : "SameSite=Lax";
    const cookie = previewCookie(this.#key, portOf(request.headers.host));
    response
      .writeHead(303, {
        Location: path,
        "Set-Cookie": `${cookie}; Path=/; HttpOnly; ${reach}`,
        "Cache-Control": "no-store",
        "Content-Length": 0,
      })
      .end();
    return false;
  }

  #opens(word = "", proof?: string): boolean {
    if (proof === undefined) return matchesLoopbackToken(word, this.#key);
    const isOver = parseInt(word) < Date.now() || this.#used.has(word);
    if (isOver || !matchesLoopbackToken(proof, signed(this.#key, word))) return false;
    this.#used.add(word);
    return true;
  }
}
