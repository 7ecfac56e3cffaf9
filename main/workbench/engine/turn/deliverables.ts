import { join } from "node:path";
import {
  type DeliverableBindings,
  nativeDeliverableName,
  publishWorkspaceDeliverables,
} from "@zundra/gateway/deliverables";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import type { TurnHappening } from "../../contracts/runtime-contract.ts";
import { engineFolders, privateJson, writePrivateJson } from "../home/private-files.ts";
import type { EngineSession } from "../session/engine-session.ts";
import type { TextStream } from "./text-stream.ts";

export interface DeliverablesOptions {
  session: Pick<EngineSession, "home" | "cwd" | "id">;
  text: Pick<TextStream, "add">;
  tell: (happening: TurnHappening) => void;
  onFailure: (message: string) => void;
}

/**
 * Files that the agent has made in a folder of its own, and that the user is to find in theirs. While there are any,
 * what the agent says is held back: it names them by their new places.
 */
export class Deliverables {
  readonly #options: DeliverablesOptions;
  /** By the agent's own path. */
  readonly #names = new Map<string, string>();
  readonly #items = new Map<string, TurnItem>();
  /** Some have no place yet. */
  #isDue = false;
  #held: { text: string; messageId: unknown }[] = [];
  #bindings: DeliverableBindings | undefined;
  /** The names that the files have got in the working folder. */
  readonly #places = new Map<string, string>();

  constructor(options: DeliverablesOptions) {
    this.#options = options;
  }

  /** A tool has finished with files. */
  hear(item: TurnItem): void {
    if (item.type !== "fileChange" || item.status !== "completed" || item.server) return;
    for (const { path, kind } of item.changes ?? []) {
      const name = nameOf(this.#options.session, path);
      if (name === undefined) continue;
      if (kind === "delete") {
        this.#names.delete(path);
        continue;
      }
      this.#isDue = true;
      this.#names.set(path, name);
      this.#items.set(item.id, item);
    }
  }

  /** Shows what the agent says, or keeps it until its files have their places. */
  say(text: string, messageId: unknown): void {
    if (this.#names.size === 0 && this.#held.length === 0) {
      this.#options.text.add("text", text, messageId);
      return;
    }
    const last = this.#held.at(-1);
    if (last && last.messageId === messageId) last.text += text;
    else this.#held.push({ text, messageId });
  }

  /** The agent has said all for now: its files go to their places, and its words are shown. */
  async publish(): Promise<void> {
    const held = this.#held.splice(0);
    if (held.length === 0 && !this.#isDue) return;
    const texts = held.map(({ text }) => text);
    const messages = this.#names.size > 0 ? await this.#place(texts) : texts;
    this.#isDue = false;
    held.forEach(({ messageId }, index) => {
      this.#options.text.add("text", messages[index] ?? "", messageId);
    });
  }

  /** The text with the new places of the files that it names. */
  async placed(text: string): Promise<string> {
    return this.#names.size > 0 ? ((await this.#place([text]))[0] ?? text) : text;
  }

  /** Shows what is still held, as it is. */
  release(): void {
    if (this.#isDue) this.#showPlaces();
    for (const { text, messageId } of this.#held.splice(0)) {
      this.#options.text.add("text", text, messageId);
    }
  }

  async #place(texts: readonly string[]): Promise<string[]> {
    const { session, onFailure } = this.#options;
    try {
      this.#bindings ??= loadBindings(session.home);
      const bindings = this.#bindings;
      const made = await publishWorkspaceDeliverables(session.cwd, this.#names, texts, bindings);
      if (made.paths.size > 0) {
        await writePrivateJson(fileOf(session.home), { format: 1, entries: bindings });
      }
      for (const [path, name] of made.paths) this.#places.set(path, name);
      if (!made.failed) return made.messages;
    } catch {
      // Told below, in words that name no file of the engine's.
    } finally {
      this.#showPlaces();
    }
    onFailure("Zundra could not save the generated deliverable into the project folder.");
    return [...texts];
  }

  /** Where the files are now: what has no place in the project is still with the agent. */
  #showPlaces(): void {
    const { session, tell } = this.#options;
    for (const item of this.#items.values()) {
      const changes = item.changes?.map((change) => {
        const name = this.#places.get(change.path);
        return name === undefined ? change : { ...change, path: join(session.cwd, name) };
      });
      tell({ type: "item", item: { ...item, ...(changes && { changes }) } });
    }
  }
}

const nameOf = ({ home, id }: DeliverablesOptions["session"], path: string) =>
  nativeDeliverableName(join(home, engineFolders.state), id, path);

/** Where the user will find a file that the agent writes. */
export function placeOf(session: DeliverablesOptions["session"], path: string): string {
  const name = nameOf(session, path);
  return name === undefined ? path : join(session.cwd, name);
}

/** A change of the agent's own files, as one of the project's: there they go when the agent has said all. */
export function withPlaces(item: TurnItem, session: DeliverablesOptions["session"]): TurnItem {
  if (item.type !== "fileChange" || !item.changes) return item;
  const changes = item.changes.map((change) =>
    change.kind === "delete" ? change : { ...change, path: placeOf(session, change.path) },
  );
  return { ...item, changes };
}

const fileOf = (home: string) => join(home, ".zundra-deliverables.json");

function loadBindings(home: string): DeliverableBindings {
  const { format, entries } = privateJson(fileOf(home)) ?? {};
  if (format !== 1 || !isRecord(entries)) return {};
  const known = Object.entries(entries).flatMap(([path, binding]) => {
    const { name, stamp } = isRecord(binding) ? binding : {};
    return typeof name === "string" && typeof stamp === "string" ? [[path, { name, stamp }]] : [];
  });
  return Object.fromEntries(known) as DeliverableBindings;
}
