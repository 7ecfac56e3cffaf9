import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import type { Rectangle } from "@zundra/shell/desktop-shell";
import { vi } from "vitest";
import { answerAs } from "../../main/workbench/accounts/testing/local-accounts.ts";
import { builtProgram } from "./built-program.ts";
import type { Inside } from "./program-under-test.ts";

type Work<Args extends unknown[], Result> = (inside: Inside, ...args: Args) => Result;

/** A program that runs on the test's screen, with a home of its own. */
export class RunningProgram {
  readonly #child: ChildProcess;
  readonly #answers = new Map<number, (answer: { result?: unknown; error?: string }) => void>();
  #lastId = 0;
  /** What it wrote. */
  output = "";
  /** Resolves with its status when it has ended. */
  readonly ended: Promise<number | null>;

  private constructor(child: ChildProcess) {
    this.#child = child;
    for (const stream of [child.stdout, child.stderr]) {
      stream?.on("data", (data: Buffer) => (this.output += data.toString()));
    }
    child.on("message", ({ id, ...answer }: { id: number }) => this.#answers.get(id)?.(answer));
    this.ended = once(child, "exit").then(([code]) => code as number | null);
  }

  static async start(
    home: string,
    args: readonly string[] = [],
    environment: NodeJS.ProcessEnv = {},
  ): Promise<RunningProgram> {
    const own = { ZUNDRA_HOME: home, ZUNDRA_CERTIFICATION: "1" };
    const env = { ...process.env, ...own, ...environment };
    const child = fork(builtProgram, args, { env, execArgv: [], silent: true });
    return new RunningProgram(child);
  }

  /** Runs a function inside the program; it can use nothing but its arguments. */
  do<Args extends unknown[], Result>(
    work: Work<Args, Result>,
    ...args: Args
  ): Promise<Awaited<Result>> {
    const id = (this.#lastId += 1);
    return new Promise((resolve, reject) => {
      this.#answers.set(id, ({ result, error }) => {
        if (error === undefined) resolve(result as Awaited<Result>);
        else reject(new Error(error));
      });
      void this.ended.then(() => reject(new Error(`The program has ended:\n${this.output}`)));
      // When it has ended, that is told above.
      this.#child.send({ id, code: work.toString(), args }, () => {});
    });
  }

  /** Evaluates an expression in the page of the first window. */
  inPage(expression: string): Promise<unknown> {
    return this.do(
      ({ shell }, code) => shell.windows.all()[0]?.contents.evaluate(code),
      expression,
    );
  }

  /** Resolves when the first window shows its page. */
  async pageIsThere(): Promise<void> {
    const isThere = () =>
      this.do(({ shell }) => {
        const contents = shell.windows.all()[0]?.contents;
        return contents?.currentFile() !== undefined && !contents.isLoading();
      });
    await vi.waitUntil(isThere, { timeout: 30_000 });
  }

  /** Signs in with an account of this computer, as a user would in the browser. */
  async signIn(name: string): Promise<void> {
    await this.inPage("zundra.identity.signIn()");
    await answerAs(name, (await this.do(({ opened }) => opened.at(-1))) ?? "");
  }

  /** Puts the first window elsewhere without the program's doing, as a user does. */
  async dragWindow(to: Rectangle): Promise<void> {
    await this.do(({ shell, shownWindowOf }, { x: left, y: top, width, height }) => {
      const [window] = shell.windows.all();
      const { browser, windowId } = (window && shownWindowOf(window)) ?? {};
      const bounds = { left, top, width, height };
      browser?.tell("Browser.setWindowBounds", { windowId, bounds });
    }, to);
  }

  /** Ends the process behind the first window's page. */
  async crashPage(): Promise<void> {
    await this.do(({ shell, pageOf }) => {
      const [window] = shell.windows.all();
      // The browser doesn't answer for a page that has crashed.
      if (window) pageOf(window)?.session.tell("Page.crash", {});
    });
  }

  /** Ends the program whatever it does. */
  async kill(): Promise<void> {
    this.#child.kill("SIGKILL");
    await this.ended;
  }

  /** Asks the program to end, as the system does. */
  async quit(): Promise<number | null> {
    this.#child.kill("SIGTERM");
    return this.ended;
  }
}
