import { fileURLToPath } from "node:url";

/** The program as `npm start` has it, with a line to whoever forked it. The tests' build makes it. */
export const builtProgram = fileURLToPath(
  new URL("../../dist/program-under-test/program.mjs", import.meta.url),
);

const script = "../../scripts/program-flags.mjs";
/** Those with which `npm start` has Node run it. */
export const { programFlags } = (await import(script)) as { programFlags: string[] };
