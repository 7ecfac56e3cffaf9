import "./node-version.mjs";
import { spawn } from "node:child_process";
import { join } from "node:path";
import { buildChanged } from "./build.mjs";
import { install, requireScreen } from "./install.mjs";
import { endWithUs, programEnvironment, programFlags } from "./program-flags.mjs";

requireScreen();
install();
await buildChanged();

const program = join(import.meta.dirname, "../dist/main/main.mjs");
const child = spawn(process.execPath, [...programFlags, program, ...process.argv.slice(2)], {
  stdio: "inherit",
  env: { ...process.env, ...programEnvironment },
});
endWithUs(() => child);
child.on("exit", (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
