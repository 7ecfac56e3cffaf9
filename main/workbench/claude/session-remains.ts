import { readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { entriesOf, removeNamed } from "../../files/remove-named.ts";

/** What the tool's helpers say goes through files there, whatever the temporary folder is called. */
const scratch =
  process.platform === "win32"
    ? join(tmpdir(), "claude")
    : join("/tmp", `claude-${process.getuid?.()}`);

/** Removes all that Claude Code has kept of sessions, in the homes of all its versions. */
export async function eraseSessions(runtime: string, sessionIds: readonly string[]): Promise<void> {
  await removeNamed(scratch, sessionIds);
  const engines = join(runtime, "engines");
  for (const { name: version } of await entriesOf(engines)) {
    for (const home of [join(engines, version), join(engines, version, "native")]) {
      await removeNamed(join(home, "config"), sessionIds);
      await removeLogs(join(home, "user", ".cache"), sessionIds);
    }
  }
}

/** The tool's logs of tool servers bear no names of sessions, but begin with them. */
async function removeLogs(folder: string, sessionIds: readonly string[]): Promise<void> {
  for (const entry of await entriesOf(folder)) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await removeLogs(path, sessionIds);
    else if (entry.name.endsWith(".jsonl")) {
      const text = await readFile(path, "latin1");
      if (sessionIds.some((id) => text.includes(id))) await rm(path, { force: true });
    }
  }
}
