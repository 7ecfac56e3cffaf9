import { readFileSync } from "node:fs";
import type { CloudServiceAddresses } from "@zundra/protocol/page-api/groups/workspace-cloud";
import type { IdentityState } from "@zundra/protocol/records/identity";
import type { SettingsSnapshot } from "@zundra/protocol/records/preferences";
import type {
  EventArguments,
  EventChannel,
  PageApi,
  PageApiHandlers,
} from "@zundra/protocol/page-api/types";
import type { Page } from "playwright-core";
import { pageBridgeScript } from "../../main/page-bridge/script.ts";
import { defaultPreferences } from "../../main/preferences/preferences.ts";

type Handlers = PageApiHandlers<undefined>;

/** How a test answers each channel: late, out of order or with a failure, as it likes. */
type Answers = {
  [Channel in keyof Handlers]?: Handlers[Channel] extends (
    caller: undefined,
    ...args: infer Args
  ) => infer Answer
    ? (...args: Args) => Answer
    : never;
};

export const ada = {
  uid: "ada",
  displayName: "Ada Lovelace",
  email: "ada@example.org",
  emailVerified: true,
  photoURL: null,
};

export const signedOut = { status: "signed-out", user: null } satisfies IdentityState;
export const signedIn = (user = ada) => ({ status: "signed-in", user }) satisfies IdentityState;

export function settingsWith(
  preferences: Partial<SettingsSnapshot["preferences"]> = {},
): SettingsSnapshot {
  return {
    preferences: { ...defaultPreferences(), ...preferences },
    googleSubscription: { connected: false },
    billingSource: null,
    models: [],
    availableModels: [],
    discoveredModels: [],
    imageModels: [],
    modelsSource: "catalog",
    agents: [],
    checkedAt: "2026-01-01",
    appVersion: "1.0.0",
    shellVersion: "1",
    pageEngineVersion: "1",
    codexLoginAvailable: false,
    codexInferenceAvailable: false,
    engineVersion: null,
    primaryEngine: "zundra-acp",
    primaryEngineVersion: null,
  };
}

/** A program that works, with nobody signed in. */
const usualAnswers: Answers = {
  "app:window-state": () => ({ active: true }),
  "runtime:status": () => ({ phase: "ready", engine: "zundra-acp" }),
  "identity:status": () => ({
    ...signedOut,
    configured: true,
    appearance: "system",
    appVersion: "1.0.0",
  }),
  "settings:read": () => settingsWith(),
  "key:status": () => ({ hasKey: false, keyLoading: false, keyUnreadable: false }),
  "drafts:load": () => null,
  "drafts:save": () => ({ saved: true }),
  "chats:list": () => [],
  "projects:list": () => [],
  "schedules:list": () => [],
  "customizations:list": () => [],
};

type Outcome = { value?: unknown; error?: string };
type Hear = (channel: string, payload: readonly unknown[]) => unknown;

const transport = readFileSync(new URL("page-transport.js", import.meta.url), "utf8");

/** The script that publishes `zundra`, but for what a page is to do without: "chats", "app.ready". */
const pageScript = (missing: readonly string[], cloudService?: CloudServiceAddresses) =>
  `const missing = ${JSON.stringify(missing)};\n${transport}\n${pageBridgeScript({ cloudService })}`;

/**
 * The main process as pages know it, in the hands of a test: it says what is answered and when, and
 * tells the pages what happens. The object that pages get is the real one.
 */
export class MainProcess {
  readonly cloudService: CloudServiceAddresses | undefined;
  /** Everything that pages have asked, in order. */
  readonly asked: { channel: string; args: readonly unknown[] }[] = [];
  readonly #answers: Map<string, (...args: never[]) => unknown>;
  readonly #pages = new Set<Hear>();

  /** With a cloud service, pages find `workspaceCloud`. */
  constructor(answers: Answers = {}, cloudService?: CloudServiceAddresses) {
    this.cloudService = cloudService;
    this.#answers = new Map(Object.entries({ ...usualAnswers, ...answers }));
  }

  /** From now on. */
  answer(answers: Answers): void {
    for (const [channel, answer] of Object.entries(answers)) this.#answers.set(channel, answer);
  }

  /** Resolves when every page has heard it. */
  async tell<Channel extends EventChannel>(
    channel: Channel,
    ...payload: EventArguments<Channel>
  ): Promise<void> {
    await Promise.all([...this.#pages].map((hear) => hear(channel, payload)));
  }

  howOften(channel: string): number {
    return this.asked.filter((question) => question.channel === channel).length;
  }

  /** The object of a page, for tests without one. */
  pageApi({ missing = [] }: { missing?: readonly string[] } = {}): PageApi {
    const page: { askMainProcess: unknown; hearMainProcess?: Hear; zundra?: PageApi } = {
      askMainProcess: this.#ask,
    };
    // oxlint-disable-next-line typescript/no-implied-eval -- as a page runs it
    new Function("window", pageScript(missing, this.cloudService))(page);
    const { hearMainProcess, zundra } = page;
    if (!hearMainProcess || !zundra) throw new Error("The page's script published nothing.");
    this.#pages.add(hearMainProcess);
    return zundra;
  }

  /** Gives a page its object, before any script of its own runs. */
  async serve(page: Page, { missing = [] }: { missing?: readonly string[] } = {}): Promise<void> {
    const answer = async (channel: string, args: unknown[]) =>
      JSON.stringify(await this.#ask(channel, args));
    await page.exposeFunction("askForText", answer);
    await page.route("**/ask-main-process", async (route) => {
      const [channel, args] = route.request().postDataJSON() as [string, unknown[]];
      await route.fulfill({ json: await this.#ask(channel, args) });
    });
    // As text, like the program's own answers: the browser's driver takes long to unpack an object.
    const ask = "window.askMainProcess = async (...all) => JSON.parse(await askForText(...all));";
    await page.addInitScript(`{ ${ask} ${pageScript(missing, this.cloudService)} }`);
    const hear: Hear = async (...message) => {
      try {
        await page.evaluate(`window.hearMainProcess(...${JSON.stringify(message)})`);
      } catch (error) {
        // A page may close while it is told something.
        if (!page.isClosed()) throw error;
      }
    };
    this.#pages.add(hear);
    page.once("close", () => this.#pages.delete(hear));
  }

  readonly #ask = async (channel: string, args: readonly unknown[]): Promise<Outcome> => {
    this.asked.push({ channel, args });
    const answer = this.#answers.get(channel);
    if (!answer) return { error: `Nobody answers ${channel}.` };
    try {
      return { value: await answer(...(args as never[])) };
    } catch (error) {
      return { error: error instanceof Error ? error.message : String(error) };
    }
  };
}
