import { prepareStart } from "./start-up/prepare-start.ts";
import { startProgram } from "./start-up/start-program.ts";

// Work that nobody waited for must not take the whole program with it.
process.on("unhandledRejection", (error) => console.error(error));
// Neither must the end of the terminal, or of whatever else read what the program writes.
for (const output of [process.stdout, process.stderr]) output.on("error", () => {});

void startProgram(prepareStart(process.argv.slice(2)));
