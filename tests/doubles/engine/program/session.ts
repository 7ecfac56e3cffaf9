import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { capabilitiesOf, offeredBy, type Capabilities } from "./capabilities.ts";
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
  hasControl,
  type SessionParameters,
} from "./expectations.ts";
import { useCredential } from "./credential.ts";
import type { EngineSettings, TurnFlags } from "./home.ts";
import { Journal } from "./journal.ts";
import { startLanguageService } from "./language-service.ts";
import { playBadLuck } from "./luck/moments.ts";
import { unlucky } from "./luck/waiting.ts";
import type { Part } from "./model.ts";
import { Options } from "./options.ts";
import { promptParts } from "./prompt.ts";
import { askLeave } from "./questions.ts";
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

const forEver = () => new Promise<never>(() => {});

const commands = [
  { name: "compact", description: "Makes the conversation shorter." },
  { name: "plan", description: "Plans first.", input: { hint: "what to plan" } },
];

export const sessionMethods = [
  "initialize",
  "session/new",
  "session/resume",
  "session/set_config_option",
  "session/prompt",
  "session/cancel",
  "session/close",
];

/** The one session of a process: greeting, options, a prompt with its steering, and the end. */
export class Session {
  readonly #given: Surroundings;
  readonly #capabilities: Capabilities = capabilitiesOf();
  readonly #servers: ToolServers;
  /** The user stops the turn. */
  readonly #stop = new AbortController();
  /** The process ends. */
  readonly #end = new AbortController();
  #isGreeted = false;
  #isCancelled = false;
  #root: Conversation | undefined;
  #options: Options | undefined;
  #tree: Tree | undefined;
  #isNew = false;
  /** Settles when the turn's own prompt can be answered. */
  #turn: Promise<Ending> | undefined;

  constructor(given: Surroundings) {
    this.#given = given;
    this.#servers = new ToolServers(given.setting);
  }

  async request(method: string, params: Parameters): Promise<unknown> {
    if (!this.#isGreeted && method !== "initialize") {
      throw new Fault(`${method} comes before the greeting`);
    }
    const result = await this.#serve(method, params);
    await this.meetLuck(method);
    return result;
  }

