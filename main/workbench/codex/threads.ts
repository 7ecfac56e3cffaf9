import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { legacyZundra } from "@zundra/protocol/engine-identity";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { RuntimeTurnInput } from "../contracts/runtime-contract.ts";
import {
  canonicalWorkspacePath,
  threadStart,
  turnPolicy,
} from "../permissions/permission-modes.ts";
import { CodexRpcError } from "./app-server-connection.ts";
import type { CodexTools } from "../contracts/codex-tools.ts";
import { toolNamespace } from "./dynamic-tools.ts";
import type { CodexEngine } from "./engine.ts";

/** A long thread is read from disk, and others may come first. */
const loadingMs = 120_000;
/** Of chats that have nothing to do. */
const mostIdleThreads = 8;

/** The tool only tells its agents that there is a network. */
const ownNetwork =
  "In the sandbox, commands have a network of their own: they reach what they have started themselves, and nobody else does. Start a server that the user is to open with `require_escalated`.";

export interface CodexThreadsOptions {
  engine: CodexEngine;
  tools?: CodexTools | undefined;
  /** Where a worktree's repository lies, which the sandbox would hide otherwise. */
  repositoryFolder?: ((cwd: string) => Promise<string | undefined>) | undefined;
}

export interface OpenThread {
  id: string;
  /** It knows nothing of the chat yet. */
  isNew: boolean;
}

/** What both a thread and its turns are told. */
type Place = Pick<RuntimeTurnInput, "cwd" | "extraDirs" | "model">;
type Rights = Pick<RuntimeTurnInput, "permission" | "scope" | "executionMode" | "readOnly">;
export type ThreadInput = Place & Rights & Pick<RuntimeTurnInput, "chatId" | "sessionId" | "host">;

/** Starts the threads in which chats work, and brings them back after the tool has started anew. */
export class CodexThreads {
  readonly #options: CodexThreadsOptions;
  /** Threads that the running tool knows, by chat; the one that was used last comes last. */
  readonly #loaded = new Map<string, { id: string; start: number }>();

  constructor(options: CodexThreadsOptions) {
    this.#options = options;
  }

  /** Whether the running tool has the thread of the turn's session. */
  isLoaded({ chatId, sessionId }: Pick<ThreadInput, "chatId" | "sessionId">): boolean {
    const loaded = this.#loaded.get(chatId);
    return loaded?.id === sessionId && loaded?.start === this.#options.engine.starts;
  }

