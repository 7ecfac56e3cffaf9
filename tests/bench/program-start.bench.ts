import { generateKeyPairSync } from "node:crypto";
import { fork } from "node:child_process";
import { once } from "node:events";
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { OtaManifest } from "@zundra/protocol/ui-bundle";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { BundleStateFile } from "../../main/workbench/updates/page-bundles/bundle-state.ts";
import { InstalledPages } from "../../main/workbench/updates/page-bundles/installed-pages.ts";
import { makeRelease } from "../../main/workbench/updates/page-bundles/release.ts";
import { builtProgram, programFlags } from "../program/built-program.ts";
import type { Inside } from "../program/program-under-test.ts";
import { openBareWindow } from "./bare-window.ts";
import { type Benchmark, inTurns, timeOpening } from "./benchmark.ts";

/** Runs in the program: resolves when its page is loaded in the first window. */
const firstPage = ({ shell }: Inside) =>
  new Promise<true>((resolve) => {
    const look = () => {
      const [window] = shell.windows.all();
      if (window?.contents.currentFile() && !window.contents.isLoading()) resolve(true);
      else setTimeout(look, 2);
    };
    look();
  });

const ownPages = join(import.meta.dirname, "../../dist/renderer-dist");
const newFolder = () => mkdtempSync(join(tmpdir(), "zundra-start-"));

/** `folder` holds a home, or gets one, and goes with the program. */
async function openProgram(program: string, folder = newFolder(), more: NodeJS.ProcessEnv = {}) {
  const home = join(folder, "home");
  const env = { ...process.env, ...more, ZUNDRA_HOME: home, ZUNDRA_CERTIFICATION: "1" };
  const child = fork(program, { env, execArgv: programFlags, silent: true });
  child.send({ id: 1, code: firstPage.toString(), args: [] });
  await once(child, "message");
  return {
    async close() {
      child.kill();
      await once(child, "exit");
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

const releases = "https://localhost:9";

/** Makes a home in which the program's own pages lie once more, as a newer version that waits to be shown. */
async function installPages(home: string): Promise<NodeJS.ProcessEnv> {
  const { publicKey, privateKey } = generateKeyPairSync("ed25519");
  const names = readdirSync(ownPages, { recursive: true, encoding: "utf8" });
  const files = names.filter((name) => /\.\w+$/.test(name) && !name.endsWith(".map"));
  const version = "9.0.0";
  const made = makeRelease(
    new Map(files.map((name) => [name, readFileSync(join(ownPages, name))])),
    {
      version,
      channel: "stable",
      origin: releases,
      rollout: 100,
      key: privateKey.export({ type: "pkcs8", format: "pem" }).toString(),
    },
  );
  const root = privateRuntimeDirectory(home, ["ui-bundles"]);
  const source = { origin: releases, channel: "stable", publicKey };
  const manifest = JSON.parse(made.get("/ui/stable/ui-manifest.json")!.toString()) as OtaManifest;
  const archive = made.get(`/ui/stable/${version}.tar.gz`)!;
  await new InstalledPages(root, source).install(manifest, archive);
  new BundleStateFile(root).save({ version: 1, device: "", broken: [], prepared: version });
  const key = publicKey.export({ type: "spki", format: "pem" });
  return { ZUNDRA_TEST_RELEASES: JSON.stringify({ origin: releases, key }) };
}

const benchmarks: Benchmark[] = [
  {
    what: "From the program's start to its page in a window",
    against: "chromium --app",
    aim: 1.82,
    async measure() {
      const program = builtProgram;
      return inTurns(
        7,
        () => timeOpening(() => openProgram(program)),
        () => timeOpening(openBareWindow),
      );
    },
  },
  {
    what: "The same with newer pages that were installed",
    against: "the program's own pages",
    aim: 1.1,
    async measure() {
      const folder = newFolder();
      const env = await installPages(join(folder, "home"));
      /** Each run leaves its own traces, so it gets a copy. */
      const startIn = (from: string | undefined) => {
        const copy = newFolder();
        if (from !== undefined) cpSync(from, copy, { recursive: true });
        return timeOpening(() => openProgram(builtProgram, copy, env));
      };
      const figures = await inTurns(
        7,
        () => startIn(folder),
        () => startIn(undefined),
      );
      rmSync(folder, { recursive: true, force: true });
      return figures;
    },
  },
];

export default benchmarks;
