import { randomUUID } from "node:crypto";
import { join } from "node:path";
import {
  saveConversation,
  type StoredConversation,
  transcriptOf,
  writeTranscript,
} from "./conversation-store.ts";
import { type HookAnswer, type HookEvent, runHooks } from "./hooks.ts";
import { stateFolder } from "./home.ts";
import { playBadLuck } from "./luck/moments.ts";
import { unlucky } from "./luck/waiting.ts";
import { type Answer, countTokens, noUsage, type Part, type Usage } from "./model.ts";
import { callModel } from "./model-calls.ts";
import { mediaOf } from "./prompt.ts";
import { askForm } from "./questions.ts";
import { isObject } from "./strict-schema.ts";
import { type Caller, carryOut, type FunctionCall, TurnEnded } from "./tool-call.ts";
import { type Arguments, declaration, type ToolResult } from "./tools.ts";
import type { OfferedTool, Tree } from "./tree.ts";

interface Steering {
  text: string;
  taken: () => void;
}

export type Ending = "end_turn" | "cancelled" | "max_tokens" | "refusal";

const contextWindow = 1_048_576;

/** One agent at work: the root, with whom the user talks, or a helper. */
export class Conversation {
  readonly stored: StoredConversation;
  readonly usage: Usage = noUsage();
  /** What the agent said last, or gave to `finish`. */
  result: unknown = "";
  /** Its words stand in the transcript alone: it is a helper, or the turn has its answer already. */
  isQuiet: boolean;
  readonly #tree: Tree;
  readonly #isRoot: boolean;
  readonly #steering: Steering[] = [];
  /** Helpers and commands that go on after the agent's last word, and what they told when they ended. */
  readonly #background = new Set<Promise<void>>();
  readonly #news: string[] = [];
  #settling: Promise<void> | undefined;
  #runs = 0;

  constructor(stored: StoredConversation, tree: Tree, isRoot: boolean) {
    this.stored = stored;
    this.#tree = tree;
    this.#isRoot = isRoot;
    this.isQuiet = !isRoot;
  }

  get isSteered(): boolean {
    return this.#steering.length > 0;
  }

