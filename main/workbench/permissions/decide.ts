import type { ChatPermission } from "@zundra/protocol/records/choices";
import type { DeedKind } from "@zundra/protocol/records/deeds";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { isWithin } from "../../files/inside.ts";
import { realPathOf, steersPrograms } from "./steering-files.ts";

export type Verdict = "free" | "asks" | "refused";

/** Whether the turn plans, reviews, or was begun to change nothing. */
export const mayOnlyLook = ({ readOnly, executionMode, workflowKind }: TurnRecord): boolean =>
  readOnly === true ||
  executionMode === "plan" ||
  workflowKind === "plan" ||
  workflowKind === "review";

/** What the agent of a turn may do. */
export interface Rights {
  permission: ChatPermission;
  /** The chat's place is the whole computer. */
  isEverywhere: boolean;
  mayOnlyLook: boolean;
  /** Those of the chat. */
  folders: readonly string[];
  /** Whether the user, a search or a page has told the address. */
  isTold: (address: string) => boolean;
}

/** What an agent wants to do, as far as it can tell. */
export interface Deed {
  /** Paths and addresses can make it more: a "read" becomes a "readElsewhere", an "openTold" an "openMadeUp". */
  kind: DeedKind;
  /** Absolute. */
  paths?: readonly string[];
  addresses?: readonly string[];
  /** The agent itself holds these files back, though it may change others beside them. */
  isGuarded?: boolean;
  /** What the user's own rules say of it. Those that forbid something are obeyed before. */
  rule?: "ask" | "allow" | undefined;
  /** One yes is enough for everything of this name in the turn. */
  askedOnceAs?: string;
}

/** Where it is free all the same: in a chat on the whole computer, or in a plan of one with full access. */
type Exception = "everywhere" | "full";
type Cell = Verdict | readonly ["asks", ...Exception[]];

const asksHere = ["asks", "everywhere"] as const;
const asksUnlessFull = ["asks", "full"] as const;

/** By the chat's permission, and for turns that may only look. With full access everything else is free. */
const table: Readonly<Record<DeedKind, Readonly<Record<"ask" | "edit" | "look", Cell>>>> = {
  read: { ask: "free", edit: "free", look: "free" },
  readElsewhere: { ask: asksHere, edit: asksHere, look: ["asks", "everywhere", "full"] },
  change: { ask: "asks", edit: "free", look: "refused" },
  changeElsewhere: { ask: "asks", edit: asksHere, look: "refused" },
  changeStarter: { ask: "asks", edit: "asks", look: "refused" },
  runSandboxed: { ask: "free", edit: "free", look: "free" },
  runReading: { ask: "asks", edit: "asks", look: asksUnlessFull },
  run: { ask: "asks", edit: "asks", look: "refused" },
  runBrought: { ask: "asks", edit: "asks", look: "refused" },
  openTold: { ask: "asks", edit: "free", look: "free" },
  openMadeUp: { ask: "asks", edit: "asks", look: asksUnlessFull },
  toolLook: { ask: "asks", edit: "free", look: "free" },
  toolMake: { ask: "asks", edit: "free", look: "refused" },
  toolAct: { ask: "asks", edit: "asks", look: "refused" },
  writeToChat: { ask: "asks", edit: "asks", look: "refused" },
  useServer: { ask: "asks", edit: "asks", look: "asks" },
};

/** The one place that says what an agent may do unasked, and what not at all. */
export function decide(rights: Rights, deed: Deed): { verdict: Verdict; kind: DeedKind } {
  const kind = kindOf(rights, deed);
  const verdict = ruled(verdictOf(rights, kind), deed.rule);
  return { verdict, kind };
}

function verdictOf({ permission, isEverywhere, mayOnlyLook }: Rights, kind: DeedKind): Verdict {
  if (permission === "full" && !mayOnlyLook) return "free";
  const cell = table[kind][mayOnlyLook || permission === "full" ? "look" : permission];
  if (typeof cell === "string") return cell;
  const holds = { everywhere: isEverywhere, full: permission === "full" };
  const [verdict, ...exceptions] = cell;
  return exceptions.some((exception) => holds[exception]) ? "free" : verdict;
}

function ruled(verdict: Verdict, rule: Deed["rule"]): Verdict {
  if (verdict === "refused" || rule === undefined) return verdict;
  return rule === "ask" ? "asks" : "free";
}

/** All that the deed touches counts. */
function kindOf({ permission, folders, isTold }: Rights, deed: Deed): DeedKind {
  const { kind, paths = [], addresses = [], isGuarded } = deed;
  if (kind === "openTold") {
    return addresses.length > 0 && addresses.every(isTold) ? kind : "openMadeUp";
  }
  if (kind !== "read" && kind !== "change") return kind;
  const places = folders.flatMap((folder) => realPathOf(folder) ?? []);
  // Where nobody says which file is changed, it may be any. So may the target of a link that leads nowhere yet.
  const real = kind === "change" && paths.length === 0 ? [undefined] : paths.map(realPathOf);
  const isNear = (path: string | undefined) =>
    path !== undefined && places.some((folder) => isWithin(folder, path));
  const isElsewhere = !real.every(isNear);
  if (kind === "read") return isElsewhere ? "readElsewhere" : kind;
  if (real.some((path) => path === undefined || steersPrograms(path, places))) {
    return "changeStarter";
  }
  if (isElsewhere) return "changeElsewhere";
  // On "ask" the agent holds back every file, so that says nothing of this one.
  return isGuarded && permission !== "ask" ? "changeStarter" : kind;
}
