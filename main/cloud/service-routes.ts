/**
 * What the program may ask of the workspace service for a page. Accounts, credits, other hosts and this device's
 * own credentials are out of reach.
 */

const segment = "[\\w-]+";
const hex = "[0-9a-f]{32}";
const oneOf = (choices: string) => `(?:${choices.trim().replaceAll(/\s+/g, "|")})`;
const deeper = (most: number) => `(?:/${segment}){0,${most}}`;

const ofAssistant = oneOf(`
  actions briefings calendar connectors contact conversation delegate_to_bot duties gmail
  handoffs inbox memory profile runs triggers voice-ticket`);
const ofWorkspace = oneOf(`
  bootstrap drafts import-history key settings socket-ticket usage voice
  billing(?:/(?:checkout|portal))? storage(?:/billing)?
  github/(?:authorize|repositories|status)
  google-subscription(?:/(?:begin|cancel|finish|pair|poll))?
  extensions${deeper(4)}`);

const routes = oneOf(`
  bots(?:/(?:chief|inbox-handle|mounts|templates(?:/import)?))?
  bots/bot_${hex}(?:/${ofAssistant}${deeper(1)})?
  devices/push-token${deeper(1)}
  devices/(?!\\.{1,2}(?:\\?|$))[\\w.:-]{1,192}
  projects${deeper(2)}
  requests/${segment}/answer
  schedules${deeper(1)}
  sessions${deeper(4)}
  shares(?:/${hex}(?:/fork)?)?
  workspace/${ofWorkspace}`);
const parameter = oneOf(
  "chatId cursor deviceId handle includeArchived onlyEmptyDraft permanent scope",
);

const allowed = new RegExp(`^/v1/${routes}(?:\\?${parameter}=[\\w%.~-]*)?$`);
const managed = /^\/v1\/workspace\/(?:storage|billing|github)(?:\/\w+)?$/;
const started = /\/(?:checkout|portal|authorize)$/;

export const isServiceRoute = (path: string): boolean => path.length <= 2048 && allowed.test(path);

/** What has to do with paying and with GitHub is asked in one way alone. */
export function isServiceMethod(path: string, method: string): boolean {
  return !managed.test(path) || method === (started.test(path) ? "POST" : "GET");
}
