import { isRecord } from "@zundra/protocol/values";

/** A member of some object in a JSON file that is ours for a while. */
export interface OwnMember {
  name: string;
  /** Text, or an object that holds nothing but members of ours. */
  value: string | Record<string, never>;
  /** What its owner had there. */
  before?: unknown;
}

/** Puts variables into the environment that a settings file gives its app. Fails for a damaged one. */
export function withEnvironment(text: string, variables: Readonly<Record<string, string>>) {
  const settings: unknown = text.trim() === "" ? {} : JSON.parse(text);
  if (!isRecord(settings)) throw new SyntaxError("These settings are no object.");
  const { env = {} } = settings;
  if (!isRecord(env)) throw new SyntaxError("Their environment is no object.");
  const members = Object.entries(variables).flatMap(([name, value]): OwnMember[] =>
    env[name] === value ? [] : [{ name, value, ...(name in env && { before: env[name] }) }],
  );
  if (!("env" in settings)) members.push({ name: "env", value: {} });
  const indent = /^\{\s*?\n([ \t]+)/.exec(text)?.[1] ?? 2;
  const after = JSON.stringify({ ...settings, env: { ...env, ...variables } }, null, indent);
  return { after: `${after}\n`, members };
}

/**
 * Takes members out again, wherever they stand now. Works on the text: everything else stays as it was
 * written, and a file that its owner has left half-written loses them as well.
 */
export function withoutMembers(text: string, members: readonly OwnMember[]): string {
  return members.reduce((rest, { name, value, before }) => {
    const member = `${literal(name)}\\s*:\\s*${literal(value)}`;
    if (before === undefined) return withoutMember(rest, member);
    const old = `${JSON.stringify(name)}: ${JSON.stringify(before)}`;
    return rest.replace(new RegExp(member), () => old);
  }, text);
}

function withoutMember(text: string, member: string): string {
  const last = new RegExp(`,\\s*${member}(?=\\s*(?:[,}]|$))`);
  const first = new RegExp(`${member}\\s*,\\s*`);
  const only = new RegExp(`\\s*${member}\\s*`);
  const place = [last, first, only].find((pattern) => pattern.test(text));
  return place ? text.replace(place, "") : text;
}

/** JSON for a pattern; an empty object may have space in it. */
const literal = (value: unknown) =>
  JSON.stringify(value)
    .replace(/[$()*+.?[\\\]^{|}]/g, "\\$&")
    .replace("\\{\\}", "\\{\\s*\\}");
