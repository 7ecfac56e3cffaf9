import type * as z from "zod/mini";
import type { Account } from "../accounts/account.ts";
import type { Chat } from "../chats/chat.ts";
import type { Grant } from "../internal/grants.ts";

type NamesIn<Line extends string> = Line extends `${string}:${infer Name}/${infer Rest}`
  ? Name | NamesIn<Rest>
  : Line extends `${string}:${infer Name}.ics`
    ? Name
    : Line extends `${string}:${infer Name}`
      ? Name
      : never;

export interface Call<Name extends string = string, Body = unknown> {
  account: Account;
  /** Of a grant, which is for one turn of one chat. */
  chat?: Chat | undefined;
  /** With which it was asked. Each device has signed in by itself. */
  token: string;
  /** What stands in the path. */
  ids: Readonly<Record<Name, string>>;
  query: Readonly<Record<string, string | undefined>>;
  body: Body;
}

interface Rules<Name extends string, Body> {
  body?: z.ZodMiniType<Body>;
  /** The members that the query may have. */
  query?: readonly string[];
  /** For what must arrive once: the idempotency key that has to come with it, or "any" for a free one. */
  key?: "any" | ((call: Call<Name, Body>) => string);
  /** What of the body has to be the same when it comes again. */
  same?: (body: Body) => unknown;
  /** Answered without an account's token. */
  open?: boolean;
  /** In MiB, where it isn't 32. */
  limit?: number;
  /** Bodies come compressed, and may be as large as this. */
  unpackedLimit?: number;
  /** Asked with a grant of this kind in place of an account's token. */
  grant?: Grant["kind"];
}

export interface Route extends Rules<string, unknown> {
  line: string;
  method: string;
  path: RegExp;
  answer: (call: Call) => unknown;
}

/**
 * One request that the service takes: "GET /v1/sessions/:chat". What `answer` gives goes out as JSON;
 * nothing makes a 204.
 */
export function route<const Line extends string, Body = undefined>(
  line: Line,
  rules: Rules<NamesIn<Line>, Body>,
  answer: (call: Call<NamesIn<Line>, Body>) => unknown,
): Route {
  const [method = "", path = ""] = line.split(" ");
  const pattern = path.replaceAll(".", "\\.").replace(/:(\w+)/g, "(?<$1>[\\w-]{1,192})");
  return { ...rules, answer, line, method, path: new RegExp(`^${pattern}$`) } as unknown as Route;
}
