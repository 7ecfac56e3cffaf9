import { randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { imageModelAliases, imageModelCatalog } from "@zundra/protocol/image-models";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import { replaceFile } from "@zundra/system/replace-file";
import type { EngineHost } from "../host.ts";
import { type RelayOptions, startInference } from "../relay/inference-relay.ts";
import type { Inference } from "../session/inference.ts";
import { terminalEnvironment, terminalHome, writeTerminalSettings } from "./terminal-home.ts";
import {
  checkTerminalInput,
  terminalArguments,
  type TerminalInput,
  type TerminalSource,
} from "./terminal-input.ts";
import { TerminalProcess } from "./terminal-process.ts";

export interface TerminalRuntimeOptions {
  /** The program's own folder. */
  root: string;
  /** The program that gives others a terminal; nothing where it is missing. Asked at each start. */
  helper: () => string | undefined;
  engine: Pick<EngineHost, "resolve" | "probe">;
  /** For sessions that a key pays for. */
  paying: Omit<RelayOptions, "probe"> & { getApiBillingSource?: () => GoogleBilling };
}

export type TerminalEvent = { owner: number; id: string } & (
  /** In base64. */ { type: "data"; data: string } | { type: "exit"; code: number | null }
);

export interface StartedTerminal {
  id: string;
  source: TerminalSource;
  billingSource: GoogleBilling;
  version: string;
}

interface Session {
  id: string;
  owner: number;
  source: TerminalSource;
  slot: string;
  process: TerminalProcess;
  inference: Inference | undefined;
  endTurn?: () => void;
  /** Settles when all that was lent to it is given back. */
  over: Promise<void>;
}

/** A start that goes on. Whoever stops it says so here. */
interface Start {
  owner: number;
  source: TerminalSource;
  slot: string;
  isCancelled: boolean;
  over: Promise<unknown>;
}

const defaultModel = "gemini-3.8-flash";
const offeredModels = [
  defaultModel,
  "gemini-3.7-flash",
  "gemini-3.6-flash",
  "gemini-3.1-pro-preview",
  "gemini-4-argon",
  "gemini-4-carbon",
  "gemini-4-neon",
  "gemini-4-hydrogen",
  ...imageModelCatalog.map(({ id }) => id),
  ...[...imageModelAliases.keys()].filter((id) => id.startsWith("gemini-")),
];
const unavailable = "This terminal session is no longer available.";

/**
 * Runs the engine's own interface for services of the program: in a terminal that no page ever sees, and in a home
 * that only this service has.
 */
export class ZundraTerminalRuntime extends EventEmitter<{ event: [TerminalEvent] }> {
  readonly #options: TerminalRuntimeOptions;
  readonly #sessions = new Map<string, Session>();
  readonly #starts = new Set<Start>();
  readonly #marker: string;

  constructor(options: TerminalRuntimeOptions) {
    super();
    this.#options = options;
    this.#marker = join(options.root, "zundra-terminal-active.json");
  }

  get running(): boolean {
    return this.#sessions.size > 0 || this.#starts.size > 0;
  }

  async start(owner: number, input: TerminalInput): Promise<StartedTerminal> {
    checkTerminalInput(input);
    const { source, profileKey = ":default" } = input;
    const slot = `${source}:${profileKey}`;
    const isTaken = [...this.#sessions.values(), ...this.#starts].some((one) => one.slot === slot);
    if (isTaken || [...this.#starts].some((start) => start.owner === owner)) {
      throw new Error("This Zundra operation is already running.");
    }
    const start: Start = { owner, source, slot, isCancelled: false, over: Promise.resolve() };
    this.#starts.add(start);
    const begun = this.#begin(start, input).finally(() => {
      this.#starts.delete(start);
      this.#mark();
    });
    start.over = begun.catch(() => undefined);
    return begun;
  }

  write(owner: number, id: string, text: string, isBinary = false): void {
    this.#owned(owner, id).process.write(text, isBinary);
  }

  /** The listener has taken so much of the output. */
  acknowledge(owner: number, id: string, bytes: number): void {
    this.#owned(owner, id).process.acknowledge(bytes);
  }

  resize(owner: number, id: string, cols: number, rows: number): void {
    this.#owned(owner, id).process.resize(cols, rows);
  }

  /** Settles when nothing of the session is left. */
  async stop(owner: number, id: string): Promise<void> {
    const session = this.#sessions.get(id);
    if (!session) return;
    if (session.owner !== owner) throw new Error("This terminal belongs to a different window.");
    await this.#end(session);
  }

  stopOwner(owner: number): Promise<void> {
    return this.#stopAll((one) => one.owner === owner);
  }

  stopApi(): Promise<void> {
    return this.#stopAll(({ source }) => source === "google-api");
  }

  stopGoogleAccount(): Promise<void> {
    return this.#stopAll(({ source }) => source === "google-account");
  }

  stopAll(): Promise<void> {
    return this.#stopAll(() => true);
  }

  async #stopAll(isMeant: (one: Pick<Start, "owner" | "source">) => boolean): Promise<void> {
    const starts = [...this.#starts].filter(isMeant);
    for (const start of starts) start.isCancelled = true;
    await Promise.all([...this.#sessions.values()].filter(isMeant).map((one) => this.#end(one)));
    await Promise.all(starts.map(({ over }) => over));
  }

  #owned(owner: number, id: string): Session {
    const session = this.#sessions.get(id);
    if (session?.owner !== owner) throw new Error(unavailable);
    return session;
  }

  async #begin(start: Start, input: TerminalInput): Promise<StartedTerminal> {
    const { root, helper: findHelper, engine, paying } = this.#options;
    const { source, model = defaultModel, prepareProfile } = input;
    const check = () => {
      if (start.isCancelled) throw new Error("Terminal setup was cancelled.");
    };
    this.#mark();
    const program = await engine.resolve();
    const helper = findHelper();
    if (!program || !helper) {
      throw new Error("Set up the Zundra runtime and terminal component before continuing.");
    }
    const { binary, version } = program;
    const home = terminalHome(root, program, input);
    let release: (() => unknown) | undefined;
    let inference: Inference | undefined;
    let session: Session | undefined;
    try {
      release = (await prepareProfile?.(home, version)) ?? undefined;
      await writeTerminalSettings(home, input);
      if (source === "google-api") {
        inference = await startInference({ ...paying, probe: engine.probe });
      }
      check();
      session = this.#open(start, inference, release, {
        helper,
        binary,
        args: terminalArguments(input, model),
        cwd: input.cwd,
        env: terminalEnvironment(home, binary, inference?.env),
      });
      const pid = await session.process.pid();
      if (inference) await this.#bind(session, inference, { pid, binary, model });
      check();
    } catch (error) {
      if (session) await this.#end(session);
      else await giveBack(release, inference);
      throw error;
    }
    const ofKey = paying.getApiBillingSource?.() ?? "google-api";
    const billingSource = source === "google-account" ? "google-subscription" : ofKey;
    return { id: session.id, source, billingSource, version };
  }

  #open(
    { owner, source, slot }: Start,
    inference: Inference | undefined,
    release: (() => unknown) | undefined,
    options: Omit<ConstructorParameters<typeof TerminalProcess>[0], "onOutput">,
  ): Session {
    const id = randomUUID();
    const process = new TerminalProcess({
      ...options,
      onOutput: (chunk) =>
        this.emit("event", { owner, id, type: "data", data: chunk.toString("base64") }),
    });
    const session: Session = {
      id,
      owner,
      source,
      slot,
      process,
      inference,
      over: Promise.resolve(),
    };
    this.#sessions.set(id, session);
    session.over = this.#follow(session, release);
    return session;
  }

  async #follow(session: Session, release: (() => unknown) | undefined): Promise<void> {
    const code = await session.process.ended;
    const { id, owner } = session;
    session.endTurn?.();
    this.#sessions.delete(id);
    this.#mark();
    this.emit("event", { owner, id, type: "exit", code });
    await giveBack(release, session.inference);
  }

  /** The engine may ask for models once it is proved that it is the engine. */
  async #bind(
    session: Session,
    inference: Inference,
    { pid, binary, model }: { pid: number; binary: string; model: string },
  ): Promise<void> {
    await this.#waitForEngine(pid, binary);
    await inference.bindProcess(pid, () => session.process.running);
    session.endTurn = inference.beginTurn({
      model,
      effort: "medium",
      offeredModels,
      executionMode: "default",
      routingPrompt: "",
      routingWirePrompt: "",
    });
  }

  /** The process in the terminal first is what keeps the engine apart, and then becomes the engine. */
  async #waitForEngine(pid: number, binary: string): Promise<void> {
    for (let attempt = 0; attempt < 100; attempt += 1) {
      if (await this.#options.engine.probe?.runs(pid, binary).catch(() => false)) return;
      await sleep(20);
    }
    throw new Error("The terminal did not launch the verified Zundra executable.");
  }

  async #end(session: Session): Promise<void> {
    await session.process.stop().catch(() => undefined);
    await session.over;
  }

  /** Tells other programs that the engine is in use. Somebody else's mark stays. */
  #mark(): void {
    try {
      if (this.running) {
        replaceFile(this.#marker, JSON.stringify({ format: 1, pid: process.pid }));
        return;
      }
      const { pid } = JSON.parse(readFileSync(this.#marker, "utf8")) as { pid?: unknown };
      if (pid === process.pid) rmSync(this.#marker);
    } catch {
      // It is there for others alone.
    }
  }
}

async function giveBack(release: (() => unknown) | undefined, inference: Inference | undefined) {
  try {
    await release?.();
  } catch {
    // The account tells of it at its next use.
  }
  await inference?.close();
}
