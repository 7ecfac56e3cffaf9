import { join } from "node:path";
import { ChatRemains } from "../chats/chat-remains.ts";
import { ChatReports } from "../chats/chat-reports.ts";
import { ChatSettings } from "../chats/chat-settings.ts";
import { ChatStore } from "../chats/chat-store.ts";
import { ChatTitles } from "../chats/chat-titles.ts";
import { Chats } from "../chats/chats.ts";
import { StagedSelections } from "../chats/staged-selections.ts";
import { TitleRequests } from "../chats/title-requests.ts";
import { recoverZundraSearchResults } from "../engine/history/stored-results.ts";
import { describeRecordedZundraToolOutput } from "../engine/home/recorded-output.ts";
import { zundraResponseError } from "../engine/response-errors.ts";
import { describeRecordedZundraSkillRead } from "../extensions/skill-reads.ts";
import type { Families } from "../workbench.ts";
import type { Family } from "./family.ts";

type Members =
  | "store"
  | "remains"
  | "chats"
  | "settings"
  | "reports"
  | "selections"
  | "titles"
  | "titleRequests"
  | "workspaceDirectory";

/** What can still be told of the engine's work in stored turns. */
const recorded = {
  recoverZundraSearchResults,
  describeRecordedZundraSkillRead,
  describeRecordedZundraToolOutput,
  zundraResponseError,
};

const canLead =
  ({ options, customizations }: Families) =>
  (name: string) =>
    options.ownEngine?.isSupported === true && customizations.primaryAgent(name);

export const chatFamily: Family<Members> = {
  make: {
    workspaceDirectory: ({ options: { root, workspaceDirectory } }) =>
      workspaceDirectory ?? join(root, "workspaces"),
    store: ({ options: { root, onProblem, clock } }) =>
      new ChatStore(root, { recorded, onProblem, clock }),
    remains: ({ options: { root, onProblem } }) => new ChatRemains(root, onProblem),
    selections: ({ options, agents }) =>
      new StagedSelections({
        useZundraRuntime: options.ownEngine?.isSupported,
        forgetLoaded: agents.forgetLoaded,
      }),
    reports: ({ options: { onProblem, clock }, store, emit, selections }) =>
      new ChatReports({
        store,
        emit,
        settle: (chat) => selections.apply(chat),
        shown: (summary) => selections.shown(summary),
        onProblem,
        clock,
      }),
    titleRequests: ({ options, gate, subscription }) =>
      new TitleRequests(options.paying, gate, subscription),
    titles: ({ reports, titleRequests, usageRecorder, agents, emit }) =>
      new ChatTitles({
        reports,
        requests: titleRequests,
        usage: usageRecorder,
        emit,
        rename: (chat) => agents.runtimeFor(chat).rename?.(chat),
      }),
    settings: (all) =>
      new ChatSettings({
        store: all.store,
        projects: all.projectStore,
        reports: all.reports,
        selections: all.selections,
        models: all.agents.models,
        canLead: canLead(all),
        isBusy: all.turns.isBusy,
        titled: all.titles.titled,
        forgetLoaded: all.agents.forgetLoaded,
        folderLeft: () => all.previews.releaseUnscopedProjectPreviews(),
      }),
    chats: (all) =>
      new Chats({
        store: all.store,
        projects: all.projectStore,
        remains: all.remains,
        reports: all.reports,
        selections: all.selections,
        models: all.agents.models,
        canLead: canLead(all),
        emit: all.emit,
        workspaceDirectory: all.workspaceDirectory,
        scheduledTasks: (chatId) => all.schedules.list(chatId).length,
        isBusy: all.turns.isBusy,
        forgetLoaded: all.agents.forgetLoaded,
        retitle: all.titles.retitle,
      }),
  },
  join({ ending, titles, titleRequests }) {
    const stop = () => titles.stop();
    ending.add({
      stop,
      stopInference: stop,
      stopSubscription: async () => titleRequests.abortSubscription(),
    });
  },
};
