/**
 * Runs a project's own Vite in a process of its own: its configuration and plugins are programs of whoever wrote the
 * project. Nobody reaches the server but through the rules of every preview.
 */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { join, sep } from "node:path";
import { pathToFileURL } from "node:url";
import { closeServer } from "@zundra/system/loopback-server";
import {
  listenPreviewServer,
  previewPathSegments,
  previewRequestAllowed,
} from "./request-rules.ts";
import { isWithin, realPathOf } from "./served-files.ts";

/** What is used of Vite. All its versions since the second have it. */
interface ViteServer {
  middlewares: (request: IncomingMessage, response: ServerResponse) => void;
  config: { root: string; publicDir: string };
  close: () => Promise<void>;
}

interface Vite {
  createServer: (options: object) => Promise<ViteServer>;
}

const [root = "", viteModule = "", port = "0", ...framedBy] = process.argv.slice(2);
const installed = `${sep}node_modules`;
const packages = viteModule.slice(0, viteModule.indexOf(`${installed}${sep}`)) + installed;

let vite: ViteServer | undefined;

const server = createServer((request, response) => {
  const isAllowed = mayPass(request);
  if (isAllowed && vite) vite.middlewares(request, response);
  else response.writeHead(isAllowed ? 503 : 403).end();
});
// Before Vite hears of it, which takes the others.
server.on("upgrade", (request, socket) => {
  if (!mayPass(request)) socket.destroy();
});

const mayPass = (request: IncomingMessage) =>
  previewRequestAllowed(request, server, framedBy) &&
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
  const isPackage = isWithin(packages, real);
  if (!isPackage && !isWithin(root, real)) return false;
  const way = real
    .slice((isPackage ? packages : root).length)
    .split(sep)
    .map(encodeURIComponent);
  return (
    previewPathSegments(`${isPackage ? "/node_modules" : ""}${way.join("/")}` || "/", true) !==
    undefined
  );
}

async function start(): Promise<void> {
  if (!process.send || !root || !viteModule) {
    throw new Error("Missing owned preview configuration.");
  }
  const bound = await listenPreviewServer(server, Number(port));
  const connection = { server, host: "127.0.0.1", clientPort: bound };
  const { createServer: createVite } = (await import(
    /* @vite-ignore */ pathToFileURL(viteModule).href
  )) as Vite;
  vite = await createVite({
    root,
    base: "/",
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
      fs: { strict: true, allow: [root, packages] },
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
