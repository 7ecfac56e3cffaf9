import { askedChannels, kindOfCall, parseCall } from "@zundra/protocol/page-api/calls";
import type { AskedChannel } from "@zundra/protocol/page-api/types";
import { UserError } from "@zundra/protocol/user-error";
import type { Caller, PageCalls } from "@zundra/shell/desktop-shell";
import { isCancellation } from "@zundra/system/limits";
import { tellsEveryFailure } from "../in-background.ts";
import type { PageCaller, PageGuard } from "./guard.ts";
import type { PageOperations } from "./handlers.ts";

type Handler = (page: PageCaller, ...args: unknown[]) => unknown;

/** A page that stands still must go on: these answers stand for every refusal and failure. */
const blockingRefusals: Readonly<Record<string, unknown>> = {
  "clipboard:has-image": false,
  "window:canvas-sync": { resized: false, targetWidth: 0, deltaWidth: 0 },
};

/** Opens the page API for all families of answers, which together must be the whole. */
export function registerPageApi(
  calls: PageCalls,
  guard: PageGuard,
  families: readonly PageOperations[],
): void {
  const unanswered = new Set<AskedChannel>(askedChannels);
  for (const [channel, handler] of families.flatMap((family) => Object.entries(family))) {
    if (!unanswered.delete(channel as AskedChannel)) {
      throw new Error(`"${channel}" has a handler already.`);
    }
    register(calls, guard, channel, handler as Handler);
  }
  if (unanswered.size > 0) throw new Error(`Nobody answers ${[...unanswered].join(", ")}.`);
}

/** What a page sends is checked here, once. */
function register(calls: PageCalls, guard: PageGuard, channel: string, handler: Handler): void {
  const answer = async (page: PageCaller, args: readonly unknown[]) => {
    guard.checkNamedAccount(channel, args);
    return handler(page, ...parseCall(channel, args));
  };
  const answerTrusted = async (caller: Caller, args: readonly unknown[]) =>
    answer(guard.trustedSender(caller), args);
  const log = (error: unknown) => console.error(`${channel}:`, error);
  switch (kindOfCall(channel)) {
    case "post":
      calls.on(channel, (caller, args) => void answerTrusted(caller, args).catch(log));
      break;
    case "blocking":
      calls.handleBlocking(channel, (caller, args) =>
        answerTrusted(caller, args).catch((error) => {
          log(error);
          return blockingRefusals[channel];
        }),
      );
      break;
    default:
      calls.handle(channel, (caller, args) =>
        guard.admit(channel, caller, (page) =>
          answer(page, args).catch((error: unknown) => {
            if (!isForUserAlone(error)) log(error);
            throw error;
          }),
        ),
      );
  }
}

/** Whether a failure is no more than a sentence for the user, whose page gets it. */
function isForUserAlone(error: unknown): boolean {
  if (isCancellation(error)) return true;
  return !tellsEveryFailure && error instanceof UserError && error.cause === undefined;
}
