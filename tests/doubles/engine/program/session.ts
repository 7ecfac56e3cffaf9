import { randomUUID } from "node:crypto";
import { Conversation, type Ending } from "./conversation.ts";
import {
  findConversation,
  saveConversation,
  type StoredConversation,
} from "./conversation-store.ts";
import {
  checkGreeting,
  checkNoMeta,
  checkSession,
  type Offered,
  type SessionParameters,
} from "./expectations.ts";
import type { EngineSettings, TurnFlags } from "./home.ts";
import { choose, describeOptions, firstOptions } from "./options.ts";
import { promptParts } from "./prompt.ts";
import { Fault, RpcError } from "./record.ts";
import type { Setting } from "./setting.ts";
import { nameConversation } from "./title.ts";
import { ToolServers } from "./tool-servers.ts";
import { nativeTools } from "./tools.ts";
import type { Tree } from "./tree.ts";
import type { Wire } from "./wire.ts";

interface Surroundings {
  setting: Setting;
  flags: TurnFlags;
  home: string;
  settings: EngineSettings;
  wire: Wire;
}

type Parameters = Record<string, unknown>;

/** The one session of a process: greeting, options, a prompt with its steering, and the end. */
export class Session {
  readonly #given: Surroundings;
  readonly #stop = new AbortController();
  readonly #servers: ToolServers;
  #isGreeted = false;
  #root: Conversation | undefined;
  #tree: Tree | undefined;
  #isNew = false;
  /** Fulfilled when the turn's prompt has its answer. */
  #answered: Promise<unknown> | undefined;
  #isOver = false;

  constructor(given: Surroundings) {
    this.#given = given;
    this.#servers = new ToolServers(given.setting);
  }

  async request(method: string, params: Parameters): Promise<unknown> {
    if (method !== "session/new" && method !== "session/resume") checkNoMeta(params, "params");
    if (method === "initialize") return this.#greet(params);
    if (!this.#isGreeted) throw new Fault(`${method} comes before the greeting`);
    if (method === "session/new") return this.#open(params);
    if (method === "session/resume") return this.#resume(params);
    const root = this.#rootOf(params);
    if (method === "session/set_config_option") return this.#configure(root, params);
    if (method === "session/prompt") return this.#prompt(root, params);
    if (method === "session/close") return this.close();
    throw new Fault(`Nobody serves ${method}`);
  }

  notification(method: string, params: Parameters): void {
    if (method !== "session/cancel") throw new Fault(`Nobody listens to ${method}`);
    checkNoMeta(params, "params");
    this.#rootOf(params);
    if (!this.#answered || this.#stop.signal.aborted) {
      throw new Fault("Something is cancelled that doesn't run");
    }
    this.#stop.abort();
  }

  /** Saves what there is and ends all that still runs. */
  async close(): Promise<object> {
    this.#isOver = true;
    this.#stop.abort();
    this.#servers.close();
    if (this.#root) saveConversation(this.#given.home, this.#root.stored);
    return {};
  }

  get #offered(): Offered {
    const { version } = this.#given.setting;
    return { version, instruction: "systemPrompt", directories: true, http: true };
  }

  #greet(params: Parameters): object {
    if (this.#isGreeted) throw new Fault("initialize comes twice");
    checkGreeting(params);
    this.#isGreeted = true;
    return {
      protocolVersion: 1,
      agentCapabilities: {
        promptCapabilities: this.#promptCapabilities,
        mcpCapabilities: { http: true },
        sessionCapabilities: { close: {}, resume: {}, additionalDirectories: {}, systemPrompt: {} },
      },
    };
  }

  readonly #promptCapabilities = { image: true, audio: true, embeddedContext: true };

  async #open(params: Parameters): Promise<object> {
    const cwd = String(params.cwd);
    const stored = { id: randomUUID(), cwd, history: [], steps: 0, options: { ...firstOptions } };
    this.#isNew = true;
    const configOptions = await this.#begin(stored, params);
    return { sessionId: stored.id, configOptions };
  }

  async #resume({ sessionId, ...params }: Parameters): Promise<object> {
    const stored = findConversation(this.#given.home, String(sessionId));
    if (!stored) throw new RpcError(-32002, "there is no such session");
    return { configOptions: await this.#begin(stored, params) };
  }

  async #begin(stored: StoredConversation, params: Parameters): Promise<object[]> {
    if (this.#root) throw new Fault("A second session is opened");
    const { setting, flags, home, settings, wire } = this.#given;
    const session = params as unknown as SessionParameters;
    const instruction = checkSession(session, this.#offered, flags.hasWorker);
    const tools = await this.#servers.start(session.mcpServers);
    this.#tree = {
      setting,
      home,
      settings,
      instruction,
      wire,
      roots: [session.cwd, ...(session.additionalDirectories ?? [])],
      tools: new Map([...Object.entries(nativeTools), ...tools]),
      signal: this.#stop.signal,
    };
    this.#root = new Conversation(stored, this.#tree, true);
    saveConversation(home, stored);
    return describeOptions(stored.options);
  }

  #rootOf({ sessionId }: Parameters): Conversation {
    if (this.#isOver) throw new Fault("The session is closed");
    if (this.#root?.stored.id !== sessionId) throw new Fault("Another session is meant");
    return this.#root!;
  }

  #configure(root: Conversation, { configId, value }: Parameters): object {
    if (this.#answered && (configId !== "thought_level" || this.#given.settings.modelProvider)) {
      throw new Fault(`${String(configId)} is set after the prompt`);
    }
    choose(root.stored.options, String(configId), value);
    saveConversation(this.#given.home, root.stored);
    return { configOptions: describeOptions(root.stored.options) };
  }

  async #prompt(root: Conversation, { prompt }: Parameters): Promise<object> {
    const parts = promptParts(prompt as never, this.#promptCapabilities);
    if (this.#answered) {
      if (parts.length !== 1 || !parts[0]!.text) throw new Fault("Steering is more than one text");
      await root.steer(parts[0]!.text);
      return { stopReason: "end_turn" };
    }
    const turn = this.#run(root, parts);
    this.#answered = turn;
    const stopReason = await turn;
    // What its helpers still do is told by hooks alone.
    root.isQuiet = true;
    const { usage } = root;
    setImmediate(() => void root.settle());
    return { stopReason, usage };
  }

  async #run(root: Conversation, parts: ReturnType<typeof promptParts>): Promise<Ending> {
    root.hear(parts);
    const title = this.#isNew ? nameConversation(this.#tree!, root.stored.id, parts) : undefined;
    const ending = await root.run();
    await title;
    return ending;
  }
}
