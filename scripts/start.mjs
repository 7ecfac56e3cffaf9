import { spawn } from "node:child_process";
import { buildChanged } from "./build.mjs";
import { install } from "./install.mjs";

install();
await buildChanged();

const program = new URL("../dist/main/main.mjs", import.meta.url).pathname;
const child = spawn(process.execPath, [program, ...process.argv.slice(2)], { stdio: "inherit" });
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => child.kill(signal));
child.on("exit", (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
