import "./node-version.mjs";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { install } from "./install.mjs";
import { onVirtualScreen } from "./virtual-screen.mjs";

install(["Xvfb", "openbox", "rg"]);
const { buildChanged } = await import("./build.mjs");
await buildChanged({ tests: true });
const { runnerImport } = await import("vite");
const { root, scriptText } = await import("./vite-configs.mjs");

const wanted = process.argv.slice(2);
const folder = join(root, "tests/bench");
const files = readdirSync(folder)
  .filter((name) => name.endsWith(".bench.ts"))
  .filter((name) => wanted.length === 0 || wanted.some((word) => name.includes(word)));

const print = (...cells) =>
  console.log(cells.map((cell, at) => String(cell).padEnd([52, 44, 9][at] ?? 0)).join(" "));

print("what", "against", "ratio", "aim");
await onVirtualScreen(async (env) => {
  Object.assign(process.env, env);
  for (const file of files) {
    const config = { configFile: false, root, logLevel: "error", plugins: [scriptText()] };
    const { module } = await runnerImport(join(folder, file), config);
    for (const { what, against, aim, measure } of module.default) {
      const { ours, theirs } = await measure();
      print(what, against, (ours / theirs).toFixed(2), `under ${aim}`);
    }
  }
});
process.exit(0);
