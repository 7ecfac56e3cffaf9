import { spawn, type ChildProcess } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { build } from "vite";

/**
 * Runs `source`, a module that may import our own files by their full paths, in a Node process of its
 * own: for tests that kill a program.
 */
export async function startNodeProgram(folder: string, source: string): Promise<ChildProcess> {
  const entry = join(folder, "entry.ts");
  writeFileSync(entry, source);
  await build({
    configFile: false,
    root: folder,
    logLevel: "error",
    build: {
      ssr: entry,
      outDir: folder,
      emptyOutDir: false,
      target: "node20",
      rolldownOptions: { output: { entryFileNames: "program.mjs" } },
    },
  });
  return spawn(process.execPath, [join(folder, "program.mjs")], {
    stdio: ["ignore", "pipe", "inherit"],
  });
}
