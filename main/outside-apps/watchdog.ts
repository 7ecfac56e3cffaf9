/**
 * Watches over a run of the program that has connected outside apps, in a process of its own. When the run
 * ends without a word, the apps get their settings back.
 */
import { SessionLease } from "@zundra/gateway/session-lease";

const [journal = "", owner = ""] = process.argv.slice(2);
const lease = new SessionLease(journal, Number(owner));
let isDisarmed = false;

// Whoever ends the whole session ends the program, too: what follows from that is still to be done.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => {});

process.on("message", (message) => {
  if (message !== "disarm") return;
  isDisarmed = true;
  process.disconnect();
});
process.on("disconnect", () => {
  if (isDisarmed) return;
  // The journal stays for the next start of the program.
  lease.restoreOwn().catch(() => (process.exitCode = 1));
});
process.send?.("ready");
