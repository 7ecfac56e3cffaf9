import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { readBothStorages, writeBothStorages } from "../remembered.ts";

const keyOf = (uid: string | undefined) => `zundra:assistant-order:${uid ?? "local"}`;

/** The ids in the order that the user gave them. */
export function readAssistantOrder(uid: string | undefined): string[] {
  try {
    const stored: unknown = JSON.parse(readBothStorages(keyOf(uid)));
    const ids = Array.isArray(stored) ? stored : [];
    return ids.filter((id): id is string => typeof id === "string" && id !== "");
  } catch {
    return [];
  }
}

export const writeAssistantOrder = (uid: string | undefined, ids: readonly string[]): void =>
  writeBothStorages(keyOf(uid), JSON.stringify(ids));

export interface ListedAssistant extends Pick<PersonalBot, "id" | "roleKind"> {
  pinned: boolean;
  /** When somebody last said something. */
  time: string;
}

/** Pinned ones first, then as the user ordered them; whoever is new or has just spoken stands above. */
export function inSidebarOrder<Bot extends ListedAssistant>(
  bots: readonly Bot[],
  order: readonly string[],
): Bot[] {
  const places = new Map(order.map((id, place) => [id, place]));
  const placeOf = ({ id }: Bot) => places.get(id) ?? -1;
  const isChief = ({ roleKind }: Bot) => roleKind === "chief-of-staff";
  return bots.toSorted(
    (one, other) =>
      Number(other.pinned) - Number(one.pinned) ||
      placeOf(one) - placeOf(other) ||
      (one.time === other.time ? 0 : one.time < other.time ? 1 : -1) ||
      Number(isChief(other)) - Number(isChief(one)),
  );
}
