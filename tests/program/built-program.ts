import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build, type InlineConfig, mergeConfig } from "vite";

const configs = "../../scripts/vite-configs.mjs";
const { mainConfig } = (await import(configs)) as { mainConfig: () => InlineConfig };

const folder = fileURLToPath(new URL("../../dist/program-under-test", import.meta.url));
let built: Promise<unknown> | undefined;

/**
 * The program as `npm start` has it, with a line to whoever forked it. Built at first use; the pages
 * must have been built.
 */
export async function builtProgram(): Promise<string> {
  await (built ??= buildProgram());
  return join(folder, "program.mjs");
}

async function buildProgram(): Promise<void> {
  const program = fileURLToPath(new URL("program-under-test.ts", import.meta.url));
  const config = mainConfig();
  await build(
    mergeConfig(
      {
        ...config,
        build: { ...config.build, rolldownOptions: { output: { entryFileNames: "[name].mjs" } } },
      },
      { build: { outDir: folder, rolldownOptions: { input: { program } } } },
    ),
  );
}
