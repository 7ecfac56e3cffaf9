import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { pageOf, shownWindowOf } from "@zundra/shell/windows/shown";
import { prepareStart } from "../../main/start-up/prepare-start.ts";
import { startProgram } from "../../main/start-up/start-program.ts";

/** What a test can reach inside the program. */
export interface Inside {
  shell: DesktopShell;
  /** The addresses that the program wanted to open in the user's browser. */
  opened: string[];
  pageOf: typeof pageOf;
  shownWindowOf: typeof shownWindowOf;
}

const start = prepareStart(process.argv.slice(2));
const { shell } = start;
const opened: string[] = [];
shell.system.openAddress = async (address) => void opened.push(address);

// The test sends functions, and gets what they give.
process.on("message", ({ id, code, args }: { id: number; code: string; args: unknown[] }) => {
  // oxlint-disable-next-line typescript/no-implied-eval -- a function of the test that started us
  const work = new Function(`return ${code}`)() as (inside: Inside, ...rest: unknown[]) => unknown;
  const answer = (fields: object) => process.send?.({ id, ...fields });
  void (async () => work({ shell, opened, pageOf, shownWindowOf }, ...args))().then(
    (result) => answer({ result }),
    (error: unknown) => answer({ error: String(error) }),
  );
});
process.once("disconnect", () => shell.application.quit());

void startProgram(start);
