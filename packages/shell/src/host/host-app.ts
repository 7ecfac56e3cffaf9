import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import type { Session } from "../browser/connection.ts";
import { keyboardFeature } from "../browser/launch.ts";
import { changePreferences } from "../browser/preferences.ts";
import { noIcon } from "../browser/no-icon.ts";
import { withoutStarters } from "./system-data.ts";
import { moveStorage, type StoragePlace } from "./page-storage.ts";

/** How long the browser may take to install the app, in milliseconds. Nobody waits for it. */
const installLimit = 60_000;
/** How long the first window has the browser for itself. */
const installDelay = 1000;

const base32 = "abcdefghijklmnopqrstuvwxyz234567";

/** The browser makes the app's origin of 32 bytes and a mark for apps that a server on this computer has. */
function bundleName(): string {
  const mark = Buffer.from([0, 0, 2]);
  const key = createHash("sha256").update("The windows of the desktop shell").digest();
  const bits = Array.from(Buffer.concat([key, mark]), (byte) => byte.toString(2).padStart(8, "0"));
  return bits.join("").replace(/.{5}/g, (five) => base32.charAt(Number.parseInt(five, 2)));
}

export const hostOrigin = `isolated-app://${bundleName()}`;
const appAddress = `${hostOrigin}/`;

/** What the profile remembers from run to run. */
interface Memory {
  /** Where the browser finds the app. No page can guess it. */
  server: string;
  /** Which app it is: the browser reads an app's rights only when it installs it. */
  installed?: string | undefined;
  /** The version of the browser that didn't take the app, or didn't show it in time. */
  refusedBy?: string | undefined;
  /** The version that was late once, for which a busy computer may be to blame. */
  lateOnce?: string | undefined;
  /** The next start does without the app. */
  rests?: boolean | undefined;
  /** What its windows show until anything is drawn, such as "#2b2d31": the browser reads it when it installs the app. */
  ground?: string | undefined;
  storage: StoragePlace;
}

const iconPath = "/icon.svg";

const page = `<!doctype html>
<meta charset="utf-8"><meta name="theme-color" content="#202225"><title></title>
<style>html, body { height: 100%; margin: 0; overflow: hidden; background: #202225 }</style>`;

interface Options {
  profileFolder: string;
  name: string;
  icon?: Uint8Array | undefined;
}

/**
 * The app whose windows can hold pages of the web, next to the program's own. It is one empty page. The
 * browser takes such apps only from a server, so there is one for it, which has nothing else.
 */
export class HostApp {
  /** What the browser must be started with, also to install it later. */
  readonly switches: readonly string[];
  /** Where the browser finds the app's server. */
  readonly hostRules: readonly string[];
  readonly environment: Readonly<Record<string, string>>;
  /** Whether this start of the browser shows its windows in the app. */
  readonly usable: boolean;
  readonly #options: Options;
  readonly #memory: Memory;
  readonly #server: Server;
  #installing: NodeJS.Timeout | undefined;
  #isClosed = false;

  private constructor(options: Options, memory: Memory, server: Server) {
    const { profileFolder } = options;
    this.#options = options;
    this.#memory = memory;
    this.#server = server;
    this.usable = memory.storage === "host";
    const features = ["IsolatedWebApps", "IsolatedWebAppDevMode", "UnframedIwa", keyboardFeature];
    // The last of such switches alone counts.
    this.switches = [`--enable-features=${features.join()}`];
    // It has the port of the day on which it was installed.
    this.hostRules = this.usable ? [`MAP ${memory.server} 127.0.0.1:${portOf(server)}`] : [];
    this.environment = withoutStarters(join(profileFolder, "system-data"));
  }

  /**
   * Must come before the browser starts: what pages have stored is where its windows will look for it.
   * Nothing else has its turn meanwhile.
   */
  static async open(options: Options & { isWanted: boolean }) {
    const { profileFolder, isWanted } = options;
    const memory = remember(fileIn(profileFolder));
    const isHere = process.platform === "linux";
    const isInstalled = memory.installed === appVersion && !memory.refusedBy && !memory.rests;
    const place = isHere && isWanted && isInstalled ? "host" : "window";
    if (memory.storage !== place || memory.rests) {
      if (memory.storage !== place) moveStorage(profileFolder, appAddress, place);
      memory.storage = place;
      memory.rests = undefined;
      keep(profileFolder, memory);
    }
    if (!isHere) return undefined;
    const server = createServer((request, response) => answer(request, response, memory, options));
    if (place === "host") {
      forgetPlaces(profileFolder);
      await listen(server);
    }
    return new HostApp(options, memory, server);
  }

