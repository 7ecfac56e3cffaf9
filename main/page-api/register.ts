import { draftNotSaved } from "@zundra/protocol/page-api/build-page-api";
import { kindOfCall, parseCall } from "@zundra/protocol/page-api/calls";
import { common, groups } from "@zundra/protocol/page-api/table";
import type { AskedChannel, PageApiHandlers } from "@zundra/protocol/page-api/types";
import type { Caller, PageCalls } from "@zundra/shell/desktop-shell";
import type { PageCaller, PageGuard } from "./guard.ts";

/** What answers the pages: some of the page API table's channels, or all. */
export type Handlers<Channel extends AskedChannel = AskedChannel> = Pick<
  PageApiHandlers<PageCaller>,
  Channel
>;

type Handler = (page: PageCaller, ...args: unknown[]) => unknown;

/** A page that stands still must go on: these answers stand for every refusal and failure. */
const blockingRefusals: Readonly<Record<string, unknown>> = {
  "drafts:save": { saved: false, error: draftNotSaved },
  "clipboard:has-image": false,
  "window:canvas-sync": { resized: false, targetWidth: 0, deltaWidth: 0 },
};

/** The answer to everything that pages know of and nobody serves. */
export const notAvailableYet = async (): Promise<never> => {
  throw new Error("This part of Zundra isn’t available yet.");
};

const askedChannels = [common, ...Object.values(groups)]
  .flatMap((group) => Object.values(group))
  .flatMap((member) => ("channel" in member && kindOfCall(member.channel) ? member.channel : []));

/** Opens every channel of the page API. What a page sends is checked here, once. */
export function registerPageApi(
  calls: PageCalls,
  guard: PageGuard,
  handlers: Partial<Handlers>,
): void {
  for (const channel of new Set(askedChannels)) {
    const handler = (handlers[channel as AskedChannel] ?? notAvailableYet) as Handler;
    const answer = (page: PageCaller, args: readonly unknown[]) =>
      handler(page, ...parseCall(channel, args));
    const answerTrusted = async (caller: Caller, args: readonly unknown[]) =>
      answer(guard.trustedSender(caller), args);
    switch (kindOfCall(channel)) {
      case "post":
        calls.on(channel, (caller, args) => {
          answerTrusted(caller, args).catch((error) => console.error(`${channel}:`, error));
        });
        break;
      case "blocking":
        calls.handleBlocking(channel, (caller, args) =>
          answerTrusted(caller, args).catch(() => blockingRefusals[channel]),
        );
        break;
      default:
        calls.handle(channel, (caller, args) =>
          guard.admit(channel, caller, (page) => answer(page, args)),
        );
    }
  }
}
