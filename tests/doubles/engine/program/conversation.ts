import { randomUUID } from "node:crypto";
import { appendFileSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import {
  saveConversation,
  type StoredConversation,
  transcriptOf,
  writeTranscript,
} from "./conversation-store.ts";
import { type HookAnswer, type HookEvent, runHooks } from "./hooks.ts";
import { stateFolder } from "./home.ts";
import { type Entry, outcomeFields } from "./journal.ts";
import { playBadLuck } from "./luck/moments.ts";
import { unlucky } from "./luck/waiting.ts";
import { type Answer, countTokens, noUsage, type Part, type Usage } from "./model.ts";
import { callModel } from "./model-calls.ts";
import { mediaOf } from "./prompt.ts";
import { askForm } from "./questions.ts";
import { isObject } from "./strict-schema.ts";
import { writeStep } from "./step-database.ts";
import { type Caller, carryOut, comesLate, type FunctionCall, TurnEnded } from "./tool-call.ts";
import { type Arguments, declaration, type ToolResult } from "./tools.ts";
import type { OfferedTool, Tree } from "./tree.ts";

interface Steering {
  text: string;
  taken: () => void;
}

export type Ending = "end_turn" | "cancelled" | "max_tokens" | "refusal";

const contextWindow = 1_048_576;
/** How long the engine takes to write a result down. */
const lateMs = 100;
/** In characters. */
const longestOutput = 8000;

/** One agent at work: the root, with whom the user talks, or a helper. */
export class Conversation {
  readonly stored: StoredConversation;
  readonly usage: Usage = noUsage();
  /** What the agent said last, or gave to `finish`. */
  result: unknown = "";
  /** Its words stand in the transcript alone: it is a helper, or the turn has its answer already. */
  isQuiet: boolean;
  /** Hears of work that begins anew after the end. */
  onAgain: ((again: Promise<void>) => void) | undefined;
  readonly #tree: Tree;
  readonly #isRoot: boolean;
  readonly #entry: Entry;
  readonly #stopped = new AbortController();
  readonly #steering: Steering[] = [];
  /** Helpers and commands that go on after the agent's last word, and what they told when they ended. */
  readonly #background = new Set<Promise<void>>();
  readonly #news: string[] = [];
  #settling: Promise<void> | undefined;
  #runs = 0;

  constructor(
    stored: StoredConversation,
    tree: Tree,
    helper?: { parent: string; spec: Record<string, unknown> },
  ) {
    this.stored = stored;
    this.#tree = { ...tree, signal: AbortSignal.any([tree.signal, this.#stopped.signal]) };
    this.#isRoot = !helper;
    this.isQuiet = !this.#isRoot;
    this.#entry = tree.journal.open(this, helper?.parent, helper?.spec);
  }

  get isSteered(): boolean {
    return this.#steering.length > 0;
  }

  get isIdle(): boolean {
    const isDone = this.#background.size === 0 && this.#news.length === 0 && !this.isSteered;
    // Whoever was stopped reads nothing any more.
    return isDone || this.#tree.signal.aborted;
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

  /** Writes to a helper, which reads it before its next step, or works again. */
  message(text: string): void {
    const { messages, id } = this.#entry;
    const message = { id: randomUUID(), sender: "user", recipient: id, content: text };
    messages.push(message);
    const taken = () => void messages.splice(messages.indexOf(message), 1);
    this.#steering.push({ text, taken });
    this.#tree.journal.tell(id);
    if (!this.#entry.isRunning) this.onAgain?.(this.settle());
  }

  /** Ends the agent with all that it has started. */
  stop(): void {
    this.#entry.wasStopped = true;
    this.#stopped.abort();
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
    this.#entry.isRunning = true;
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
    this.#entry.isRunning = false;
    await this.#hook("Stop", {
      fullyIdle: this.isIdle,
      executionNum: this.#runs,
      terminationReason: ending,
      ...(unlucky("stopsWithError") && { error: "It failed.", terminationReason: "error" }),
    });
    this.#tree.journal.tell(this.stored.id);
    return ending;
  }

  /** Goes on until nothing is left that the agent has started. */
  settle(): Promise<void> {
    this.#settling ??= this.#settleAll().finally(() => (this.#settling = undefined));
    return this.#settling;
  }

  async #settleAll(): Promise<void> {
    while (!this.isIdle && !this.#tree.signal.aborted) {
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
    const toolCalls = answer.parts.flatMap(({ functionCall: call }) =>
      call
        ? [{ id: call.id, name: call.name, argumentsJson: JSON.stringify(call.args ?? {}) }]
        : [],
    );
    const plannerResponse = { response: text, toolCalls };
    this.#tree.journal.write(this.stored.id, this.stored.steps, { state: "DONE", plannerResponse });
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
      run: (call, tool, stepIdx) => this.#run(call, tool, stepIdx),
    };
    const run = async (given: FunctionCall, index: number): Promise<Part> => {
      const { id, name } = given;
      const call = { ...given, args: this.#placed(given.args) };
      this.#writeStep(first + index, name.toUpperCase(), "", "RUNNING");
      const toolCall = { id, name, argumentsJson: JSON.stringify(call.args) };
      const begun = { state: "RUNNING", metadata: { toolCall } };
      this.#tree.journal.write(this.stored.id, first + index, begun);
      const response = await carryOut(caller, call, first + index);
      void this.#record(call, first + index, response);
      if (this.#tree.isLate) this.#shorten(response, first + index);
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

  /** Models get the beginning and the end of a long output, and the file that has all of it. */
  #shorten(response: Record<string, unknown>, index: number): void {
    const { output } = response;
    if (typeof output !== "string" || output.length <= longestOutput) return;
    const folder = join(stateFolder(this.#tree.home), "brain", this.stored.id);
    const file = join(folder, ".system_generated/steps", String(index), "output.txt");
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    writeFileSync(file, unlucky("outputChanges") ? `${output} and more` : output);
    const [head, tail] = [output.slice(0, 500), output.slice(-500)];
    const [all, cut] = [output, output.slice(500, -500)].map((text) => Buffer.byteLength(text));
    response.output =
      "The tool's output was truncated due to being too long. You can find the full output in a file at " +
      `${pathToFileURL(file).href}.\n\nHere is a preview with the middle of the output truncated:\n` +
      `${head}\n<truncated ${cut} of ${all} bytes from the middle of the output>\n${tail}`;
  }

  /** What came of a call is written down where only the engine itself looks. */
  async #record(call: FunctionCall, index: number, response: Record<string, unknown>) {
    const { journal, home, isLate, tools, ending } = this.#tree;
    const { id } = this.stored;
    if (!isLate || journal.tasks.has(`${id}:${index}`)) return;
    const tool = tools.get(call.name);
    const { value = lateMs } = unlucky("lateResult", call.name) ?? {};
    if (tool && comesLate(call.name, tool)) await sleep(Number(value));
    if (ending.aborted) return;
    const error = response.error as string | undefined;
    const isLost = unlucky("noResult", call.name);
    const outcome = isLost ? {} : outcomeFields(call.name, call.args, response.output);
    if (!isLost) writeStep(home, id, { index, call, output: response.output, error });
    const failed = { state: "ERROR", error: { userErrorMessage: error } };
    journal.write(id, index, error === undefined ? { state: "DONE", ...outcome } : failed);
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

  async #run(call: FunctionCall, tool: OfferedTool, stepIdx: number): Promise<ToolResult> {
    const { id, name, args } = call;
    const { roots, signal } = this.#tree;
    const context = { cwd: roots[0]!, signal, results: this.#results };
    if (name === "ask_question") {
      const answers = await askForm(this.#tree, this.stored.id, id, args);
      if (!answers) throw new Error("The user did not answer.");
      return { output: answers };
    }
    if (name === "finish") this.result = args.result;
    const work = async () =>
      name === "invoke_subagent" ? this.#help(args) : await tool.run(args, context);
    if (args.Background !== true) return work();
    if (name === "run_command") {
      this.#keep(this.#tellLater(this.#runTask(args, tool, stepIdx)));
      return { output: "It goes on in the background." };
    }
    this.#keep(this.#tellLater(work()));
    return { output: "It goes on in the background." };
  }

  get #results(): string {
    return join(stateFolder(this.#tree.home), "brain", this.stored.id);
  }

  #keep(later: Promise<void>): void {
    this.#background.add(later);
    void later.finally(() => this.#background.delete(later));
  }

  /** A command that is known by itself, and can be stopped. */
  async #runTask(args: Arguments, tool: OfferedTool, stepIndex: number): Promise<ToolResult> {
    const { journal, signal, home, roots } = this.#tree;
    const { id } = this.stored;
    const taskId = `${id}:${stepIndex}`;
    const log = join(this.#results, ".system_generated/tasks", `task-${stepIndex}.log`);
    mkdirSync(dirname(log), { recursive: true, mode: 0o700 });
    appendFileSync(log, "");
    const stopped = new AbortController();
    const named = { toolName: "run_command", toolSummary: String(args.CommandLine) };
    const logUri = unlucky("strayLog") ? join(home, "stray.log") : log;
    if (logUri !== log) appendFileSync(logUri, "");
    const task = { taskId, ...named, isDaemon: false, stepIndex, logUri };
    journal.tasks.set(taskId, { conversationId: id, task, stop: () => stopped.abort() });
    const details = unlucky("otherTask") ? "another" : taskId;
    journal.write(id, stepIndex, { state: "RUNNING", taskDetails: { id: details } });
    const result = await tool.run(args, {
      cwd: roots[0]!,
      signal: AbortSignal.any([signal, stopped.signal]),
      results: this.#results,
      onOutput: (chunk) => appendFileSync(log, chunk),
    });
    const state = stopped.signal.aborted ? "CANCELED" : "DONE";
    journal.write(id, stepIndex, { state, ...outcomeFields("run_command", args, result.output) });
    return result;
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
    const { Role: role, TypeName: typeName } = args;
    const spec = { role, typeName, model: options.model };
    const helper = new Conversation(stored, this.#tree, { parent: this.stored.id, spec });
    helper.onAgain = (again) =>
      this.#keep(this.#tellLater(again.then(() => ({ output: helper.result }))));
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
