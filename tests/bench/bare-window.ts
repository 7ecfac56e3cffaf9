import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { Connection, type Session } from "../../packages/shell/src/browser/connection.ts";
import { findBrowser } from "../../packages/shell/src/browser/find-browser.ts";

export const html = "<!doctype html><title>Page</title><h1>Ready</h1>";

interface BareWindow {
  page: Session;
  close(): Promise<void>;
}

/** A window as anyone opens one: the page is loaded when it is there. */
export async function openBareWindow(): Promise<BareWindow> {
  const profile = mkdtempSync(join(tmpdir(), "bare-browser-"));
  const args = [`--user-data-dir=${profile}`, `--app=data:text/html,${encodeURI(html)}`];
  if (process.getuid?.() === 0) args.push("--no-sandbox");
  const child = spawn(findBrowser(), ["--remote-debugging-pipe", "--no-first-run", ...args], {
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  const [, , , output, input] = child.stdio as unknown as [null, null, null, Writable, Readable];
  const connection = new Connection(input, output);
  const page = await new Promise<Session>((resolve) => {
    const browser = connection.session(({ method, params }) => {
      if (method !== "Target.attachedToTarget") return;
      const session = connection.session(({ method, params }) => {
        if (method === "Page.lifecycleEvent" && params.name === "load") resolve(session);
        // Answers a call with what it brought, in the smallest command that there is.
        if (method === "Runtime.bindingCalled") {
          session.tell("Runtime.evaluate", { expression: `answer(${String(params.payload)})` });
        }
      }, String(params.sessionId));
      session.tell("Page.enable");
      session.tell("Page.setLifecycleEventsEnabled", { enabled: true });
    });
    const attach = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };
    browser.tell("Target.setAutoAttach", attach);
  });
  return {
    page,
    async close() {
      connection.close();
      await new Promise((resolve) => child.on("exit", resolve));
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
