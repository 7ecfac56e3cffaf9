import { isRecord } from "@zundra/protocol/values";

/** A variable that is ours for a while, or the environment itself where there was none. */
export interface OwnMember {
  name: string;
  /** Text, or an object that holds nothing but members of ours. */
  value: string | Record<string, never>;
  /** What its owner had there. */
  before?: unknown;
}

const environment = "env";

/**
 * Puts variables into the environment that a settings file gives its app, and leaves all else as it was
 * written. Fails for a damaged file.
 */
export function withEnvironment(text: string, variables: Readonly<Record<string, string>>) {
  // Some editors begin a file with a mark that `trim` takes for a blank, too.
  const settings: unknown = text.trim() === "" ? {} : JSON.parse(text.trim());
  if (!isRecord(settings)) throw new SyntaxError("These settings are no object.");
  const { [environment]: env = {} } = settings;
  if (!isRecord(env)) throw new SyntaxError("Their environment is no object.");
  const members = Object.entries(variables).flatMap(([name, value]): OwnMember[] =>
    env[name] === value ? [] : [{ name, value, ...(name in env && { before: env[name] }) }],
  );
  let after = text.trim() === "" ? "{}\n" : text;
  if (!(environment in settings)) after = withMember(after, [environment], {});
  // Each is put before the others.
  for (const { name, value } of members.toReversed()) {
    after = withMember(after, [environment, name], value);
  }
  if (!(environment in settings)) members.push({ name: environment, value: {} });
  return { after, members };
}

/**
 * Takes members out again unless somebody has given them another value. Works on the text: everything else
 * stays as it was written, and a file that its owner has left half-written loses them as well.
 */
export function withoutMembers(text: string, members: readonly OwnMember[]): string {
  return members.reduce((rest, { name, value, before }) => {
    const path = typeof value === "string" ? [environment, name] : [name];
    const member = memberAt(rest, path);
    if (!member) return rest;
    const now = rest.slice(member.valueStart, member.end);
    const isOurs = typeof value === "string" ? isText(now, value) : /^\{\s*\}$/.test(now);
    if (!isOurs) return rest;
    if (before === undefined) return withoutPiece(rest, member.start, member.end);
    return rest.slice(0, member.valueStart) + JSON.stringify(before) + rest.slice(member.end);
  }, text);
}

/** There are several ways to write the same text. */
function isText(json: string, text: string): boolean {
  try {
    return JSON.parse(json) === text;
  } catch {
    return false;
  }
}

function withMember(text: string, path: readonly string[], value: unknown): string {
  const json = JSON.stringify(value);
  const old = memberAt(text, path);
  if (old) return text.slice(0, old.valueStart) + json + text.slice(old.end);
  const object = path.length > 1 ? memberAt(text, path.slice(0, -1))!.valueStart : 0;
  const inside = text.indexOf("{", object) + 1;
  const [space] = /^\s*/.exec(text.slice(inside))!;
  const member = `${JSON.stringify(path.at(-1))}: ${json}`;
  const first = inside + space.length;
  if (text[first] === "}") return text.slice(0, inside) + member + text.slice(inside);
  return `${text.slice(0, first)}${member},${space || " "}${text.slice(first)}`;
}

/** Takes a member out with the one comma that it needed. */
function withoutPiece(text: string, start: number, end: number): string {
  const head = text.slice(0, start);
  const tail = text.slice(end);
  const comma = /^\s*,\s*/.exec(tail);
  if (comma) return head + tail.slice(comma[0].length);
  const kept = head.trimEnd();
  return kept.endsWith(",") ? kept.slice(0, -1) + tail : kept + tail.trimStart();
}

interface Member {
  path: readonly string[];
  start: number;
  valueStart: number;
  end: number;
}

/** Texts may lack their end, and there may be comments. */
const tokens = /"(?:\\.|[^"\\\n])*"?|\/\/.*|\/\*[^]*?\*\/|[{}[\],:]|[^\s"{}[\],:]+/g;

/** Where a member stands; of several with one name the last, which is the one that counts. */
function memberAt(text: string, path: readonly string[]): Member | undefined {
  const wanted = JSON.stringify(path.map((name) => JSON.stringify(name)));
  const found: Member[] = [];
  /** What is open around each place; lists and the whole have no name. */
  const open: (Member | undefined)[] = [];
  let last: string | undefined;
  let lastStart = 0;
  let member: Member | undefined;
  for (const { 0: token, index } of text.matchAll(tokens)) {
    if (/^\/[/*]/.test(token)) continue;
    const end = index + token.length;
    if (token === ":" && last?.startsWith('"')) {
      const names = open.slice(1).map((one) => one?.path.at(-1) ?? "");
      member = { path: [...names, last], start: lastStart, valueStart: -1, end: text.length };
      found.push(member);
    } else {
      if (member?.valueStart === -1) member.valueStart = index;
      if ("{[".includes(token)) {
        open.push(member);
        member = undefined;
      } else if ("}]".includes(token)) {
        const closed = open.pop();
        if (closed) closed.end = end;
        member = undefined;
      } else if (member) {
        member.end = end;
        member = undefined;
      }
    }
    [last, lastStart] = [token, index];
  }
  return found.findLast((one) => JSON.stringify(one.path) === wanted);
}
