import { run } from "@zundra/system/run";
import * as z from "zod";
import type { AppDriver } from "./app-lifecycle.ts";
import { type AgentAppId, agentApps, type AppSnapshot, appSnapshotSchema } from "./app-snapshot.ts";

const replySchema = z.looseObject({ format: z.literal(1), ok: z.literal(true) });

/** Talks to apps through the program's own helper, which alone can ask them to close as the user would. */
export class MacAppDriver implements AppDriver {
  readonly #helper: string | undefined;

  /** Without a helper nobody can tell anything of any app. */
  constructor(helper: string | undefined) {
    this.#helper = helper;
  }

  async inspect(target: AgentAppId, signal: AbortSignal): Promise<AppSnapshot> {
    const { application } = await this.#ask([target], "inspect", 15_000, signal);
    const snapshot = appSnapshotSchema
      .and(z.object({ target: z.literal(target) }))
      .safeParse(application);
    if (!snapshot.success) throw new Error("The app identity could not be verified.");
    return { ...snapshot.data, target, name: agentApps[target] };
  }

  async requestQuit(app: AppSnapshot, signal: AbortSignal): Promise<boolean> {
    return (await this.#askFor(app, "quit", 15_000, signal)).requested === true;
  }

  async waitForExit(app: AppSnapshot, timeoutMs: number, signal: AbortSignal): Promise<boolean> {
    const question = { ...app, timeoutMs };
    return (await this.#askFor(question, "wait", timeoutMs + 5000, signal)).closed === true;
  }

  async open(app: AppSnapshot, signal: AbortSignal): Promise<boolean> {
    return (await this.#askFor(app, "open", 30_000, signal)).opened === true;
  }

  #askFor(app: AppSnapshot, command: string, timeoutMs: number, signal: AbortSignal) {
    return this.#ask([app.target, JSON.stringify(app)], command, timeoutMs, signal);
  }

  async #ask(args: string[], command: string, timeoutMs: number, signal: AbortSignal) {
    if (this.#helper === undefined) throw new Error("App controls are unavailable.");
    const { HOME, LANG, TMPDIR } = process.env;
    const { code, stdout } = await run(this.#helper, [command, ...args], {
      env: { PATH: "/usr/bin:/bin:/usr/sbin:/sbin", HOME, LANG, TMPDIR },
      timeoutMs,
      maximumBytes: 128 * 1024,
      signal,
    });
    if (code !== 0) throw new Error("The app-control request could not finish.");
    try {
      return replySchema.parse(JSON.parse(stdout.toString()));
    } catch (cause) {
      throw new Error("The app-control response could not be verified.", { cause });
    }
  }
}
