import { legacyZundra } from "@zundra/protocol/engine-identity";
import { isRecord } from "@zundra/protocol/values";

/** Keys of the program's own: a tool server gets none of them unless the user gives it one. */
const withheld = [
  "GEMINI_API_KEY",
  "GOOGLE_API_KEY",
  "OPENAI_API_KEY",
  "ANTHROPIC_API_KEY",
  "ANTHROPIC_AUTH_TOKEN",
  "CLAUDE_CODE_OAUTH_TOKEN",
  "ZUNDRA_KEY",
  "ZUNDRA_SERVER_API_KEY",
  legacyZundra.keyEnv,
];

const variableName = /^[A-Za-z_][A-Za-z0-9_]*$/;
const headerName = /^[A-Za-z0-9-]+$/;
/** Where a request goes and how long it is, is not for the user to say. */
const ownHeader = /^(?:host|content-length|transfer-encoding|connection)$/i;

/** The variables of a tool server that runs on this computer. Agents add their own environment to it. */
export function mcpEnvironment(given?: unknown): Record<string, string> {
  const blanks = Object.fromEntries(withheld.map((name) => [name, ""]));
  if (given === undefined) return blanks;
  return { ...blanks, ...checked(given, "environment", variableName, /\0/) };
}

/** The headers for a tool server on the web, if there are any. */
export function mcpHeaders(given?: unknown): Record<string, string> | undefined {
  if (given === undefined) return undefined;
  const headers = checked(given, "headers", headerName, /[\r\n\0]/);
  if (Object.keys(headers).some((name) => ownHeader.test(name))) throw invalid("headers");
  return Object.keys(headers).length > 0 ? headers : undefined;
}

function checked(
  given: unknown,
  what: string,
  name: RegExp,
  forbidden: RegExp,
): Record<string, string> {
  if (!isRecord(given)) throw invalid(what);
  const isValid = ([key, value]: [string, unknown]) =>
    name.test(key) && typeof value === "string" && !forbidden.test(value);
  if (!Object.entries(given).every(isValid)) throw invalid(what);
  return given as Record<string, string>;
}

const invalid = (what: string) => new Error(`Invalid registered MCP ${what}.`);
