import { cleanLanguage } from "./page-language.ts";

const drive = (name: string) => `https://www.googleapis.com/auth/${name}`;

/** Asked for when nobody says what to ask for. */
export const defaultScopes: readonly string[] = [
  "email",
  "profile",
  drive("drive.file"),
  drive("drive.appdata"),
];

/** What the program asks of the relay, and where it waits for the answer. */
export interface RelayRequest {
  port: number;
  flow: string;
  state: string;
  scopes: readonly string[];
  prompt: "consent" | "select_account";
  loginHint?: string;
  lang?: string;
}

const storageKey = "zundra_desktop_auth_relay";

export function requestFromQuery(query: URLSearchParams): RelayRequest | undefined {
  const scopes = (query.get("scopes") ?? "").split(/\s+/).filter(Boolean);
  return checked({
    port: Number(query.get("port")),
    flow: query.get("flow")?.trim(),
    state: query.get("state")?.trim(),
    scopes,
    prompt: query.get("prompt"),
    loginHint: query.get("login_hint")?.trim(),
    lang: query.get("lang"),
  });
}

/** The tab keeps the request while it is at Google. */
export function storedRequest(storage: Storage): RelayRequest | undefined {
  try {
    return checked(JSON.parse(storage.getItem(storageKey) ?? "") as Record<string, unknown>);
  } catch {
    return undefined;
  }
}

export function storeRequest(storage: Storage, request: RelayRequest): void {
  storage.setItem(storageKey, JSON.stringify(request));
}

export function forgetRequest(storage: Storage): void {
  storage.removeItem(storageKey);
}

/** Forgets the request and all that the identity platform's client has kept in this tab. */
export function forgetSignIn(storage: Storage): void {
  forgetRequest(storage);
  for (let index = storage.length - 1; index >= 0; index -= 1) {
    const key = storage.key(index);
    if (key?.startsWith("firebase:")) storage.removeItem(key);
  }
}

/** The program's own page, which takes the answer. */
export function returnAddress({ port, flow }: RelayRequest): string {
  return `http://localhost:${port}/auth/${flow}/`;
}

function checked(value: Record<string, unknown>): RelayRequest | undefined {
  const { port, flow, state, scopes, prompt, loginHint } = value;
  const isPort = typeof port === "number" && Number.isInteger(port);
  if (!isPort || port < 1024 || port > 65_535 || !isId(flow) || !isId(state)) return undefined;
  const lang = cleanLanguage(value["lang"]);
  return {
    port,
    flow,
    state,
    scopes: Array.isArray(scopes) && scopes.length > 0 ? scopes.map(String) : defaultScopes,
    prompt: prompt === "consent" ? "consent" : "select_account",
    ...(typeof loginHint === "string" && loginHint !== "" ? { loginHint } : {}),
    ...(lang ? { lang } : {}),
  };
}

function isId(value: unknown): value is string {
  return typeof value === "string" && /^[\w-]{16,80}$/.test(value);
}
