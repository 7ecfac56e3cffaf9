import type { DraftEntry } from "@zundra/protocol/records/drafts";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";
import type { CloudAccount } from "../facade-context.ts";
import type { Differences } from "./compare-drafts.ts";
import { isOnItsWay, messageOf, sharedEntry, usualConfig } from "./draft-cells.ts";
import { draftsPath, tooLarge } from "./draft-sync.ts";
import type { WindowDrafts } from "./window-drafts.ts";

const limits = { drafts: 128, characters: 64_000, files: 32, bytes: 491_520 };

type Messages = ReadonlyMap<string, string>;

/**
 * For a service that knows drafts only as one list, which whoever writes last replaces. So this window
 * puts its own edits into the list as it finds it, and writes none without an edit.
 */
export class OldDrafts {
  readonly #account: CloudAccount;
  readonly #drafts: WindowDrafts;
  /** What the window had when it looked last. */
  #before: Messages;
  /** Drafts from elsewhere, as they were given to the window. */
  readonly #given = new Map<string, string>();
  /** What was put into the list, as long as no answer has come. */
  #asked: readonly DraftEntry[] = [];

  constructor(account: CloudAccount, drafts: WindowDrafts) {
    this.#account = account;
    this.#drafts = drafts;
    this.#before = this.#messages();
  }

  async sync(): Promise<Differences["toTake"]> {
    const { client, ensureCurrent } = this.#account;
    const answer = await client.request(draftsPath);
    ensureCurrent();
    if (!isRecord(answer) || !answer.entries) {
      throw new Error("Invalid draft synchronization response");
    }
    const listed = listIn(answer.entries);
    const now = this.#messages();
    const texts = new Map(listed.map(({ key, draft, text }) => [key, draft ?? text]));
    const arrived = this.#asked.filter(({ key, draft }) => texts.get(key) === draft);
    const before = new Map([
      ...this.#before,
      ...arrived.map((entry) => [entry.key, messageOf(entry)] as const),
    ]);
    const isEdited = (key: string) =>
      now.get(key) !== before.get(key) && !(now.has(key) && now.get(key) === this.#given.get(key));
    const edited = new Set([...now.keys(), ...before.keys()].filter(isEdited));
    for (const key of edited) this.#given.delete(key);
    const { currentKey, entries } = this.#drafts;
    const others = listed.filter(({ key }) => !edited.has(String(key)));
    if (edited.size > 0) {
      const own = [...entries.values()].filter(({ key }) => edited.has(key) && now.has(key));
      const list = [...others, ...own.map(sharedEntry)];
      this.#asked = own;
      await client.request(draftsPath, "PUT", oldList(currentKey, list));
      ensureCurrent();
    }
    this.#asked = [];
    this.#before = now;
    const taken = [...this.#gone(listed), ...(await this.#toTake(others.flatMap(readOld)))];
    for (const { key, entry } of taken) {
      if (entry) this.#given.set(key, messageOf(entry));
      else this.#given.delete(key);
    }
    return taken;
  }

  /** The draft came from elsewhere, and nobody writes in it here. */
  #isTheirs({ key }: DraftEntry): boolean {
    const { currentKey, entries } = this.#drafts;
    return key !== currentKey && messageOf(entries.get(key)) === this.#given.get(key);
  }

  /** What came from elsewhere, and was sent or deleted there. */
  #gone(listed: readonly ListedDraft[]): Differences["toTake"] {
    const keys = new Set(listed.map(({ key }) => key));
    const gone = [...this.#drafts.entries.values()].filter(
      (entry) => this.#isTheirs(entry) && !keys.has(entry.key),
    );
    return gone.map(({ key }) => ({ key, entry: null }));
  }

  /** What is written here is never replaced, and what was sent is no draft any more. */
  async #toTake(listed: readonly DraftEntry[]): Promise<Differences["toTake"]> {
    const { currentKey, entries } = this.#drafts;
    const taken: Differences["toTake"] = [];
    for (const given of listed) {
      const own = [...entries.values()].find(
        ({ key, selected }) =>
          key === given.key || (selected !== null && selected === given.selected),
      );
      const isOwn = own && messageOf(own) && !this.#isTheirs(own);
      if (isOwn || own?.key === currentKey || own?.draft === given.draft) continue;
      if (await this.#isSent(given)) continue;
      const key = own?.key ?? given.key;
      taken.push({ key, entry: { ...given, key } });
    }
    return taken;
  }

  async #isSent({ selected, draft }: DraftEntry): Promise<boolean> {
    const chat = selected ? await this.#account.client.documents.held(selected) : undefined;
    const said = chat?.turns.at(-1)?.items.find(({ type }) => type === "userMessage");
    return said?.text === draft;
  }

  #messages(): Messages {
    const entries = [...this.#drafts.entries.values()];
    const written = entries.filter((entry) => messageOf(entry) && !isOnItsWay(entry));
    return new Map(written.map((entry) => [entry.key, messageOf(entry)]));
  }
}

interface ListedDraft {
  key?: unknown;
  selected?: unknown;
  draft?: unknown;
  text?: unknown;
  attachments?: unknown;
}

function oldList(currentKey: string, written: readonly ListedDraft[]): object {
  const entries = written.map(({ key, selected = null, draft, text, attachments }) => ({
    key: String(key),
    selected,
    draft: textOf(draft ?? text),
    attachments: Array.isArray(attachments) ? attachments : [],
  }));
  const isTooLarge =
    entries.length > limits.drafts ||
    entries.some(
      ({ draft, attachments }) =>
        draft.length > limits.characters || attachments.length > limits.files,
    );
  const list = { currentKey, entries };
  const bytes = new TextEncoder().encode(JSON.stringify(list)).length;
  if (isTooLarge || bytes > limits.bytes) {
    throw tooLarge("Draft exceeds legacy synchronization limits");
  }
  return list;
}

/** By place, or by the id of their chat. */
const listIn = (entries: unknown): ListedDraft[] =>
  Array.isArray(entries)
    ? recordsIn(entries)
    : Object.entries(entries as object).map(([name, entry]) => ({
        selected: name.includes(":") ? null : name,
        ...(isRecord(entry) ? entry : { text: entry }),
        key: name.includes(":") ? name : `work:${name}`,
      }));

function readOld({ key, selected, draft, text: old }: ListedDraft): DraftEntry[] {
  const text = draft ?? old;
  if (typeof key !== "string" || typeof text !== "string" || !text.trim()) return [];
  return [
    {
      key,
      module: key.startsWith("code:") ? "code" : "work",
      selected: typeof selected === "string" ? selected : null,
      stagedChatId: null,
      projectId: null,
      draft: text,
      attachments: [],
      agent: "zundra",
      config: usualConfig,
    },
  ];
}