  get #isIdle(): boolean {
    return this.#background.size === 0 && this.#news.length === 0 && !this.isSteered;
  }

  /** Settles when the model is told, or the turn is stopped. */
  steer(text: string): Promise<void> {
    return new Promise((taken) => {
      this.#steering.push({ text, taken });
      this.#tree.signal.addEventListener("abort", () => taken());
      // The turn has its answer, so nobody else looks.
      if (this.isQuiet) void this.settle();
    });
  }

  hear(parts: Part[]): void {
    this.stored.history.push({ role: "user", parts });
    const text = parts.map((part) => part.text ?? "").join("\n");
    this.#writeStep(this.stored.steps, "USER_INPUT", text);
    this.stored.steps += 1;
  }

  /** Lets the agent work until it has nothing more to say. */
  async run(): Promise<Ending> {
    this.#runs += 1;
    let ending: Ending = "cancelled";
    try {
      if (this.#runs === 1) await this.#hook("SessionStart", {});
      ending = await this.#work();
    } catch (error) {
      if (error instanceof TurnEnded) ending = "end_turn";
      else if (!this.#tree.signal.aborted) throw error;
    }
    if (this.#tree.signal.aborted) ending = "cancelled";
    saveConversation(this.#tree.home, this.stored);
    await this.#hook("Stop", {
      fullyIdle: this.#isIdle,
      executionNum: this.#runs,
      terminationReason: ending,
      ...(unlucky("stopsWithError") && { error: "It failed.", terminationReason: "error" }),
    });
    return ending;
  }

  /** Goes on until nothing is left that the agent has started. */
  settle(): Promise<void> {
    this.#settling ??= this.#settleAll().finally(() => (this.#settling = undefined));
    return this.#settling;
  }

  async #settleAll(): Promise<void> {
    while (!this.#isIdle && !this.#tree.signal.aborted) {
      if (!this.isSteered && this.#news.length === 0) await Promise.race(this.#background);
      for (const text of this.#news.splice(0)) this.hear([{ text }]);
      await this.run();
    }
  }

  /** Puts a summary in the place of all that was said. */
  async compact(): Promise<Ending> {
    const compactionId = randomUUID();
    const content = { type: "text", text: `${this.stored.history.length} messages were here.` };
    const update = { sessionUpdate: "compaction_update", compactionId };
    this.tell({ ...update, status: "in_progress" });
    this.tell({ sessionUpdate: "compaction_summary_chunk", compactionId, content });
    this.tell({ ...update, status: "completed" });
    this.stored.history = [{ role: "user", parts: [{ text: content.text }] }];
    const { model = "" } = this.stored.options;
    const contents = this.stored.history;
    const used = await countTokens(model, { contents }, this.#tree.signal).catch(() => 0);
    this.tell({ sessionUpdate: "usage_update", used, size: contextWindow });
    saveConversation(this.#tree.home, this.stored);
    return "end_turn";
  }

  /** Helpers have nobody to tell. */
  tell(update: Record<string, unknown>): void {
    if (this.isQuiet) return;
    this.#tree.wire.notify("session/update", { sessionId: this.stored.id, update });
  }

  async #work(): Promise<Ending> {
    for (;;) {
      const steering = this.#steering.splice(0);
      for (const { text } of steering) this.hear([{ text }]);
      const answer = (await this.#mayCall()) ? await this.#callModel() : undefined;
      for (const { taken } of steering) taken();
      if (!answer) return "end_turn";
      if (!unlucky("mediaUnseen")) await this.#hook("PostInvocation", {});
      if (answer.reason === "MAX_TOKENS") return "max_tokens";
      if (answer.reason !== "STOP") return "refusal";
      const calls = answer.parts.flatMap(({ functionCall }) => functionCall ?? []);
      if (calls.length > 0) await this.#carryOut(calls as FunctionCall[]);
      const isDone = calls.length === 0 || calls.some(({ name }) => name === "finish");
      if (isDone && !this.isSteered) return "end_turn";
    }
  }

  /** The program can forbid the call, or add to what the model reads. */
  async #mayCall(): Promise<boolean> {
    const answers = await this.#hook("PreInvocation", { initialNumSteps: this.stored.steps });
    const isForbidden = answers.some((answer) => answer.terminationBehavior === "terminate");
    if (isForbidden) return false;
    for (const step of answers.flatMap(({ injectSteps }) => (injectSteps ?? []) as HookAnswer[])) {
      if (typeof step.userMessage === "string") this.hear([{ text: step.userMessage }]);
      else if (isObject(step.systemMessage)) this.#add(mediaOf(step.systemMessage));
    }
    return !this.#tree.signal.aborted;
  }

  #add(parts: Part[]): void {
    const last = this.stored.history.at(-1);
    if (last?.role === "user") last.parts.push(...parts);
    else this.stored.history.push({ role: "user", parts });
  }

  async #callModel(): Promise<Answer | undefined> {
    const { model = "", thought_level: thinkingLevel } = this.stored.options;
    const tools = [...this.#tree.tools].map(([name, tool]) => declaration(name, tool));
    const body = {
      contents: this.stored.history,
      systemInstruction: { parts: [{ text: this.#tree.instruction || "Help the user." }] },
      tools: [{ functionDeclarations: tools }],
      generationConfig: { thinkingConfig: { thinkingLevel, includeThoughts: true } },
    };
    const answer = await callModel(this.#tree, this.stored.id, model, body, (update) =>
      this.tell(update),
    );
    if (!answer) return undefined;
    for (const [name, count] of Object.entries(answer.usage)) {
      this.usage[name as keyof Usage] += count;
    }
    const used = answer.usage.totalTokens;
    this.tell({ sessionUpdate: "usage_update", used, size: contextWindow });
    for (const { functionCall } of answer.parts) if (functionCall) functionCall.id ??= randomUUID();
    if (answer.parts.length > 0) this.stored.history.push({ role: "model", parts: answer.parts });
    const text = answer.parts.map((part) => part.text ?? "").join("");
    if (text) this.result = text;
    this.#writeStep(this.stored.steps, "PLANNER_RESPONSE", text);
    this.stored.steps += 1;
    return answer;
  }

  /** Calls run side by side unless one of them changes something. */
  async #carryOut(calls: FunctionCall[]): Promise<void> {
    const first = this.stored.steps;
    this.stored.steps += calls.length;
    const caller: Caller = {
      tree: this.#tree,
      id: this.stored.id,
      mode: this.stored.options.mode ?? "default",
      hook: (event, input) => this.#hook(event, input),
      tell: (update) => this.tell(update),
      run: (call, tool) => this.#run(call, tool),
    };
    const run = async (given: FunctionCall, index: number): Promise<Part> => {
      const { id, name } = given;
      const call = { ...given, args: this.#placed(given.args) };
      this.#writeStep(first + index, name.toUpperCase(), "", "RUNNING");
      const response = await carryOut(caller, call, first + index);
      const text = JSON.stringify(response.error ?? response.output ?? "");
      this.#writeStep(first + index, name.toUpperCase(), text, response.error ? "ERROR" : "DONE");
      return { functionResponse: { id, name, response } };
    };
    const parts: Part[] = [];
    if (calls.every(({ name }) => this.#isHarmless(name))) {
      parts.push(...(await Promise.all(calls.map(run))));
    } else {
      for (const [index, call] of calls.entries()) parts.push(await run(call, index));
    }
    this.stored.history.push({ role: "user", parts });
    saveConversation(this.#tree.home, this.stored);
  }

  /** A model can't know the conversation's own folder, and writes `{brain}` for it. */
  #placed(args: Arguments = {}): Arguments {
    const folder = join(stateFolder(this.#tree.home), "brain", this.stored.id);
    const placed = (value: unknown) =>
      typeof value === "string" ? value.replaceAll("{brain}", folder) : value;
    return Object.fromEntries(Object.entries(args).map(([name, value]) => [name, placed(value)]));
  }

  #isHarmless(name: string): boolean {
    const tool = this.#tree.tools.get(name);
    if (!tool || tool.server || name === "invoke_subagent") return true;
    return ["read", "search", "fetch"].includes(tool.kind);
  }

  async #run(call: FunctionCall, tool: OfferedTool): Promise<ToolResult> {
    const { id, name, args } = call;
    const context = { cwd: this.#tree.roots[0]!, signal: this.#tree.signal };
    if (name === "ask_question") {
      const answers = await askForm(this.#tree, this.stored.id, id, args);
      if (!answers) throw new Error("The user did not answer.");
      return { output: answers };
    }
    if (name === "finish") this.result = args.result;
    const work = async () =>
      name === "invoke_subagent" ? this.#help(args) : await tool.run(args, context);
    if (args.Background !== true) return work();
    const later = this.#tellLater(work());
    this.#background.add(later);
    void later.finally(() => this.#background.delete(later));
    return { output: "It goes on in the background." };
  }

  async #tellLater(work: Promise<ToolResult>): Promise<void> {
    const end = await work.then(
      ({ output }) => output,
      (error: unknown) => String(error),
    );
    this.#news.push(`What you started in the background has ended: ${JSON.stringify(end)}`);
  }

  /** A helper has a conversation of its own, and leaves a result. */
  async #help(args: Record<string, unknown>): Promise<ToolResult> {
    const { cwd, options } = this.stored;
    const stored = { id: randomUUID(), cwd, history: [], steps: 0, options: { ...options } };
    const helper = new Conversation(stored, this.#tree, false);
    helper.hear([{ text: String(args.Prompt) }]);
    await helper.run();
    await helper.settle();
    return { output: helper.result };
  }

  async #hook(event: HookEvent, input: Record<string, unknown>): Promise<HookAnswer[]> {
    const { wire, home, roots, signal, ending } = this.#tree;
    const { id, options } = this.stored;
    if (this.#isRoot) await playBadLuck(event, { wire, home, sessionId: id });
    const transcript = transcriptOf(home, id);
    const isFull = unlucky("fullTranscript", event);
    const common = {
      conversationId: id,
      transcriptPath: isFull ? transcript.replace(/\.jsonl$/, "_full.jsonl") : transcript,
      workspacePaths: roots,
      modelName: options.model,
    };
    // That it has stopped is told of a stopped turn too.
    return runHooks(home, event, { ...common, ...input }, event === "Stop" ? ending : signal);
  }

  #writeStep(index: number, type: string, content: string, status = "DONE"): void {
    writeTranscript(this.#tree.home, this.stored.id, {
      step_index: index,
      type,
      status,
      content,
      source: type === "USER_INPUT" ? "USER_EXPLICIT" : "MODEL",
      model: this.stored.options.model,
    });
  }
}
