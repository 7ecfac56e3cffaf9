import { isRecord } from "@zundra/protocol/values";
import type { AcpNotification, ZundraAcpConnection } from "../acp/acp-connection.ts";
import { SessionControl } from "../control/session-control.ts";
import type { EngineHost } from "../host.ts";
import type { EnginePermissions, MediaRegistry, SkillSources } from "../home/records.ts";
import type { ProcessProbe } from "../processes/probe.ts";
import type { ToolOutputContext } from "../relay/tool-outputs.ts";
import { hasZundraRuntimeControl } from "../versions.ts";
import type { Inference } from "./inference.ts";
import { isSessionUpdate, SessionFacts } from "./session-facts.ts";
import { SessionOptions } from "./session-options.ts";

type Fields = Record<string, unknown>;

export interface SessionParts {
  connection: ZundraAcpConnection;
  /** An absolute, real path, as all here. */
  home: string;
  /** The working folder first. */
  roots: readonly [string, ...string[]];
  version: string;
  permissions: EnginePermissions;
  media: MediaRegistry;
  skillSources: SkillSources;
  /** The program's own tools are among the session's. */
  hasOwnTools: boolean;
  resolve: EngineHost["resolve"];
  probe: ProcessProbe | undefined;
  /** Absent where a Google account pays. */
  inference?: Inference | undefined;
  /** What has to be given back when the process is gone, in this order. */
  release: () => Promise<void>;
}

const closeMs = 5000;

/** One process of the engine with one of its conversations, for one prompt. */
export class EngineSession {
  readonly connection: ZundraAcpConnection;
  readonly home: string;
  readonly roots: readonly [string, ...string[]];
  readonly version: string;
  readonly permissions: EnginePermissions;
  readonly media: MediaRegistry;
  readonly skillSources: SkillSources;
  readonly hasOwnTools: boolean;
  readonly inference: Inference | undefined;
  /** The engine's own service, for what its protocol doesn't tell. */
  readonly control: SessionControl;
  readonly options: SessionOptions;
  readonly facts: SessionFacts;
  /** What the engine can do. */
  capabilities: Fields = {};
  /** The conversations of the agents that the chat's own has started. */
  helperIds: () => readonly string[] = () => [];
  /** Hears what the engine tells of its work. */
  onUpdate: ((update: Fields) => void) | undefined;
  readonly #release: () => Promise<void>;
  #id: string | undefined;
  #retiring: Promise<void> | undefined;

  constructor({ release, probe, resolve, ...parts }: SessionParts) {
    this.connection = parts.connection;
    this.home = parts.home;
    this.roots = parts.roots;
    this.version = parts.version;
    this.permissions = parts.permissions;
    this.media = parts.media;
    this.skillSources = parts.skillSources;
    this.hasOwnTools = parts.hasOwnTools;
    this.inference = parts.inference;
    this.#release = release;
    this.control = new SessionControl({
      resolve,
      probe,
      version: parts.version,
      pid: () => this.connection.pid,
      sessionId: () => this.id,
      isRunning: () => this.connection.running,
    });
    this.options = new SessionOptions(this.connection);
    this.facts = new SessionFacts(this.options);
  }

  get cwd(): string {
    return this.roots[0];
  }

  /** "" until the engine has named it. */
  get id(): string {
    return this.#id ?? "";
  }

  /** All conversations that the process works on, the chat's own first. */
  get conversationIds(): readonly string[] {
    return [this.id, ...this.helperIds()];
  }

  /** Where whole outputs of tools are written down; nothing for an engine that keeps them in a way of its own. */
  get toolOutputs(): ToolOutputContext | undefined {
    const { home, version, conversationIds } = this;
    const isKnown = this.#id !== undefined && hasZundraRuntimeControl(version);
    return isKnown ? { home, conversationIds } : undefined;
  }

  /** The conversation is ready. */
  open(id: string, options: unknown): void {
    this.#id = id;
    this.options.take(options);
    this.facts.release(id);
  }

  /** Conversations of helpers tell of themselves in another way. */
  hear({ method, params }: AcpNotification): void {
    if (method !== "session/update" || this.#retiring || !isRecord(params)) return;
    if (this.#id === undefined) {
      this.facts.holdBack(params);
      return;
    }
    const { sessionId, update } = params;
    if (sessionId !== this.#id || !isRecord(update)) return;
    if (isSessionUpdate(update)) this.facts.hear(update);
    else this.onUpdate?.(update);
  }

  /** Settles when nothing of the process is left, and all that it used is given back. */
  retire(): Promise<void> {
    this.#retiring ??= this.#retire();
    return this.#retiring;
  }

  async #retire(): Promise<void> {
    const { connection } = this;
    this.control.close();
    if (this.#id !== undefined && connection.running) {
      // So it saves the conversation, and ends its tools.
      const closed = connection.request(
        "session/close",
        { sessionId: this.#id },
        { timeoutMs: closeMs },
      );
      await closed.catch(() => undefined);
    }
    try {
      await connection.stop();
    } finally {
      await this.#release();
    }
  }
}
