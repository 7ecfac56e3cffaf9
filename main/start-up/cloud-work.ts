import type { BridgeDesktopTurnStart } from "@zundra/protocol/bridge";
import { type ChatAttachment, chatAttachmentSchema } from "@zundra/protocol/records/attachment";
import { systemClock } from "@zundra/system/clock";
import * as z from "zod/mini";
import { LinkedSubscription } from "../bridge/subscription/linked-subscription.ts";
import { DesktopLocalTurns } from "../bridge/turns/local-turns.ts";
import { CloudPeers } from "../cloud/peer-mail.ts";
import type { BridgeStart } from "./bridge-start.ts";

export interface CloudWorkStart extends Pick<
  BridgeStart,
  "home" | "service" | "accounts" | "uploadIdentity" | "forward" | "windows" | "work" | "onProblem"
> {
  /** Where the files of this computer are that a message carries. */
  localFiles: (
    uid: string,
    start: BridgeDesktopTurnStart,
    files: readonly ChatAttachment[],
  ) => readonly ChatAttachment[];
}

/** Makes what has this computer work for an account's chats in the cloud. */
export function makeCloudWork(options: CloudWorkStart) {
  const { home, service, accounts, uploadIdentity, forward, windows, work, onProblem } = options;
  const { origin = "", blobHostSuffix = "" } = service ?? {};
  const { identity, account } = accounts;
  const { subscription, tools } = work.workbench;
  const placeOf = (uid: string) => ({
    home,
    uid,
    origin,
    blobHostSuffix,
    peers: new CloudPeers(uploadIdentity(uid), forward),
  });
  return {
    /** The Google AI plan that is connected here; nothing where none can be. */
    subscription: (uid: string): LinkedSubscription | undefined => {
      if (!subscription || !origin) return undefined;
      const { account: googleAccount, client } = subscription;
      return new LinkedSubscription({ ...placeOf(uid), account: googleAccount, client, tools });
    },
    /** The agents of this computer. They begin after `earlier`. */
    localTurns: (uid: string, earlier: Promise<void>) =>
      new DesktopLocalTurns({
        ...placeOf(uid),
        earlier,
        authorize: () => account() === uid && identity.hasActiveSession,
        createRuntime: work.createDeviceRuntime,
        createInference: subscription && ((root) => subscription.createInference(root)),
        localFiles(start) {
          const files = z.array(chatAttachmentSchema).parse(start.localAttachments ?? []);
          return files.length > 0 ? options.localFiles(uid, start, files) : [];
        },
        told(chatId, turnId, turn) {
          if (account() !== uid) return;
          const news = { type: "local-turn-updated", uid, chatId, turnId, turn } as const;
          windows.broadcast("workbench:event", news);
        },
        clock: systemClock,
        onProblem,
      }),
  };
}