  /** Windows can use it from the next start on. A browser that has refused it isn't asked again. */
  installSoon(browser: Session, version: string, ground: string | undefined): void {
    const { installed, refusedBy } = this.#memory;
    if (this.#installing || refusedBy === version) return;
    if (installed === appVersion && !refusedBy) return;
    this.#keep({ ground });
    this.#installing = setTimeout(() => {
      this.#install(browser).then(
        () => this.#keep({ installed: appVersion, refusedBy: undefined }),
        (error: Error) => {
          // It has ended meanwhile, which says nothing.
          if (this.#isClosed) return;
          this.#keep({ refusedBy: version });
          console.error(`No web pages in windows: ${error.message}`);
        },
      );
    }, installDelay).unref();
  }

  /** The browser didn't show the app in time. The second time it isn't asked again. */
  late(version: string): void {
    const isFirst = this.#memory.lateOnce !== version;
    this.#keep(isFirst ? { lateOnce: version, rests: true } : { refusedBy: version });
  }

  close(): void {
    this.#isClosed = true;
    clearTimeout(this.#installing);
    this.#server.close();
    this.#server.closeAllConnections();
  }

  async #install(browser: Session): Promise<void> {
    const app = { manifestId: appAddress };
    await listen(this.#server);
    const server = `${this.#memory.server}:${portOf(this.#server)}`;
    const address = { installUrlOrBundleUrl: `http://${server}/` };
    const install = () => browser.send("PWA.install", { ...app, ...address });
    // An older one, or the program ended just when it was there.
    const installAnew = () => browser.send("PWA.uninstall", app).then(install);
    const installed = install().catch((error: Error) => {
      if (error.message.endsWith("already installed")) return installAnew();
      throw error;
    });
    const late = new Promise<never>((_, reject) => {
      setTimeout(() => reject(new Error("The browser takes too long.")), installLimit).unref();
    });
    await Promise.race([installed, late]);
  }

  #keep(change: Partial<Memory>): void {
    Object.assign(this.#memory, change);
    keep(this.#options.profileFolder, this.#memory);
  }
}

async function listen(server: Server): Promise<void> {
  server.unref().listen(0, "127.0.0.1");
  await once(server, "listening");
}

const portOf = (server: Server) => (server.address() as AddressInfo).port;

/** The browser opens an app's window as large as the last one was. Ours stand where they are told. */
function forgetPlaces(profileFolder: string): void {
  try {
    changePreferences(join(profileFolder, "Default"), (before) => ({
      ...before,
      browser: { ...before.browser, app_window_placement: undefined },
    }));
  } catch (error) {
    // Then it jumps to its place.
    console.error(error);
  }
}

const fileIn = (profileFolder: string) => join(profileFolder, "web-pages.json");

function remember(file: string): Memory {
  try {
    const memory = JSON.parse(readFileSync(file, "utf8")) as Partial<Memory>;
    const { server = "", storage = "window" } = memory;
    if (/^[\da-f]{32}\.localhost$/.test(server)) return { ...memory, server, storage };
  } catch {
    // A new profile, or a damaged file: the app is installed anew.
  }
  const server = `${randomBytes(16).toString("hex")}.localhost`;
  return { server, storage: "window" };
}

function keep(profileFolder: string, memory: Memory): void {
  try {
    mkdirSync(profileFolder, { recursive: true, mode: 0o700 });
    writeFileSync(fileIn(profileFolder), JSON.stringify(memory), { mode: 0o600 });
  } catch (error) {
    // The next start finds the old state, and does it again.
    console.error(error);
  }
}

/** Whoever doesn't know the server's name, such as a page that tries all ports, gets no answer at all. */
function answer(
  { url = "", headers }: IncomingMessage,
  response: ServerResponse,
  { server, ground }: Memory,
  { name, icon = noIcon }: Options,
): void {
  if (headers.host?.replace(/:\d+$/, "") !== server) {
    response.destroy();
    return;
  }
  const files: Record<string, [type: string, body: string | Uint8Array]> = {
    "/": ["text/html; charset=utf-8", page],
    [iconPath]: ["image/svg+xml", iconOf(icon)],
    "/.well-known/manifest.webmanifest": ["application/manifest+json", manifestOf(name, ground)],
  };
  const [type = "text/plain", body] = files[url] ?? [];
  const status = body === undefined ? 404 : 200;
  response.writeHead(status, { "content-type": type, "cache-control": "no-store" }).end(body);
}

/** What the app has of the browser, and what the pages in it can have at most. */
const own = ["controlled-frame", "cross-origin-isolated", "window-management"];
const ofPages = [
  "autoplay",
  "clipboard-read",
  "clipboard-write",
  "encrypted-media",
  "fullscreen",
  "gamepad",
  "keyboard-map",
  "picture-in-picture",
  "publickey-credentials-create",
  "publickey-credentials-get",
  "screen-wake-lock",
  "storage-access",
  "sync-xhr",
];

const manifestOf = (name: string, ground?: string) =>
  JSON.stringify({
    name,
    version: "1.0.0",
    id: "/",
    scope: "/",
    start_url: "/",
    display: "standalone",
    ...(ground && { background_color: ground }),
    display_override: ["unframed"],
    isolated_storage: true,
    permissions_policy: Object.fromEntries([
      ...own.map((feature) => [feature, ["self"]]),
      ...ofPages.map((feature) => [feature, ["*"]]),
    ]),
    icons: [{ src: iconPath, sizes: "any", type: "image/svg+xml" }],
  });

export const appVersion = createHash("sha256").update(manifestOf("")).digest("hex").slice(0, 16);

/** The browser takes no small ones, but a drawing has any size. */
const iconOf = (png: Uint8Array) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256"><image width="256" height="256"
    href="data:image/png;base64,${Buffer.from(png).toString("base64")}"/></svg>`;
