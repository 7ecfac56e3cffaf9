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
  const groups = Object.entries(refinements(line, members)).flatMap(([name, refine]) => {
    const group = plain[name as keyof PageApi];
    return group ? [[name, (refine as (group: object) => object)(group as object)] as const] : [];
  });
  return frozen({ ...plain, bridgeApiVersion: 1, ...Object.fromEntries(groups) });
}

/** By group: what its members do beside travelling, and what a page has by itself. */
type Refinements = {
  readonly [Name in keyof PageApi]?: (
    plain: NonNullable<PageApi[Name]>,
  ) => NonNullable<PageApi[Name]>;
};

const refinements = (line: PageLine, { cloudService }: PageMembers): Refinements => ({
  workspaceCloud: (plain) => ({
    ...refined(plain, {
      openAssistant: (uid, chatId) => plain.openAssistant(uid, chatId, true),
    }),
    ...(cloudService && { service: cloudService }),
    cloudWindow: line.arguments.includes(cloudWindowArgument),
  }),
  googleAccount: (plain) => ({
    ...refined(plain, { prewarm: () => plain.prewarm().catch(() => undefined) }),
    // The main process leaves it out where the engine can't hold such an account.
    localSupported: "connect" in plain,
  }),
  shares: (plain) =>
    refined(plain, {
      publish: (chatId, settings, existing) =>
        line.call("chats:share-publish", given([chatId, settings, existing?.id])) as ReturnType<
          typeof plain.publish
        >,
    }),
  drafts: (plain) =>
    refined(plain, {
      save: (changes) => plain.save(changes).catch(() => ({ saved: false, error: draftNotSaved })),
    }),
  chats: (plain) => ({
    ...refined(plain, {
      hasClipboardImage: () => orElse(false, plain.hasClipboardImage),
      image: (chatId, path, imageReadId) => plain.image(chatId, path, imageReadId || undefined),
    }),
    pathForFile: (file) => pathForFile(line, file),
  }),
  notifications: ({ openSettings, ...plain }) =>
    // Only macOS has settings that we can open.
    line.platform === "darwin" && openSettings ? { ...plain, openSettings } : plain,
});

/** The group with some members in another form. Those that it doesn't have stay out. */
function refined<Group extends object>(plain: Group, forms: Partial<Group>): Group {
  const known = Object.entries(forms).filter(([name]) => name in plain);
  return { ...plain, ...Object.fromEntries(known) };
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

function pathForFile(line: PageLine, file: object): string {
  const known = orElse("", () => line.pathForFile(file));
  const own = orElse(undefined, () => (file as { path?: unknown }).path);
  return known || (typeof own === "string" ? own : "");
}

function frozen(api: PageApi): PageApi {
  for (const group of Object.values(api)) Object.freeze(group);
  return Object.freeze(api);
}
