import type { DraftEntry } from "@zundra/protocol/records/drafts";
import { belongsToChat, type DraftCell, isOnItsWay, messageOf } from "./draft-cells.ts";

/** The last state of a draft in which this window and the service agreed. */
export interface Agreed {
  /** Of the cell. */
  id: string;
  updatedAt: string;
  message: string;
}

/** By the key of the draft. */
export type AgreedDrafts = Readonly<Record<string, Agreed>>;

interface Compared {
  /** What the window has. */
  drafts: ReadonlyMap<string, DraftEntry>;
  agreed: AgreedDrafts;
  cells: readonly DraftCell[];
  /** The draft that is being written. Nothing changes under the user's hands. */
  currentKey: string;
}

export interface Differences {
  agreed: AgreedDrafts;
  /** What the window has to tell. `entry` is null for a draft that is done with. */
  toTell: { key: string; id?: string; baseUpdatedAt?: string; entry: DraftEntry | null }[];
  /** What others have changed. */
  toTake: { key: string; entry: DraftEntry | null }[];
}

/**
 * Compares a window's drafts with those of the service. Who has changed nothing takes what is new there;
 * who has tells it, and where both have, the service keeps both texts.
 */
export function compareDrafts({ drafts, cells, currentKey, ...before }: Compared): Differences {
  const known = withMoved(before.agreed, drafts);
  const byId = new Map(cells.map((cell) => [cell.id, cell]));
  const chatCells = new Map(
    cells.flatMap((cell) =>
      cell.entry && belongsToChat(cell.entry) ? [[cell.entry.key, cell] as const] : [],
    ),
  );
  const agreed: Record<string, Agreed> = {};
  const toTell: Differences["toTell"] = [];
  const toTake: Differences["toTake"] = [];

  for (const key of new Set([...drafts.keys(), ...Object.keys(known), ...chatCells.keys()])) {
    const draft = drafts.get(key);
    if (draft && isOnItsWay(draft)) continue;
    const last = known[key];
    const cell = (last && byId.get(last.id)) ?? chatCells.get(key);
    const message = messageOf(draft);
    if (message === messageOf(cell?.entry)) {
      if (cell && message) agreed[key] = { id: cell.id, updatedAt: cell.updatedAt, message };
      continue;
    }
    const isChangedHere = message !== (last?.message ?? "");
    const isChangedThere = cell !== undefined && cell.updatedAt !== last?.updatedAt;
    if (isChangedThere && isChangedHere && !message) {
      // Done with here, but somebody else has gone on writing: it is theirs now.
      if (key !== currentKey && chatCells.has(key)) toTake.push({ key, entry: cell.entry });
      continue;
    }
    if (last) agreed[key] = last;
    if (isChangedHere || !cell) {
      toTell.push({
        key,
        ...(cell && { id: cell.id }),
        ...(last && { baseUpdatedAt: last.updatedAt }),
        entry: message && draft ? draft : null,
      });
    } else if (isChangedThere && key !== currentKey) {
      toTake.push({ key, entry: cell.entry && { ...cell.entry, key } });
    }
  }
  return { agreed, toTell, toTake };
}

const isOfNewChat = (key: string) => key.split(":", 2)[1] === "new";

/** A draft that makes room for another one has a new key, and stays the same draft. */
function withMoved(
  agreed: AgreedDrafts,
  drafts: ReadonlyMap<string, DraftEntry>,
): Record<string, Agreed> {
  const isAtHome = ([key, { message }]: [string, Agreed]) =>
    !isOfNewChat(key) || messageOf(drafts.get(key)) === message;
  const all = Object.entries(agreed);
  const known = Object.fromEntries(all.filter(isAtHome));
  const changed: typeof all = [];
  for (const [key, last] of all.filter((each) => !isAtHome(each))) {
    const place = placeOf(last, known, drafts);
    if (place) known[place] = last;
    else changed.push([key, last]);
  }
  for (const [key, last] of changed) known[key] ??= last;
  return known;
}

function placeOf(
  { message }: Agreed,
  known: AgreedDrafts,
  drafts: ReadonlyMap<string, DraftEntry>,
): string | undefined {
  for (const [key, draft] of drafts) {
    const isFree = !known[key] && !isOnItsWay(draft) && !belongsToChat(draft);
    if (isFree && messageOf(draft) === message) return key;
  }
  return undefined;
}
