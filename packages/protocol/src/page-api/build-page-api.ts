import type { PageLine } from "./page-line.ts";
import type { PageMembers, Route } from "./page-members.ts";
import type { PageApi } from "./types.ts";

/** Given to the page of every window of the program. */
export const cloudWindowArgument = "--zundra-cloud-workspace";

export const draftNotSaved =
  "Couldn’t auto-save your draft. Keep this window open until you send or copy your message.";

/** Makes the object `zundra` of one page. */
export function buildPageApi(line: PageLine, members: PageMembers): PageApi {
  const plain = plainApi(line, members);
  return frozen({
    ...plain,
    bridgeApiVersion: 1,
    ...(plain.workspaceCloud && { workspaceCloud: workspaceCloud(line, plain.workspaceCloud) }),
    googleAccount: {
      ...plain.googleAccount,
      localSupported: supportsGoogleSubscription(line),
      prewarm: () => plain.googleAccount.prewarm().catch(() => undefined),
    },
    shares: {
      ...plain.shares,
      publish: (chatId, settings, existing) =>
        line.call("chats:share-publish", given([chatId, settings, existing?.id])) as ReturnType<
          PageApi["shares"]["publish"]
        >,
    },
    drafts: {
      ...plain.drafts,
      save: (snapshot) =>
        orElse({ saved: false, error: draftNotSaved }, () => plain.drafts.save(snapshot)),
    },
    chats: {
      ...plain.chats,
      pathForFile: (file) => pathForFile(line, file),
      hasClipboardImage: () =>
        orElse(false, () => line.callBlocking("clipboard:has-image", []) === true),
      image: (chatId, path, imageReadId) =>
        plain.chats.image(chatId, path, imageReadId || undefined),
    },
    notifications: notifications(line, plain.notifications),
  });
}

/** The members as the table has them; those that a page has by itself are missing. */
function plainApi(line: PageLine, members: PageMembers): PageApi {
  const group = (routes: PageMembers["common"]) =>
    Object.fromEntries(Object.entries(routes).map(([name, route]) => [name, member(line, route)]));
  const groups = Object.entries(members.groups).map(
    ([name, routes]) => [name, group(routes)] as const,
  );
  return { ...group(members.common), ...Object.fromEntries(groups) } as unknown as PageApi;
}

type Listener = (...payload: unknown[]) => void;

function member(line: PageLine, { kind, channel }: Route) {
  switch (kind) {
    case "call":
      return (...args: unknown[]) => line.call(channel, given(args));
    case "blocking":
      return (...args: unknown[]) => line.callBlocking(channel, given(args));
    case "post":
      return (...args: unknown[]) => line.post(channel, given(args));
    case "event":
      return (listener: Listener) => line.subscribe(channel, (payload) => listener(payload));
    default:
      return (listener: Listener) => line.subscribe(channel, () => listener());
  }
}

/** The arguments without the absent ones at the end. */
const given = (args: readonly unknown[]) =>
  args.slice(0, args.findLastIndex((value) => value !== undefined) + 1);

function orElse<Value>(fallback: Value, ask: () => Value): Value {
  try {
    return ask();
  } catch {
    return fallback;
  }
}

function workspaceCloud(
  line: PageLine,
  plain: NonNullable<PageApi["workspaceCloud"]>,
): PageApi["workspaceCloud"] {
  return {
    ...plain,
    cloudWindow: line.arguments.includes(cloudWindowArgument),
    openAssistant: (uid, chatId) => plain.openAssistant(uid, chatId, true),
  };
}

/** Only macOS has settings that we can open. */
function notifications(line: PageLine, plain: PageApi["notifications"]): PageApi["notifications"] {
  const { openSettings, ...everywhere } = plain;
  return line.platform === "darwin" && openSettings ? plain : everywhere;
}

/** Where the engine can keep a Google account apart from the user's own. */
function supportsGoogleSubscription({ platform, architecture, environment }: PageLine): boolean {
  const qualified =
    platform === "darwin" ||
    (platform === "win32" && environment["ZUNDRA_WIN32_GOOGLE_SUBSCRIPTION_QUALIFIED"] === "1");
  return qualified && ["", "arm64", "x64"].includes(architecture);
}

function pathForFile(line: PageLine, file: object): string {
  const known = orElse("", () => line.pathForFile(file));
  const own = orElse(undefined, () => (file as { path?: unknown }).path);
  return known || (typeof own === "string" ? own : "");
}

function frozen(api: PageApi): PageApi {
  for (const group of Object.values(api)) Object.freeze(group);
  return Object.freeze(api);
}
