import { isRecord } from "@zundra/protocol/values";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { readJsonState } from "@zundra/system/json-state";
import { atomicJson } from "@zundra/system/replace-file";

/** The owner of chats that were made while nobody was signed in. */
export const localUid = "local";

interface Ownership {
  /** The first account that signed in on this device. It takes over what was made before. */
  claimedUid?: string | undefined;
  owners: Map<string, string>;
}

/** `peer-owners.json`: which account each chat belongs to. Entries stay when their chats go. */
export class PeerOwners {
  readonly #path: string;
  #ownership: Ownership;

  constructor(path: string, onProblem: (error: unknown) => void) {
    this.#path = path;
    this.#ownership = readOrBeginAnew(path, onProblem, () => readOwnership(path));
  }

  owns(uid: string, chatId: string): boolean {
    return this.#ownership.owners.get(chatId) === uid;
  }

  /** Notes the account that is signed in. */
  claim(uid: string): void {
    if (this.#ownership.claimedUid || uid === localUid) return;
    this.#save({ ...this.#ownership, claimedUid: uid });
  }

  /** Gives `uid` those of the chats that have no owner yet, or that it takes over. */
  register(uid: string, chatIds: readonly string[]): void {
    this.claim(uid);
    const { claimedUid, owners } = this.#ownership;
    const gained = chatIds.filter((chatId) => {
      const owner = owners.get(chatId);
      return owner === undefined || (owner === localUid && uid === claimedUid);
    });
    if (gained.length === 0) return;
    const added = gained.map((chatId): [string, string] => [chatId, uid]);
    this.#save({ claimedUid, owners: new Map([...owners, ...added]) });
  }

  #save(ownership: Ownership): void {
    const { claimedUid, owners } = ownership;
    atomicJson(this.#path, { version: 1, claimedUid, owners: Object.fromEntries(owners) });
    this.#ownership = ownership;
  }
}

const readOwnership = (path: string) =>
  readJsonState(path, {
    empty: (): Ownership => ({ owners: new Map() }),
    accept: acceptOwnership,
  });

function acceptOwnership(document: unknown): Ownership {
  if (!isRecord(document) || document.version !== 1 || !isRecord(document.owners)) {
    throw new Error("Unknown format.");
  }
  const { claimedUid, owners } = document;
  if ([claimedUid ?? "", ...Object.values(owners)].some((uid) => typeof uid !== "string")) {
    throw new Error("Unknown owner.");
  }
  return {
    claimedUid: claimedUid as string | undefined,
    owners: new Map(Object.entries(owners) as [string, string][]),
  };
}
