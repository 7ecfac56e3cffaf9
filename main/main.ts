import { prepareStart } from "./start-up/prepare-start.ts";
import { startProgram } from "./start-up/start-program.ts";

// Work that nobody waited for must not take the whole program with it.
process.on("unhandledRejection", (error) => console.error(error));

await startProgram(prepareStart(process.argv.slice(2)));
