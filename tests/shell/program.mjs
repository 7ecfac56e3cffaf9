// Starts a small program on the shell, in a process of its own that a test can end.
import { runnerImport } from "vite";
import { root, scriptText } from "../../scripts/vite-configs.mjs";

const config = { configFile: false, root, logLevel: "error", plugins: [scriptText()] };
await runnerImport(new URL("program.ts", import.meta.url).pathname, config);
