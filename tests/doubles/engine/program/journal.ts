import { EventEmitter } from "node:events";
import type { Conversation } from "./conversation.ts";

type Fields = Record<string, unknown>;

export interface JournalStep extends Fields {
  /** Without its prefix: "RUNNING", "DONE", "ERROR", "CANCELED". */
  state: string;
}

/** A conversation as the language service tells it. */
export interface Entry {
  id: string;
  conversation: Conversation;
  /** Missing for the root. */
  parent?: string;
  spec?: Fields;
  steps: (JournalStep | undefined)[];
  isRunning: boolean;
  wasStopped: boolean;
  /** Messages that it has not read yet. */
  messages: Fields[];
}

export interface BackgroundTask {
  conversationId: string;
  task: { taskId: string; stepIndex: number } & Fields;
  stop: () => void;
}

/** All that the process has done, and what still goes on. */
export class Journal {
  readonly entries = new Map<string, Entry>();
  readonly tasks = new Map<string, BackgroundTask>();
  /** Tells of every change. */
  readonly changes = new EventEmitter<{ change: [conversationId: string] }>().setMaxListeners(0);
  /** Says nothing of what isn't so, as one version does. */
  readonly isSilent: boolean;

  constructor(isSilent: boolean) {
    this.isSilent = isSilent;
  }

  /** Something has changed besides the steps. */
  tell(id: string): void {
    this.changes.emit("change", id);
  }

  open(conversation: Conversation, parent?: string, spec?: Fields): Entry {
    const { id } = conversation.stored;
    const entry: Entry = {
      id,
      conversation,
      ...(parent && { parent }),
      ...(spec && { spec }),
      steps: [],
      isRunning: false,
      wasStopped: false,
      messages: [],
    };
    this.entries.set(id, entry);
    return entry;
  }

  write(id: string, index: number, step: JournalStep): void {
    const { steps } = this.entries.get(id)!;
    steps[index] = { ...steps[index], ...step };
    this.changes.emit("change", id);
  }

  /** Whether the conversation and all that it has started are done. */
  isIdle(id: string): boolean {
    const entry = this.entries.get(id)!;
    const others = [...this.entries.values()].filter(({ parent }) => parent === id);
    return (
      !entry.isRunning && entry.conversation.isIdle && others.every((one) => this.isIdle(one.id))
    );
  }
}

/** What a tool has answered, in the step's own words. */
export function outcomeFields(name: string, args: Fields, output: unknown): Fields {
  const result = (output ?? {}) as Fields;
  if (name === "search_web") return { searchWeb: result };
  if (name === "read_url_content") {
    const webDocument = { text: output, title: "A page", url: args.Url };
    return { readUrlContent: { url: args.Url, resolvedUrl: args.Url, webDocument } };
  }
  if (name === "run_command") {
    const { output: full, exitCode } = result;
    const { CommandLine: commandLine } = args;
    return { runCommand: { commandLine, exitCode, combinedOutput: { full } } };
  }
  if (name === "finish") return { finish: { result: args.result } };
  const isRecord = typeof output === "object" && output !== null;
  return { generic: { result: isRecord ? { resultStruct: output } : { result: output } } };
}
