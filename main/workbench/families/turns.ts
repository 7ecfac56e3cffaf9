import { join } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { desktopPlatform } from "../../platform/desktop-platform.ts";
import { stepsOf } from "../chats/disk/back-records.ts";
import { CheckpointStore } from "../checkpoints/checkpoint-store.ts";
import { ChatActions } from "../turns/chat-actions.ts";
import { ChatTasks } from "../turns/chat-tasks.ts";
import { Requests } from "../turns/requests.ts";
import { SideQuestions } from "../turns/side-questions.ts";
import { Steering } from "../turns/steering.ts";
import { Turns } from "../turns/turns.ts";
import type { TurnHost } from "../contracts/runtime-contract.ts";
import type { CloudSide } from "../cloud-side.ts";
import type { Families } from "../workbench.ts";
import type { Family } from "./family.ts";

type Members =
  "turns" | "steering" | "requests" | "actions" | "tasks" | "sideQuestions" | "checkpoints";

const hostOf = ({ tools }: Families, { takeMail, instructions }: CloudSide): TurnHost => ({
  tools: {
    ...tools.forCodex,
    get instructions() {
      return [tools.forCodex.instructions, instructions()].filter(Boolean).join("\n\n");
    },
  },
  get rules() {
    return instructions();
  },
  peerBoundary: takeMail,
});

const givenFolders = ({ cwd = "", ...chat }: ChatRecord) => [
  cwd,
  ...(chat.additionalDirectories ?? []),
  ...(chat.inheritedAttachmentRoots ?? []),
];

export const turnFamily: Family<Members> = {
  make: {
    checkpoints: ({ options }) =>
      new CheckpointStore(options.root, {
        cloudFiles: desktopPlatform.cloudFiles,
        onProblem: options.onProblem,
      }),
    requests: ({ options, reports, store, emit }) =>
      new Requests({
        reports,
        foldersOf: (chat) => [
          ...givenFolders(chat),
          join(store.directory, chat.id, "attachments"),
          join(options.root, "artifacts"),
        ],
        emit,
      }),
    turns: (all) =>
      new Turns({
        store: all.store,
        reports: all.reports,
        selections: all.selections,
        checkpoints: all.checkpoints,
        requests: all.requests,
        titles: all.titles,
        usage: all.usageRecorder,
        gate: all.gate,
        agents: all.agents,
        host: all.options.cloud && hostOf(all, all.options.cloud),
        paying: all.options.paying,
        account: all.options.account,
        takeMail: (chat) => all.peers.takeMail(chat),
        itemChanged: (live, item) => all.peers.itemChanged(live, item),
        tools: all.tools,
        files: all.files.attachments,
        extensions: all.extensions,
        artifacts: join(all.options.root, "artifacts"),
        emit: all.emit,
        onProblem: all.options.onProblem,
      }),
    steering: ({ turns, store, reports, queue, emit }) =>
      new Steering({ turns, store, reports, queue, emit }),
    actions: ({ options, turns, store, reports, checkpoints, agents, steering, queue }) =>
      new ChatActions({
        turns,
        store,
        reports,
        checkpoints,
        agents,
        async interrupt(chatId) {
          const { items } = queue.state(chatId);
          await steering.interrupt(chatId);
          // Nothing waits that the user would have to let go on.
          if (items.length === 0) queue.resume(chatId);
        },
        paying: options.paying,
      }),
    tasks: ({ store, agents }) => new ChatTasks({ store, agents }),
    sideQuestions: ({ options, store, agents, gate, titleRequests, usageRecorder, subscription }) =>
      new SideQuestions({
        store,
        agents,
        paying: options.paying,
        gate,
        titles: titleRequests,
        usage: usageRecorder,
        subscription,
      }),
  },
  join({ chats, ending, checkpoints, sideQuestions, store, reports }) {
    void checkpoints.recover(
      ({ chatId, id }) => stepsOf(store.summary(chatId)?.wayBack).includes(id),
      async (chatId, turnId) => {
        if (!store.summary(chatId)) return undefined;
        const chat = await store.open(chatId);
        const turn = chat.turns.find(({ id }) => id === turnId);
        return turn && { turn, save: () => reports.change(chat, { touch: false, turn }) };
      },
    );
    chats.addCompanion({
      forget: (chatId) => checkpoints.discardActiveTurn(chatId),
      refusal: (chatId) =>
        sideQuestions.isRunning(chatId)
          ? "Close the running side question before deleting this chat."
          : undefined,
    });
    ending.add({
      stop: () => sideQuestions.stop(),
      stopInference: () => sideQuestions.stopInference(),
      stopSubscription: () => sideQuestions.stopSubscription(),
    });
  },
};
