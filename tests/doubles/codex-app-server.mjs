#!/usr/bin/env node
/**
 * Stands in for the Codex tool: `codex --version` and `codex app-server`. What a turn does, the user's
 * message says:
 *
 *     run <command>   asks for leave, then pretends to run it
 *     think           reasons for ever, until it is steered or interrupted
 *     fail            ends the turn with an error
 *     crash           ends the tool itself in the middle of the turn
 *
 * Anything else is said back. Whoever holds the line can give the tool orders as well, see `orders`.
 *
 * It imports nothing, so that a copy runs under any name.
 */
const { randomUUID } = process.getBuiltinModule("node:crypto");
const { spawn } = process.getBuiltinModule("node:child_process");
const { closeSync, existsSync, mkdirSync, readFileSync, writeFileSync } =
  process.getBuiltinModule("node:fs");
const path = process.getBuiltinModule("node:path");
const { createInterface } = process.getBuiltinModule("node:readline");

const home = process.env.CODEX_HOME ?? ".";
const signedIn = path.join(home, "auth.json");

const send = (message) => process.stdout.write(`${JSON.stringify(message)}\n`);
const notify = (method, params) => send({ method, params });

const threads = new Map();
const threadFile = (id) => path.join(home, "sessions", `${id}.json`);

function openThread(id, saved) {
  const now = Math.floor(Date.now() / 1000);
  const thread = { id, ...saved, turn: undefined, tokens: 0 };
  threads.set(id, thread);
  const { cwd, model, modelProvider, approvalPolicy } = saved;
  const status = { type: "idle" };
  return {
    thread: { id, sessionId: id, preview: "", createdAt: now, status, ...saved, turns: [] },
    cwd,
    model,
    modelProvider,
    approvalPolicy,
    reasoningEffort: "medium",
  };
}

function threadOf({ threadId }) {
  const thread = threads.get(threadId);
  if (!thread) throw new Error(`thread not found: ${threadId}`);
  return thread;
}

const textOf = (input) => input.map(({ text }) => text ?? "").join("\n");

/** One turn, from its start to the one notification that ends it. */
class Turn {
  id = randomUUID();
  items = [];

  constructor(thread, text) {
    this.thread = thread;
    this.text = text;
    thread.turn = this;
  }

  record(status, error = null) {
    return { id: this.id, items: this.items, itemsView: "full", status, error };
  }

  tell(method, params) {
    notify(method, { threadId: this.thread.id, turnId: this.id, ...params });
  }

  start(item) {
    this.tell("item/started", { item: { id: randomUUID(), ...item }, startedAtMs: Date.now() });
  }

  complete(item) {
    this.items.push(item);
    this.tell("item/completed", { item, completedAtMs: Date.now() });
  }

  async play() {
    notify("turn/started", { threadId: this.thread.id, turn: this.record("inProgress") });
    const [order, ...rest] = this.text.trim().split(" ");
    const act = ["run", "think", "fail", "crash"].includes(order) ? order : "answer";
    await this[act](rest.join(" "));
  }

  answer() {
    this.say(this.text);
    this.end("completed");
  }

  say(text) {
    const item = { type: "agentMessage", id: randomUUID(), text: "", phase: "final_answer" };
    this.start(item);
    for (const delta of text.split(/(?<= )/)) {
      this.tell("item/agentMessage/delta", { itemId: item.id, delta });
    }
    this.complete({ ...item, text });
  }

  async run(script) {
    const { cwd } = this.thread;
    const id = randomUUID();
    const command = `/bin/bash -lc '${script}'`;
    const commandActions = [{ type: "unknown", command: script }];
    const item = { type: "commandExecution", id, command, cwd, commandActions };
    this.start({ ...item, status: "inProgress", aggregatedOutput: null, exitCode: null });
    const { decision } = await ask("item/commandExecution/requestApproval", {
      threadId: this.thread.id,
      turnId: this.id,
      itemId: item.id,
      command,
      cwd,
      kind: "command",
      startedAtMs: Date.now(),
    });
    const allowed = decision === "accept" || decision === "acceptForSession";
    const result = allowed
      ? { status: "completed", aggregatedOutput: `${script}: done\n`, exitCode: 0 }
      : { status: "declined", aggregatedOutput: null, exitCode: null };
    this.complete({ ...item, ...result });
    if (decision !== "cancel") this.say(allowed ? "It ran." : "It was not allowed to run.");
    this.end(decision === "cancel" ? "interrupted" : "completed");
  }

  think() {
    this.start({ type: "reasoning", summary: ["Thinking"], content: [] });
  }

  steer(text) {
    this.say(text);
    this.end("completed");
  }

  fail() {
    const error = { message: "The model is overloaded.", codexErrorInfo: "serverOverloaded" };
    this.tell("error", { error, willRetry: false });
    this.end("failed", error);
  }

  crash() {
    process.exit(1);
  }

  end(status, error) {
    if (this.thread.turn !== this) return;
    this.thread.turn = undefined;
    const last = { totalTokens: 12, inputTokens: 8, outputTokens: 4 };
    this.thread.tokens += last.totalTokens;
    const rest = { cachedInputTokens: 0, cacheWriteInputTokens: 0, reasoningOutputTokens: 0 };
    this.tell("thread/tokenUsage/updated", {
      tokenUsage: {
        total: { ...last, ...rest, totalTokens: this.thread.tokens },
        last: { ...last, ...rest },
        modelContextWindow: 272_000,
      },
    });
    notify("turn/completed", { threadId: this.thread.id, turn: this.record(status, error) });
  }
}

function runningTurn(params) {
  const { turn } = threadOf(params);
  if (!turn) throw new Error("no active turn to steer");
  return turn;
}

