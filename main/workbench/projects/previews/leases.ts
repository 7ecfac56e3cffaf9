import { basename, join } from "node:path";
import { settlesWithin, TimeoutError } from "@zundra/system/limits";
import { closeServer } from "@zundra/system/loopback-server";
import { launch, type ProcessEnd } from "@zundra/system/owned-process";
import { programFolder } from "@zundra/system/program-folder";
import { previewKey } from "./preview-door.ts";
import { listenPreviewServer } from "./request-rules.ts";
import { createStaticServer, type StaticServerOptions } from "./static-server.ts";
import type { PreviewTarget } from "./targets.ts";

/** One running server. */
export interface PreviewLease {
  /** The address of its page, once it answers. */
  ready: Promise<string>;
  /** The server has ended, whoever ended it. */
  closed: Promise<unknown>;
  /** Fails when something of it couldn't be ended, and may then be called again. */
  stop: () => Promise<void>;
}

/** `isOffline`: whether the pages may reach nothing else, for now. */
export type StartPreview = (
  target: PreviewTarget,
  port: number,
  isOffline: () => boolean,
) => PreviewLease;

export interface LeaseOptions {
  /** The origins of pages that may show a preview in a frame. */
  framedBy: readonly string[];
  /** The built `vite-child.ts`. */
  viteChild?: string;
}

const host = "http://127.0.0.1";

/** Gives each project the server that it needs. */
export function startPreviewWith(options: LeaseOptions): StartPreview {
  return (target, port, isOffline) =>
    target.mode === "vite"
      ? viteLease(target, port, options)
      : staticLease(target, port, { ...options, isOffline });
}

function staticLease(
  target: PreviewTarget,
  port: number,
  { framedBy, isOffline }: Omit<StaticServerOptions, "key">,
): PreviewLease {
  const server = createStaticServer(target.directory, { framedBy, isOffline, key: previewKey });
  const closed = new Promise<void>((resolve) => server.once("close", resolve));
  const page = basename(target.entry);
  const path = /^index\.html?$/i.test(page) ? "" : encodeURIComponent(page);
  const ready = listenPreviewServer(server, port).then((bound) => `${host}:${bound}/${path}`);
  return { ready, closed, stop: () => closeServer(server) };
}

/** Milliseconds: for a project to start, to end when it is asked to, and after each signal. */
const startLimit = 15_000;
const politeEnd = 650;
const stopTimes = { terminate: 900, kill: 1500 };

/** Nothing else of the program's surroundings is a project's business: keys, above all. */
const passedOn = ["PATH", "LANG", "LC_ALL", "TMPDIR", "SystemRoot", "TEMP", "TMP"];

function viteLease(target: PreviewTarget, port: number, options: LeaseOptions): PreviewLease {
  const { scope, root, viteModule = "" } = target;
  const { framedBy, viteChild = join(programFolder, "dist/helpers/project-preview-vite.mjs") } =
    options;
  const inherited = passedOn.map((name) => [name, process.env[name]] as const);
  const program = launch(
    process.execPath,
    [viteChild, scope, root, viteModule, String(port), ...framedBy],
    {
      cwd: root,
      env: {
        NODE_ENV: "development",
        ZUNDRA_PREVIEW_KEY: previewKey,
        ...Object.fromEntries(inherited),
      },
      messages: true,
      stopTimes,
    },
  );
  // Nobody reads it, but a program that can't write stands still.
  program.stdout.resume();
  program.stderr.resume();

  const { child, exited } = program;
  const ready = new Promise<string>((resolve, reject) => {
    const timer = setTimeout(() => reject(new TimeoutError("Vite preview timed out.")), startLimit);
    child.on("message", (message) => {
      const { type, port: bound } = (message ?? {}) as { type?: unknown; port?: unknown };
      if (type === "ready" && isPort(bound)) resolve(`${host}:${bound}/`);
    });
    const hasEnded = ({ error }: ProcessEnd) => {
      clearTimeout(timer);
      reject(error ?? new Error("Vite preview exited."));
    };
    void exited.then(hasEnded);
  });
  return {
    ready,
    closed: exited,
    async stop() {
      if (child.connected) child.send({ type: "stop" }, () => {});
      await settlesWithin(exited, politeEnd);
      await program.stop();
    },
  };
}

const isPort = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 65_535;
