import type { Environment } from "../network/child-network-env.ts";

/** What pays for models. An agent gets only the key that is meant for it, from its own maker. */
const keys: ReadonlySet<string> = new Set([
  "GEMINI_API_KEY",
  "GOOGLE_API_KEY",
  "OPENAI_API_KEY",
  "ANTHROPIC_API_KEY",
  "ANTHROPIC_AUTH_TOKEN",
  "CLAUDE_CODE_OAUTH_TOKEN",
  "ZUNDRA_KEY",
  "ZUNDRA_SERVER_API_KEY",
]);

/**
 * Git obeys the settings of the repository in which it runs, and some of them name programs that it
 * starts. A foreign repository can bring another one in an ordinary folder, settings and all, so that
 * a harmless `git status` there would run its author's code.
 */
const gitSettings: readonly (readonly [name: string, value: string])[] = [
  ["safe.bareRepository", "explicit"],
  ["core.fsmonitor", "false"],
  // Git would look into repositories that were once a part of this one.
  ["diff.submodule", "short"],
  // Housekeeping has hooks, too, and begins whenever git fetches something.
  ["maintenance.auto", "false"],
];

/**
 * The environment that every agent starts from: this program's, with `extra` over it, without keys.
 * What an agent needs besides, such as a key of its own, is added to the result.
 */
export function agentChildEnvironment(extra: Environment = {}): Environment {
  return withGitSettings(withoutModelKeys({ ...process.env, ...extra }));
}

export const withoutModelKeys = (environment: Environment): Environment =>
  Object.fromEntries(Object.entries(environment).filter(([name]) => !keys.has(name.toUpperCase())));

/** Tells every git that gets the environment to start no foreign programs, and to obey `more` settings. */
export function withGitSettings(
  env: Environment,
  more: readonly (readonly [name: string, value: string])[] = [],
): Environment {
  const settings = [...gitSettings, ...more];
  // The user may have settings there too. Git refuses to work when their count is no number.
  const given = /^\d{1,4}$/.test(env.GIT_CONFIG_COUNT ?? "") ? Number(env.GIT_CONFIG_COUNT) : 0;
  for (const [index, [name, value]] of settings.entries()) {
    env[`GIT_CONFIG_KEY_${given + index}`] = name;
    env[`GIT_CONFIG_VALUE_${given + index}`] = value;
  }
  env.GIT_CONFIG_COUNT = String(given + settings.length);
  return env;
}
