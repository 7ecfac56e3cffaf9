import "./node-version.mjs";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { install, requireScreen } from "./install.mjs";
import { endWithUs, programEnvironment, programFlags } from "./program-flags.mjs";

requireScreen();
install();
const { buildChanged } = await import("./build.mjs");
await buildChanged();
const { build, createServer } = await import("vite");
const { mainConfig, pageServerConfig } = await import("./vite-configs.mjs");

// A changed page changes in the open window; a changed main process starts anew.
const server = await createServer(pageServerConfig());
await server.listen().catch(({ message }) => {
  console.error(`${message}. If another \`npm run dev\` has it, end that one first.`);
  process.exit(1);
});

const file = join(import.meta.dirname, "../dist/main/main.mjs");
const pages = { ZUNDRA_RENDERER_URL: server.resolvedUrls.local[0] };
const env = { ...process.env, ...programEnvironment, ...pages };
let program;
let isRestarting = false;
let isEnding = false;

async function restart() {
  if (isRestarting) return;
  isRestarting = true;
  if (program) {
    program.kill();
    await once(program, "exit");
  }
  if (isEnding) process.exit();
  // Errors then name the files that one works on.
  const args = ["--enable-source-maps", ...programFlags, file, ...process.argv.slice(2)];
  program = spawn(process.execPath, args, { stdio: "inherit", env });
  program.on("exit", (code) => {
    if (!isRestarting) process.exit(code ?? 1);
  });
  isRestarting = false;
}

const config = mainConfig();
const watcher = await build({ ...config, build: { ...config.build, watch: {} } });
watcher.on("event", ({ code, result }) => {
  if (code === "BUNDLE_END") void result.close();
  if (code === "END") void restart();
});
endWithUs(() => {
  isEnding = true;
  if (!program) process.exit();
  return program;
});
