/**
 * Watches over a run of the program that has connected outside apps, in a process of its own. When the run
 * ends without a word, the apps get their settings back. It also serves the Codex app.
 */
import { SessionLease } from "@zundra/gateway/session-lease";
import * as z from "zod/mini";
import { DaemonKeeper, daemonStartSchema } from "./daemon-keeper.ts";

const requestSchema = z.union([
  z.object({ id: z.number(), type: z.literal("disable") }),
  z.extend(daemonStartSchema, { id: z.number(), type: z.literal("start") }),
]);

const [journal = "", owner = ""] = process.argv.slice(2);
const lease = new SessionLease(journal, Number(owner));
const daemon = new DaemonKeeper(lease);
let isDisarmed = false;

// Whoever ends the whole session ends the program, too: what follows from that is still to be done.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => {});

process.on("message", (message) => {
  if (message === "disarm") {
    isDisarmed = true;
    process.disconnect();
  } else {
    void answer(requestSchema.parse(message));
  }
});
process.on("disconnect", () => {
  // The journal stays for the next start of the program.
  restore().catch(() => (process.exitCode = 1));
});
process.send?.("ready");

async function answer(request: z.infer<typeof requestSchema>): Promise<void> {
  const { id } = request;
  try {
    await (request.type === "start" ? daemon.start(request) : daemon.disable());
    process.send?.({ id, ok: true });
  } catch (error) {
    process.send?.({ id, error: error instanceof Error ? error.message : String(error) });
  }
}

async function restore(): Promise<void> {
  try {
    await daemon.disable();
  } finally {
    if (!isDisarmed) await lease.restoreOwn();
  }
}
