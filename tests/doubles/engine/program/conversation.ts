import { randomUUID } from "node:crypto";
import {
  saveConversation,
  type StoredConversation,
  transcriptOf,
  writeTranscript,
} from "./conversation-store.ts";
import { type HookAnswer, type HookEvent, runHooks } from "./hooks.ts";
import { type Answer, noUsage, type Part, type Usage } from "./model.ts";
import { callModel } from "./model-calls.ts";
import { mediaOf } from "./prompt.ts";
import { askForm } from "./questions.ts";
import { isObject } from "./strict-schema.ts";
import { carryOut, type Caller, type FunctionCall } from "./tool-call.ts";
import { declaration, type ToolResult } from "./tools.ts";
import type { OfferedTool, Tree } from "./tree.ts";

interface Steering {
  text: string;
  taken: () => void;
}

export type Ending = "end_turn" | "cancelled" | "max_tokens" | "refusal";

/** One agent at work: the root, with whom the user talks, or a helper. */
export class Conversation {
  readonly stored: StoredConversation;
  readonly usage: Usage = noUsage();
  /** What the agent said last, or gave to `finish`. */
  result: unknown = "";
  /** Its words stand in the transcript alone: it is a helper, or the turn has its answer already. */
  isQuiet: boolean;
  readonly #tree: Tree;
  readonly #steering: Steering[] = [];
  /** Helpers and commands that go on after the agent's last word, and what they told when they ended. */
  readonly #background = new Set<Promise<void>>();
  readonly #news: string[] = [];
  #runs = 0;

  constructor(stored: StoredConversation, tree: Tree, isRoot: boolean) {
    this.stored = stored;
    this.#tree = tree;
    this.isQuiet = !isRoot;
  }

  get isIdle(): boolean {
    return this.#background.size === 0 && this.#news.length === 0 && this.#steering.length === 0;
  }

  /** Settles when the model is told. */
  steer(text: string): Promise<void> {
    return new Promise((taken) => this.#steering.push({ text, taken }));
  }

  hear(parts: Part[]): void {
    this.stored.history.push({ role: "user", parts });
    const text = parts.map((part) => part.text ?? "").join("\n");
    this.#endStep(this.stored.steps, "USER_INPUT", text);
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
      if (!this.#tree.signal.aborted) throw error;
    }
    saveConversation(this.#tree.home, this.stored);
    await this.#hook("Stop", {
      fullyIdle: this.isIdle,
      executionNum: this.#runs,
      terminationReason: ending,
    });
    return ending;
  }

  /** Goes on until nothing is left that the agent started. */
  async settle(): Promise<void> {
    while (!this.isIdle && !this.#tree.signal.aborted) {
      if (this.#steering.length === 0 && this.#news.length === 0) {
        await Promise.race(this.#background);
      }
      for (const text of this.#news.splice(0)) this.hear([{ text }]);
      await this.run();
    }
  }

  async #work(): Promise<Ending> {
    for (;;) {
      const steering = this.#steering.splice(0);
      for (const { text } of steering) this.hear([{ text }]);
      const answer = (await this.#mayCall()) ? await this.#callModel() : undefined;
      for (const { taken } of steering) taken();
      if (!answer) return "end_turn";
      await this.#hook("PostInvocation", {});
      if (answer.reason === "MAX_TOKENS") return "max_tokens";
      if (answer.reason !== "STOP") return "refusal";
      const calls = answer.parts.flatMap(({ functionCall }) => functionCall ?? []);
      if (calls.length > 0) await this.#carryOut(calls as FunctionCall[]);
      const isDone = calls.length === 0 || calls.some(({ name }) => name === "finish");
      if (isDone && this.#steering.length === 0) return "end_turn";
    }
  }

  /** The program can forbid the call, or add to what the model reads. */
  async #mayCall(): Promise<boolean> {
    const answers = await this.#hook("PreInvocation", { initialNumSteps: this.stored.steps });
    if (answers.some(({ terminationBehavior }) => terminationBehavior === "terminate"))
      return false;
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
    const answer = await callModel(this.#tree, model, body, (update) => this.#tell(update));
    if (!answer) return undefined;
    for (const [name, count] of Object.entries(answer.usage)) {
      this.usage[name as keyof Usage] += count;
    }
    for (const { functionCall } of answer.parts) if (functionCall) functionCall.id ??= randomUUID();
    if (answer.parts.length > 0) this.stored.history.push({ role: "model", parts: answer.parts });
    const text = answer.parts.map((part) => part.text ?? "").join("");
    if (text) this.result = text;
    this.#endStep(this.stored.steps, "PLANNER_RESPONSE", text);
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
      tell: (update) => this.#tell(update),
      run: (call, tool) => this.#run(call, tool),
    };
    const run = async (call: FunctionCall, index: number): Promise<Part> => {
      const response = await carryOut(caller, call, first + index);
      const { id, name } = call;
      const [[status, output]] = Object.entries(response) as [[string, unknown]];
      const text = typeof output === "string" ? output : JSON.stringify(output);
      this.#endStep(first + index, name.toUpperCase(), text, status === "error" ? "ERROR" : "DONE");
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
    const { output } = await work;
    this.#news.push(`What you started in the background has ended: ${JSON.stringify(output)}`);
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

  #tell(update: Record<string, unknown>): void {
    if (this.isQuiet) return;
    this.#tree.wire.notify("session/update", { sessionId: this.stored.id, update });
  }

  #hook(event: HookEvent, input: Record<string, unknown>): Promise<HookAnswer[]> {
    const { home, roots, signal } = this.#tree;
    const common = {
      conversationId: this.stored.id,
      transcriptPath: transcriptOf(home, this.stored.id),
      workspacePaths: roots,
      modelName: this.stored.options.model,
    };
    return runHooks(home, event, { ...common, ...input }, signal);
  }

  #endStep(index: number, type: string, content: string, status = "DONE"): void {
    const source = type === "USER_INPUT" ? "USER_EXPLICIT" : "MODEL";
    const { id, options } = this.stored;
    const row = { step_index: index, type, status, content, source, model: options.model };
    writeTranscript(this.#tree.home, id, row as Parameters<typeof writeTranscript>[2]);
  }
}
