import * as z from "zod/mini";
import { uid } from "./arguments.ts";
import type { BlockingCall, Call, Member, Post } from "./members.ts";
import { common, groups } from "./table.ts";
import type { AskedChannel } from "./types.ts";

type Asked = Call | BlockingCall | Post;

const isAsked = (member: Member): member is Asked =>
  member.kind === "call" || member.kind === "blocking" || member.kind === "post";

const members: Member[] = [common, ...Object.values(groups)].flatMap((group) =>
  Object.values(group),
);
const rows = new Map(members.filter(isAsked).map((row) => [row.channel, row]));

const channelsWhere = (rule: (row: Asked) => boolean): ReadonlySet<string> =>
  new Set([...rows.values()].filter(rule).map(({ channel }) => channel));

/** Calls that need no account, and are answered while the program quits. */
export const PUBLIC_CHANNELS = channelsWhere((row) => row.kind === "call" && row.open === true);

/** Calls for whose end updates wait. */
export const TRACKED_CHANNELS = channelsWhere((row) => row.kind === "call" && row.tracked === true);

/** Calls that are refused when their first argument isn't the account that is signed in. */
export const ACCOUNT_CHANNELS = channelsWhere(
  (row) => row.args[0] === uid && !(row.kind === "call" && row.anyAccount),
);

/** All that pages can ask. */
export const askedChannels = [...rows.keys()] as readonly AskedChannel[];

/** How pages ask on the channel; nothing when they can't. */
export function kindOfCall(channel: string): Asked["kind"] | undefined {
  return rows.get(channel)?.kind;
}

/**
 * The arguments as the handler may trust them; those at the end that a page left out stay out.
 * Throws an `Error` with one sentence when an argument is not what the table says.
 */
export function parseCall(channel: string, args: readonly unknown[]): unknown[] {
  const row = rows.get(channel);
  if (!row) throw new Error(`Pages can't ask for "${channel}".`);
  const clean = row.args.map((argument, index) => {
    const [[name, schema]] = Object.entries(argument) as [[string, z.core.$ZodType]];
    const wrong = `"${channel}" was called without a proper "${name}".`;
    const parsed = z.safeParse(schema, args[index], { error: () => wrong });
    if (parsed.success) return parsed.data;
    throw new Error(parsed.error.issues[0]?.message ?? wrong);
  });
  return clean.slice(0, clean.findLastIndex((value) => value !== undefined) + 1);
}

/** Why an answer is not what the table promises; nothing when it is. For tests and development. */
export function faultOfAnswer(channel: AskedChannel, answer: unknown): string | undefined {
  const row = rows.get(channel);
  if (!row || row.kind === "post") return undefined;
  const { error } = z.safeParse(row.result, answer);
  return error && z.prettifyError(error);
}
