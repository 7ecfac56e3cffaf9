import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Rectangle } from "@zundra/shell/desktop-shell";
import { vi } from "vitest";
import { answerAs } from "../../main/workbench/accounts/testing/local-accounts.ts";
import { inHostWindows, prepareHostProfile } from "../shell/start-shell.ts";
import { builtProgram, programFlags } from "./built-program.ts";
import type { Inside } from "./program-under-test.ts";

/** Makes the home of someone whose windows can hold pages of the web. */
export async function wantHostWindows(home: string): Promise<void> {
  const profileFolder = join(home, "chromium");
  if (existsSync(profileFolder)) return;
  mkdirSync(home, { recursive: true, mode: 0o700 });
  writeFileSync(join(home, "web-pages"), "", { mode: 0o600 });
  await prepareHostProfile(profileFolder);
}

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
    if (inHostWindows) await wantHostWindows(home);
    const own = { ZUNDRA_HOME: home, ZUNDRA_CERTIFICATION: "1" };
    const env = { ...process.env, ...own, ...environment };
    const child = fork(builtProgram, args, { env, execArgv: programFlags, silent: true });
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

  /** Evaluates an expression in the page of a window, of the first one if nothing else is said. */
  inPage(expression: string, window = 0): Promise<unknown> {
    return this.do(
      ({ shell }, code, at) => shell.windows.all()[at]?.contents.evaluate(code),
      expression,
      window,
    );
  }

  /** Resolves when the window shows its page. */
  async pageIsThere(window = 0): Promise<void> {
    const isThere = () =>
      this.do(({ shell }, at) => {
        const contents = shell.windows.all()[at]?.contents;
        return contents?.currentFile() !== undefined && !contents.isLoading();
      }, window);
    await vi.waitUntil(isThere, { timeout: 60_000 });
  }

  /** Signs in with an account of this computer, as a user would in the browser. */
  async signIn(name: string): Promise<void> {
    await this.inPage("zundra.identity.signIn()");
    await answerAs(name, (await this.do(({ opened }) => opened.at(-1))) ?? "");
  }

  /** Puts a window elsewhere without the program's doing, as a user does. */
  async dragWindow(to: Rectangle, window = 0): Promise<void> {
    await this.do(
      ({ shell, shownWindowOf }, { x: left, y: top, width, height }, at) => {
        const moved = shell.windows.all()[at];
        const { browser, windowId } = (moved && shownWindowOf(moved)) ?? {};
        const bounds = { left, top, width, height };
        browser?.tell("Browser.setWindowBounds", { windowId, bounds });
      },
      to,
      window,
    );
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
