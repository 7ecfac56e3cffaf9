import { type ChildProcess, spawn } from "node:child_process";
import { join } from "node:path";
import { UserError } from "@zundra/protocol/user-error";
import { markVariable } from "@zundra/system/launch-mark";
import { withLimits } from "@zundra/system/limits";
import { programFolder } from "@zundra/system/program-folder";
import * as z from "zod/mini";
import { withoutModelKeys } from "../workbench/agent-environment.ts";
import type { DaemonStart } from "./daemon-keeper.ts";

/** How long it may take to begin, and to answer, in milliseconds. */
const startLimit = 5000;
const answerLimit = 10_000;

const replySchema = z.object({ id: z.number(), error: z.optional(z.string()) });

/** Holds the watchdog, which gives outside apps their settings back when this program is killed. */
export class Guardian {
  readonly #journal: string;
  #child: ChildProcess | undefined;
  #lastRequest = 0;

  constructor(journal: string) {
    this.#journal = journal;
  }

  /** Resolves once somebody watches. */
  async start(): Promise<void> {
    if (this.#child) return;
    const program = join(programFolder, "dist/helpers/watchdog.mjs");
    // It must outlive this program, and needs none of its keys. The Codex app's engines get the same.
    const child = spawn(process.execPath, [program, this.#journal, String(process.pid)], {
      detached: true,
      env: { ...withoutModelKeys(process.env), [markVariable]: undefined },
      stdio: ["ignore", "ignore", "ignore", "ipc"],
      windowsHide: true,
    });
    await isReady(child);
    child.unref();
    child.channel?.unref();
    // Somebody may have ended it; the next app to be connected gets another.
    child.once("exit", () => {
      if (this.#child === child) this.#child = undefined;
    });
    this.#child = child;
  }

  get isThere(): boolean {
    return this.#child?.connected === true;
  }

  /** Asks for something about the Codex app's server; fails with the reason that it gives. */
  async request(type: "start" | "disable", more: Partial<DaemonStart> = {}): Promise<void> {
    const child = this.#child;
    if (!child?.connected) throw new UserError("error.recoveryUnavailable");
    this.#lastRequest += 1;
    const id = this.#lastRequest;
    const limits = {
      timeoutMs: answerLimit,
      timeoutMessage: new UserError("error.daemonTimeout").message,
    };
    const reply = withLimits(limits, (signal) => replyTo(id, child, signal));
    child.send({ ...more, id, type }, () => {});
    const { error } = await reply;
    if (error !== undefined) throw new Error(error);
  }

  /** There is nothing to be given back any more. */
  disarm(): void {
    const child = this.#child;
    this.#child = undefined;
    if (child?.connected) child.send("disarm", () => {});
  }
}

function replyTo(
  id: number,
  child: ChildProcess,
  signal: AbortSignal,
): Promise<z.infer<typeof replySchema>> {
  return new Promise((resolve, reject) => {
    const take = (message: unknown) => {
      const reply = replySchema.safeParse(message).data;
      if (reply?.id === id) end(() => resolve(reply));
    };
    const fail = () => end(() => reject(new UserError("error.recoveryUnavailable")));
    const end = (settle: () => void) => {
      child.off("message", take).off("disconnect", fail);
      signal.removeEventListener("abort", fail);
      settle();
    };
    child.on("message", take).once("disconnect", fail);
    signal.addEventListener("abort", fail, { once: true });
  });
}

function isReady(child: ChildProcess): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      child.kill("SIGKILL");
      reject(new UserError("error.recoveryStart"));
    }, startLimit);
    const settle = (end: () => void) => () => {
      clearTimeout(timer);
      end();
    };
    child.once("message", settle(resolve));
    child.once(
      "exit",
      settle(() => reject(new UserError("error.recoveryExited"))),
    );
    child.once("error", (error) => settle(() => reject(error))());
  });
}