const questions = new Map();
/** Everything that came as an answer. */
const answers = [];

/** A request of the tool's own; settles with the answer, or with a refusal as "decline". */
function ask(method, params) {
  const id = questions.size;
  send({ id, method, params });
  return new Promise((resolve) => {
    questions.set(id, resolve);
  });
}

const models = ["gpt-double", "gpt-double-mini"].map((id, index) => ({
  id,
  model: id,
  displayName: id,
  description: "A scripted model",
  hidden: false,
  supportedReasoningEfforts: ["low", "medium", "high"].map((reasoningEffort) => ({
    reasoningEffort,
    description: "",
  })),
  defaultReasoningEffort: "medium",
  inputModalities: ["text", "image"],
  isDefault: index === 0,
}));

const methods = {
  initialize: () => ({ userAgent: "zundra/0.166.0", codexHome: home }),
  "model/list": () => ({ data: models, nextCursor: null }),

  "account/read": () => ({
    account: existsSync(signedIn)
      ? { type: "chatgpt", email: "ada@example.com", planType: "plus" }
      : null,
    requiresOpenaiAuth: true,
  }),
  "account/login/start": () => {
    loginId = randomUUID();
    return { type: "chatgpt", loginId, authUrl: `https://auth.example.com/?login=${loginId}` };
  },
  "account/login/cancel": () => {
    if (!loginId) return { status: "notFound" };
    endLogin({ success: false, error: "Login was not completed" });
    return { status: "canceled" };
  },

  "thread/start": ({ cwd = process.cwd(), model, modelProvider = "openai", approvalPolicy }) => {
    const id = randomUUID();
    const saved = { cwd, model: model ?? models[0].id, modelProvider, approvalPolicy };
    mkdirSync(path.join(home, "sessions"), { recursive: true });
    writeFileSync(threadFile(id), JSON.stringify(saved));
    const opened = openThread(id, saved);
    notify("thread/started", { thread: opened.thread });
    return opened;
  },
  "thread/resume": ({ threadId }) => {
    const file = threadFile(threadId);
    if (!existsSync(file)) throw new Error(`no rollout found for thread id ${threadId}`);
    return openThread(threadId, JSON.parse(readFileSync(file, "utf8")));
  },
  "thread/read": ({ threadId }) => ({ thread: { id: threadId } }),
  "thread/loaded/list": () => ({ data: [...threads.keys()] }),
  "thread/backgroundTerminals/list": () => ({ data: [] }),
  "thread/backgroundTerminals/clean": () => ({}),
  "thread/unsubscribe": ({ threadId }) => ({
    status: threads.delete(threadId) ? "unsubscribed" : "notLoaded",
  }),

  "turn/start": (params) => {
    const turn = new Turn(threadOf(params), textOf(params.input));
    setImmediate(() => void turn.play());
    return { turn: turn.record("inProgress") };
  },
  "turn/steer": (params) => {
    const turn = runningTurn(params);
    if (turn.id !== params.expectedTurnId) throw new Error("expected another active turn");
    setImmediate(() => turn.steer(textOf(params.input)));
    return { turnId: turn.id };
  },
  "turn/interrupt": (params) => {
    const turn = runningTurn(params);
    setImmediate(() => turn.end("interrupted"));
    return {};
  },
};

let loginId;

function endLogin(result) {
  notify("account/login/completed", { loginId, error: null, ...result });
  loginId = undefined;
}

/** What no real tool knows: tests make it misbehave with these. Most get no answer of their own. */
const orders = {
  /** Tells how its own questions were answered. */
  "double/answers": (_params, id) => send({ id, result: answers }),
  /** The user finishes signing in. */
  "double/sign-in": () => {
    writeFileSync(signedIn, JSON.stringify({ tokens: { access_token: "double" } }));
    endLogin({ success: true });
    notify("account/updated", { authMode: "chatgpt", planType: "plus" });
  },
  /** Prints a text as it stands, but for the order's own id: half a line, noise, a late answer. */
  "double/print": ({ text }, id) => process.stdout.write(text.replaceAll("{id}", id)),
  /** Leaves a process that holds the output open. One out of reach has a group and variables of its own. */
  "double/leave-child": ({ outOfReach = false }) => {
    const stdio = ["ignore", "inherit", "inherit"];
    const own = outOfReach && { detached: true, env: { PATH: process.env.PATH } };
    const child = spawn("sleep", ["30"], { stdio, ...own });
    notify("double/child", { pid: child.pid });
  },
  /** Takes no orders any more. */
  "double/go-deaf": () => lines.close(),
  /** Falls silent for good, and goes on living. */
  "double/close-output": () => [1, 2].forEach((output) => closeSync(output)),
  /** The same for what it hears. */
  "double/close-input": (_params, id) => {
    process.stdin.destroy();
    closeSync(0);
    setInterval(() => {}, 1000);
    send({ id, result: null });
  },
  "double/exit": ({ code = 1 }) => process.exit(code),
};

function answer({ id, method, params = {} }) {
  try {
    if (!methods[method]) throw new Error(`unknown method ${method}`);
    send({ id, result: methods[method](params) });
  } catch ({ message }) {
    send({ id, error: { code: -32600, message } });
  }
}

function receive(message) {
  const { id, method, params = {}, result = { decision: "decline" } } = message;
  if (method === undefined) {
    answers.push(message);
    questions.get(id)?.(result);
  } else if (orders[method]) orders[method](params, id);
  else if (id !== undefined) answer(message);
}

let lines;

if (process.argv.includes("--version")) {
  console.log("codex-cli 0.166.0");
} else {
  lines = createInterface({ input: process.stdin });
  lines.on("line", (line) => receive(JSON.parse(line)));
  process.stdin.on("end", () => process.exit(0));
}
