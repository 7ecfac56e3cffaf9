/**
 * Runs a project's own Vite in a process of its own: its configuration and plugins are programs of whoever wrote the
 * project. Nobody reaches the server but through the rules of every preview.
 */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { join, sep } from "node:path";
import { pathToFileURL } from "node:url";
import { closeServer } from "@zundra/system/loopback-server";
import { isWithin } from "../../../files/inside.ts";
import { installationsFor, linkedPackages } from "./packages.ts";
import {
  listenPreviewServer,
  previewPathSegments,
  previewRequestAllowed,
} from "./request-rules.ts";
import { PreviewDoor } from "./preview-door.ts";
import { realPathOf } from "./served-files.ts";

/** What is used of Vite. All its versions since the second have it. */
interface ViteServer {
  middlewares: (request: IncomingMessage, response: ServerResponse) => void;
  config: { root: string; publicDir: string };
  /** The line to the open pages. */
  ws: { send: (message: object) => void };
  close: () => Promise<void>;
}

interface Vite {
  createServer: (options: object) => Promise<ViteServer>;
}

const [scope = "", root = "", viteModule = "", port = "0", ...framedBy] = process.argv.slice(2);
const installed = `${sep}node_modules`;
const ofVite = viteModule.slice(0, viteModule.indexOf(`${installed}${sep}`)) + installed;
const door = new PreviewDoor(process.env.ZUNDRA_PREVIEW_KEY ?? "");
delete process.env.ZUNDRA_PREVIEW_KEY;
/** What may be served beside the project's own folder. */
const installations = [ofVite, ...installationsFor(root, scope)];
const linked = linkedPackages(root, scope);

let vite: ViteServer | undefined;

const server = createServer((request, response) => {
  if (isOurs(request) && !door.admits(request, response)) return;
  const isAllowed = mayPass(request);
  if (isAllowed && vite) vite.middlewares(request, response);
  else response.writeHead(isAllowed ? 503 : 403).end();
  if (!isAllowed) explainBlankPage(request);
});
// Before Vite hears of it, which takes the others.
server.on("upgrade", (request, socket) => {
  if (!mayPass(request) || !door.knows(request)) socket.destroy();
});

const isOurs = (request: IncomingMessage) => previewRequestAllowed(request, server, framedBy);

/** A page that misses a script may show nothing at all. Vite writes over it what it is told. */
function explainBlankPage(request: IncomingMessage): void {
  if (request.headers["sec-fetch-dest"] !== "script" || !isOurs(request)) return;
  const path = request.url?.split("?", 1)[0]?.replace(/^\/@fs/, "");
  const message =
    `The preview may not load ${path}. It has the files of this project and of the packages that ` +
    "its package.json names, but no secrets. After a change there, start it again.";
  vite?.ws.send({ type: "error", err: { message, stack: "" } });
}

const mayPass = (request: IncomingMessage) =>
  isOurs(request) &&
  // Vite makes itself anew when its configuration changes.
  (!vite || staysInFolder(vite)) &&
  isPathAllowed(request.url);

const staysInFolder = ({ config }: ViteServer) =>
  config.root === root && (!config.publicDir || isWithin(root, config.publicDir));

function isPathAllowed(target: string | undefined): boolean {
  const segments = previewPathSegments(target, true);
  if (!segments) return false;
  if (segments[0] === "@fs") {
    const path = segments.slice(1).join(sep);
    return isFileAllowed(/^[a-z]:/i.test(path) ? path : sep + path, true);
  }
  const folders = [root, vite?.config.publicDir].filter((folder) => folder);
  return folders.every((folder) => isFileAllowed(join(folder ?? "", ...segments)));
}

/** What isn't there is one of Vite's own addresses, unless it must be a file. */
function isFileAllowed(path: string, mustExist = false): boolean {
  const real = realPathOf(path);
  if (real === undefined) return !mustExist;
  const lies = (folder: string) => isWithin(folder, real);
  const installation = installations.find(lies);
  const folder = installation ?? [root, ...linked].find(lies);
  if (folder === undefined) return false;
  const way = real.slice(folder.length).split(sep).map(encodeURIComponent).join("/");
  return (
    previewPathSegments(`${installation ? "/node_modules" : ""}${way}` || "/", true) !== undefined
  );
}

async function start(): Promise<void> {
  if (!process.send || !root || !viteModule) {
    throw new Error("Missing owned preview configuration.");
  }
  const bound = await listenPreviewServer(server, Number(port));
  // A project may have its own way to its pages, for another server than this one.
  const connection = { server, protocol: "ws", host: "127.0.0.1", clientPort: bound };
  const { createServer: createVite } = (await import(
    /* @vite-ignore */ pathToFileURL(viteModule).href
  )) as Vite;
  vite = await createVite({
    root,
    base: "/",
    // Where Vite has it by itself. In another hidden folder it would not be served.
    cacheDir: join(root, "node_modules", ".vite"),
    logLevel: "silent",
    clearScreen: false,
    server: {
      host: "127.0.0.1",
      port: bound,
      strictPort: true,
      open: false,
      cors: false,
      middlewareMode: { server },
      hmr: connection,
      ws: connection,
      fs: { strict: true, allow: [root, ...installations, ...linked] },
    },
  });
  if (!staysInFolder(vite)) {
    throw new Error("The Vite preview must use the selected project folder.");
  }
  if (!isStopping) process.send({ type: "ready", port: bound });
}

let isStopping = false;
const started = start();

function stop(code: number): void {
  if (isStopping) return;
  isStopping = true;
  void started
    .catch(() => {})
    .then(() => Promise.allSettled([closeServer(server), vite?.close()]))
    .then(() => process.exit(code));
}

started.catch(() => stop(1));
process.on("message", (message) => {
  if ((message as { type?: unknown } | null)?.type === "stop") stop(0);
});
process.on("disconnect", () => stop(0));
process.on("SIGTERM", () => stop(0));