  /** Plays the bad luck of this moment. */
  meetLuck(moment: string): Promise<void> {
    const { wire, home } = this.#given;
    return playBadLuck(moment, { wire, home, sessionId: this.#root?.stored.id ?? randomUUID() });
  }

  #serve(method: string, params: Parameters): Promise<unknown> | object {
    if (method === "session/new") return this.#open(params);
    if (method === "session/resume") return this.#resume(params);
    checkNoMeta(params, "params");
    if (method === "initialize") return this.#greet(params);
    const root = this.#rootOf(params);
    if (method === "session/set_config_option") return this.#configure(params);
    if (method === "session/prompt") return this.#prompt(root, params);
    return this.close();
  }

  /** The only notification is that the user stops the turn. */
  notification(method: string, params: Parameters): void {
    checkNoMeta(params, method);
    this.#rootOf(params);
    if (!this.#turn || this.#isCancelled) throw new Fault("Nothing runs that could be cancelled");
    this.#isCancelled = true;
    if (!unlucky("ignoresCancel")) this.#stop.abort();
  }

  /** Saves what there is and ends all that still runs. */
  close(): object {
    this.#end.abort();
    this.#stop.abort();
    this.#servers.close();
    if (this.#root) saveConversation(this.#given.home, this.#root.stored);
    return {};
  }

  #greet(params: Parameters): object {
    if (this.#isGreeted) throw new Fault("initialize comes twice");
    checkGreeting(params);
    this.#isGreeted = true;
    const protocolVersion = unlucky("otherProtocol") ? 2 : 1;
    return { protocolVersion, agentCapabilities: this.#capabilities };
  }

  async #open(params: Parameters): Promise<object> {
    const options = Options.first();
    const cwd = String(params.cwd);
    const stored = { id: randomUUID(), cwd, history: [], steps: 0, options };
    this.#isNew = true;
    const configOptions = await this.#begin(stored, params);
    return { sessionId: stored.id, configOptions };
  }

  async #resume({ sessionId, ...params }: Parameters): Promise<object> {
    const stored = findConversation(this.#given.home, String(sessionId));
    if (!stored || unlucky("lostSession")) throw new RpcError(-32002, "there is no such session");
    const configOptions = await this.#begin(stored, params);
    return { configOptions, ...(unlucky("foreignSession") && { sessionId: randomUUID() }) };
  }

  async #begin(stored: StoredConversation, params: Parameters): Promise<object[]> {
    if (this.#root) throw new Fault("A second session is opened");
    const { setting, flags, home, settings, wire } = this.#given;
    const session = params as unknown as SessionParameters;
    const offered = offeredBy(setting.version, this.#capabilities);
    const instruction = checkSession(session, offered, flags.hasWorker, settings.modelProvider);
    if (unlucky("signedOut")) throw new RpcError(-32000, "nobody is signed in");
    if (settings.modelProvider === "") useCredential(home);
    const tools = await this.#servers.start(session.mcpServers);
    const journal = new Journal(setting.version === "1.5.27");
    this.#tree = {
      journal,
      isLate: hasControl(setting.version),
      setting,
      home,
      settings,
      instruction,
      wire,
      roots: [session.cwd, ...(session.additionalDirectories ?? [])],
      tools: new Map([...Object.entries(nativeTools), ...tools]),
      signal: this.#stop.signal,
      ending: this.#end.signal,
    };
    this.#root = new Conversation(stored, this.#tree);
    if (hasControl(setting.version)) await startLanguageService(journal, () => stored.id);
    this.#options = new Options(stored.options);
    saveConversation(home, stored);
    // Comes before the answer that names the session.
    this.#root.tell({ sessionUpdate: "available_commands_update", availableCommands: commands });
    if (unlucky("asksTooEarly")) {
      void askLeave(this.#tree, stored.id, { toolCallId: randomUUID(), title: "Too early" });
    }
    return this.#options.describe();
  }

  #rootOf({ sessionId }: Parameters): Conversation {
    if (this.#end.signal.aborted) throw new Fault("The session is closed");
    if (this.#root?.stored.id !== sessionId) throw new Fault("Another session is meant");
    return this.#root!;
  }

  async #configure({ configId, value }: Parameters): Promise<object> {
    const id = String(configId);
    const isAdaptive = id === "thought_level" && this.#given.settings.modelProvider === "";
    if (this.#turn && !isAdaptive) throw new Fault(`${id} is set after the prompt`);
    const before = this.#options!.describe();
    this.#options!.choose(id, value, this.#turn !== undefined);
    if (unlucky("refusesValue", id)) throw new RpcError(-32602, "this value is refused");
    if (unlucky("slowLevel")) await sleep(4000);
    saveConversation(this.#given.home, this.#root!.stored);
    return { configOptions: unlucky("keepsOldValue", id) ? before : this.#options!.describe() };
  }

  async #prompt(root: Conversation, { prompt }: Parameters): Promise<object> {
    const parts = promptParts(
      prompt as never,
      this.#capabilities.promptCapabilities,
      this.#given.setting.version,
    );
    if (this.#turn) return this.#steer(root, parts);
    this.#turn = this.#run(root, parts);
    const ending = await this.#turn;
    if (this.#isCancelled && !this.#stop.signal.aborted) return forEver();
    // What its helpers still do is told by hooks alone.
    root.isQuiet = true;
    setImmediate(() => void this.#goOn(root));
    const strange = unlucky("strangeReason");
    if (strange) return { stopReason: strange.value ?? "bored" };
    const isWell = ending === "cancelled" && unlucky("cancelEndsWell");
    return { stopReason: isWell ? "end_turn" : ending, usage: root.usage };
  }

  async #goOn(root: Conversation): Promise<void> {
    await this.meetLuck("answered");
    await root.settle();
  }

  async #run(root: Conversation, parts: Part[]): Promise<Ending> {
    const isCommand = parts.length === 1 && parts[0]!.text === "/compact";
    if (isCommand) return root.compact();
    root.hear(parts);
    const title = this.#isNew ? nameConversation(this.#tree!, root, parts) : undefined;
    let ending = await root.run();
    while (root.isSteered && ending === "end_turn") ending = await root.run();
    await title;
    return ending;
  }

  async #steer(root: Conversation, parts: Part[]): Promise<object> {
    if (parts.length !== 1 || !parts[0]!.text) throw new Fault("Steering is more than one text");
    const refusal = unlucky("refusesSteering");
    if (refusal) return { stopReason: refusal.value ?? "refusal" };
    const isLate = unlucky("lateSteering");
    await root.steer(parts[0]!.text);
    if (isLate) {
      await this.#turn;
      await sleep(Number(isLate.value ?? 200));
    }
    return { stopReason: this.#stop.signal.aborted ? "cancelled" : "end_turn" };
  }
}
