import { test } from "vitest";
import type { AgentHand, Fate, PageAction } from "./agent-hand.ts";
import type { ProgramDouble } from "./program-double.ts";
import { pageActions } from "./workspace-service/page-actions.ts";
import type { WorkspaceService } from "./workspace-service/workspace-service.ts";

/** Where chats may be kept. For the user it makes no difference. */
export const places = ["this computer", "the cloud"] as const;
export type Place = (typeof places)[number];

/** A test for each of them. */
export const overBoth = test.each(places);

/** Who keeps the chats of a page, in the hands of a test. */
export interface ChatKeeper {
  chats: AgentHand;
  /** The texts that wait until a chat is free. */
  waiting: (chatId: string) => string[];
  next: (action: PageAction, ...fates: Fate[]) => void;
  /** Answers to this wait until the returned function is called. */
  hold: (action: PageAction) => () => void;
}

export function keptByProgram(program: ProgramDouble): ChatKeeper {
  const { chats } = program;
  return {
    chats,
    waiting: (id) => chats.queue.filter(({ chatId }) => chatId === id).map(({ text }) => text),
    next: (action, ...fates) => program.next(channelOf(action), ...fates),
    hold: (action) => program.hold(channelOf(action)),
  };
}

function channelOf(action: PageAction) {
  if (action === "queue") return "queue:add";
  return action === "unqueue" ? "queue:remove" : (`chats:${action}` as const);
}

/** Ada's chats. */
export function keptByService(service: WorkspaceService): ChatKeeper {
  const { chats, queues } = service.account("ada");
  return {
    chats,
    waiting: (chatId) => queues.texts(chatId),
    next: (action, ...fates) => {
      for (const fate of fates) {
        // What the service only misses for a moment would be sent again.
        if (fate === "lost") service.next(action, fate);
        else service.strike({ name: "refuses", at: pageActions[action], value: "422 refused" });
      }
    },
    hold: service.hold,
  };
}
