import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";
import type { TurnHappening } from "../../contracts/runtime-contract.ts";
import { zundraNotice } from "../../extensions/engine-notices.ts";
import type { SessionOptions } from "./session-options.ts";

type Fields = Record<string, unknown>;

const mostEarly = 32;
const commandName = /^[\w:-]{1,100}$/;
const longestDescription = 2000;
const longestHint = 500;
const longestTitle = 256;

/** Kinds of updates that speak of the session, not of the work on a prompt. */
const kinds: ReadonlySet<unknown> = new Set([
  "available_commands_update",
  "usage_update",
  "session_info_update",
  "config_option_update",
  "notice",
]);

export const isSessionUpdate = ({ sessionUpdate }: Fields): boolean => kinds.has(sessionUpdate);

/**
 * What the engine tells of a session: its commands, its title, how full its memory is. Some of it comes before the
 * session has a name, and before there is a turn that could tell it.
 */
export class SessionFacts {
  readonly #options: SessionOptions;
  #tell: ((happening: TurnHappening) => void) | undefined;
  #early: Fields[] = [];
  #notices: TurnHappening[] = [];
  /** The newest of each kind. */
  readonly #latest = new Map<TurnHappening["type"], TurnHappening>();

  constructor(options: SessionOptions) {
    this.#options = options;
  }

  /** Keeps what comes before it is known which session is ours. */
  holdBack(params: Fields): void {
    const isKept = isRecord(params.update) && isSessionUpdate(params.update);
    if (isKept && this.#early.length < mostEarly) this.#early.push(params);
  }

  /** The session has its name: what was said of it before counts. */
  release(sessionId: string): void {
    for (const { sessionId: id, update } of this.#early.splice(0)) {
      if (id === sessionId && isRecord(update)) this.hear(update);
    }
  }

  hear(update: Fields): void {
    if (update.sessionUpdate === "config_option_update") this.#options.take(update.configOptions);
    const happening = read(update);
    if (!happening) return;
    if (happening.type !== "notice") this.#latest.set(happening.type, happening);
    else if (!this.#tell && this.#notices.length < mostEarly) this.#notices.push(happening);
    this.#tell?.(happening);
  }

  /** From now on a turn tells of it; first it hears what is known already. */
  open(tell: (happening: TurnHappening) => void): void {
    this.#tell = tell;
    const { commands, title, usage } = {
      commands: this.#latest.get("commands"),
      title: this.#latest.get("session-info"),
      usage: this.#latest.get("context-usage"),
    };
    const known = [commands, ...this.#notices.splice(0), title, usage];
    for (const happening of known) if (happening) tell(happening);
  }
}

function read(update: Fields): TurnHappening | undefined {
  const { title, used, size } = update;
  switch (update.sessionUpdate) {
    case "available_commands_update":
      return { type: "commands", commands: readCommands(update.availableCommands) };
    case "session_info_update":
      if (typeof title !== "string") return undefined;
      return { type: "session-info", title: title.slice(0, longestTitle) };
    case "usage_update":
      if (!isCount(used) || !isCount(size) || size === 0) return undefined;
      return { type: "context-usage", contextUsage: { used, size } };
    case "notice":
      if (!textOf(title).trim()) return undefined;
      return { type: "notice", notice: zundraNotice(update) };
    default:
      return undefined;
  }
}

function readCommands(commands: unknown) {
  return recordsIn(commands).flatMap(({ name, description, input }) => {
    if (typeof name !== "string" || !commandName.test(name)) return [];
    const hint = isRecord(input) ? input.hint : undefined;
    return {
      name,
      description: textOf(description).slice(0, longestDescription),
      ...(typeof hint === "string" && { inputHint: hint.slice(0, longestHint) }),
    };
  });
}

export const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 0;