  /** The thread of the turn's session, or a new one when there is none, or none any more. */
  async open(input: ThreadInput): Promise<OpenThread> {
    const { chatId, sessionId } = input;
    const { starts } = this.#options.engine;
    const isKnown =
      sessionId !== undefined && (this.isLoaded(input) || (await this.#resume(sessionId, input)));
    const thread = isKnown ? { id: sessionId, isNew: false } : await this.#start(input);
    this.#loaded.delete(chatId);
    this.#loaded.set(chatId, { id: thread.id, start: starts });
    return thread;
  }

  /** Where the turn works, for its thread and for itself. */
  async place({ cwd, extraDirs, model }: Place) {
    const folders = [cwd, ...extraDirs].map(canonicalWorkspacePath);
    return { cwd: folders[0], runtimeWorkspaceRoots: [...new Set(folders)], model };
  }

  /** What only holds for the thread. */
  async #settings(cwd: string) {
    const repository = await this.#options.repositoryFolder?.(cwd);
    // Among the workspace's roots it could be written to, and whoever writes hooks runs programs.
    const filesystem = repository && { [canonicalWorkspacePath(repository)]: "read" };
    const permissions = { "folder-read": { filesystem }, "folder-edit": { filesystem } };
    return { config: { ...projectMarkers(cwd), ...(filesystem && { permissions }) } };
  }

  /** A new thread that knows all that the chat's own knows. */
  async fork(chat: ChatRecord, model: string): Promise<string> {
    const { engine } = this.#options;
    const { cwd = "", permission = "ask", scope = "scratch", executionMode } = chat;
    const { thread } = (await engine.request(
      "thread/fork",
      {
        threadId: chat.threadId,
        ...(await this.place({ cwd, extraDirs: chat.additionalDirectories ?? [], model })),
        ...(await this.#settings(cwd)),
        modelProvider: engine.binding.provider,
        ...turnPolicy({ permission, scope, executionMode }),
        deferGoalContinuation: true,
        excludeTurns: true,
      },
      loadingMs,
    )) as { thread: { id: string } };
    return thread.id;
  }

  /** The next turn brings the thread back, and the tool looks at its settings anew. */
  forget(chatId?: string): void {
    if (chatId === undefined) this.#loaded.clear();
    else this.#loaded.delete(chatId);
  }

  /**
   * Lets go of threads that were not used for long: each keeps the user's tool servers running for itself. A
   * command that an agent left running, such as a server, stays.
   */
  async release(isIdle: (chatId: string) => boolean): Promise<void> {
    for (const [chatId, { id }] of [...this.#loaded].slice(0, -mostIdleThreads)) {
      if (!(await this.#hasCommands(id)) && isIdle(chatId)) await this.#unload(chatId);
    }
  }

  /** Whether a command of any thread still runs. */
  async haveCommands(): Promise<boolean> {
    const { starts } = this.#options.engine;
    for (const { id, start } of this.#loaded.values()) {
      if (start === starts && (await this.#hasCommands(id))) return true;
    }
    return false;
  }

  async #hasCommands(threadId: string): Promise<boolean> {
    const list = this.#options.engine.request("thread/backgroundTerminals/list", { threadId });
    return ((await list) as { data: unknown[] }).data.length > 0;
  }

  /** Ends all that the running tool still does for a chat that is gone, and lets it forget the chat's threads. */
  async end(chatId: string, threadIds: readonly string[]): Promise<void> {
    const { engine } = this.#options;
    const loaded = this.#loaded.get(chatId);
    this.#loaded.delete(chatId);
    if (!engine.rpc.running) return;
    if (loaded) await engine.request("thread/backgroundTerminals/clean", { threadId: loaded.id });
    for (const threadId of threadIds) {
      // Most belong to other agents, or to the other of the two tools.
      await engine.request("thread/delete", { threadId }).catch(() => undefined);
    }
  }

  async #unload(chatId: string): Promise<void> {
    const threadId = this.#loaded.get(chatId)?.id;
    this.#loaded.delete(chatId);
    await this.#options.engine.request("thread/unsubscribe", { threadId });
  }

  async #start(input: ThreadInput): Promise<OpenThread> {
    const { engine } = this.#options;
    const tools = input.host?.tools ?? this.#options.tools;
    const offered = tools?.offered() ?? [];
    const { thread } = (await engine.request(
      "thread/start",
      {
        ...(await this.place(input)),
        ...(await this.#settings(input.cwd)),
        modelProvider: engine.binding.provider,
        ...threadStart(),
        developerInstructions: [ownNetwork, tools?.instructions].filter(Boolean).join("\n\n"),
        dynamicTools: offered.length > 0 ? [toolNamespace(offered, engine.line)] : [],
      },
      loadingMs,
    )) as { thread: { id: string } };
    return { id: thread.id, isNew: true };
  }

  /** Whether the tool still has the thread. */
  async #resume(threadId: string, input: ThreadInput): Promise<boolean> {
    const { engine } = this.#options;
    const { provider } = engine.binding;
    try {
      const { thread } = (await engine.request("thread/read", { threadId })) as {
        thread: { modelProvider?: string };
      };
      const { modelProvider = provider } = thread;
      if (modelProvider !== provider && modelProvider !== legacyZundra.provider) {
        throw new Error(
          "This conversation belongs to another provider; its original engine state was preserved.",
        );
      }
      await engine.request(
        "thread/resume",
        {
          threadId,
          ...(await this.place(input)),
          ...(await this.#settings(input.cwd)),
          modelProvider: provider,
          ...turnPolicy(input),
          excludeTurns: true,
        },
        loadingMs,
      );
      return true;
    } catch (error) {
      if (isLost(error)) return false;
      throw error;
    }
  }
}

/** In a part of a repository, instructions and skills of the whole hold too. */
function projectMarkers(cwd: string) {
  let folder = canonicalWorkspacePath(cwd);
  while (!existsSync(join(folder, ".git"))) {
    if (dirname(folder) === folder) return {};
    folder = dirname(folder);
  }
  return { project_root_markers: [".git"] };
}

/** A copied thread builds on the one that it was copied from, and is lost with it. */
function isLost(error: unknown): boolean {
  if (!(error instanceof CodexRpcError)) return false;
  return /no rollout found|thread not (?:found|loaded)|missing source rollout/i.test(error.message);
}
