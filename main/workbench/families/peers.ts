import { PeerLinks } from "../automation/peer-links.ts";
import type { Family } from "./family.ts";

export const peerFamily: Family<"peers"> = {
  make: {
    peers: ({ options, store, reports, requests, turns, steering, queue, events, emit }) =>
      new PeerLinks({
        root: options.root,
        uid: () => options.account.getPeerUid?.(),
        takeCloudMail: options.cloud?.takeMail,
        store,
        reports,
        requests,
        turns,
        steering,
        queue,
        subscribe(listener) {
          events.on("event", listener);
          return () => events.off("event", listener);
        },
        emit,
        onProblem: options.onProblem,
      }),
  },
  join({ turns, peers }) {
    turns.onEnded(peers.turnEnded);
  },
};
