// A program that prepares Codex below a folder, from an archive on a loopback address, for a test
// that kills it.
import { join } from "node:path";
import { runnerImport } from "vite";

const [root, address] = process.argv.slice(2);
const config = { configFile: false, root: join(import.meta.dirname, "../.."), logLevel: "error" };
const { module } = await runnerImport(join(import.meta.dirname, "loopback-registry.ts"), config);
await module.dependenciesFrom(address, root).ensure("codex");
