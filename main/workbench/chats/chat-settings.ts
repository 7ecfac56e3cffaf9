import { homedir } from "node:os";
import { chatInProject } from "@zundra/protocol/paths";
import type { ChatChanges } from "@zundra/protocol/records/chat-input";
import type { ChatRecord, ChatSelection } from "@zundra/protocol/records/chat";
import { UserError } from "@zundra/protocol/user-error";
import { textStart } from "@zundra/protocol/values";
import * as z from "zod/mini";
import type { ProjectStore } from "../projects/project-store.ts";
import { applyMarks, checkMarks } from "./chat-marks.ts";
import type { ChatReports } from "./chat-reports.ts";
import type { ChatStore } from "./chat-store.ts";
import { existingFolder } from "./folder-choice.ts";
import {
  type AccountModels,
  type CanLead,
  checkAgent,
  checkCustomAgent,
  checkEffort,
  checkExecutionMode,
  checkPermission,
  checkScope,
  chooseModel,
  defaultModelFor,
} from "./selection-rules.ts";
import { chatSelection, type StagedSelections } from "./staged-selections.ts";

const selectionFields = [
  "agent",
  "model",
  "effort",
  "permission",
  "executionMode",
  "customAgent",
] as const;
const workspaceFields = ["scope", "cwd"] as const;
const maximumTitleLength = 120;

/** What nothing else checks before it is stored. */
const plainChanges = z.object({
  title: z.optional(z.string()),
  model: z.optional(z.string()),
  archived: z.optional(z.boolean()),
});

export interface ChatSettingsOptions {
  store: ChatStore;
  projects: Pick<ProjectStore, "list">;
  reports: ChatReports;
  selections: StagedSelections;
  models: AccountModels;
  canLead: CanLead;
  isBusy: (chatId: string) => boolean;
  /** The user has named the chat: nobody else does any more. */
  titled: (chat: ChatRecord) => void;
  /** The chat's thread must be loaded with its new settings. */
  forgetLoaded: (chatId: string) => void;
  /** The chat works in another folder from now on. */
  folderLeft: () => void;
}

type Workspace = Pick<ChatRecord, "scope" | "cwd">;

/** Changes what a chat is set to, its title and the marks on it: all that is asked for, or nothing. */
export class ChatSettings {
  readonly #options: ChatSettingsOptions;

  constructor(options: ChatSettingsOptions) {
    this.#options = options;
  }

  async update(chatId: string, changes: ChatChanges): Promise<void> {
    const { store, reports, selections, isBusy } = this.#options;
    const chat = await store.open(chatId);
    checkMarks(changes);
    if (!plainChanges.safeParse(changes).success) throw new Error("Invalid chat settings.");
    const wasBusy = isBusy(chatId);
    if (wasBusy && hasAny(changes, workspaceFields))
      throw new UserError("error.stopBeforeSettings");
    if (wasBusy && changes.archived !== undefined) throw new UserError("error.stopBeforeArchive");
    const before = stateOf(chat, store, wasBusy);
    const staged = selections.get(chat);
    const selection = await this.#select({ ...chatSelection(chat), ...staged }, changes);
    const workspace = settleWorkspace(chat, changes);
    if (wasBusy !== isBusy(chatId) || stateOf(chat, store, wasBusy) !== before) {
      throw new Error(
        "The conversation changed while updating its settings. Wait for the current operation, then try again.",
      );
    }

    const hasMoved = workspace.cwd !== chat.cwd || workspace.scope !== chat.scope;
    const marked = applyMarks(chat, changes, new Date().toISOString());
    if (changes.title !== undefined) this.#rename(chat, changes.title);
    if (wasBusy) this.#stage(chat, changes, selection);
    else this.#apply(chat, changes, selection, workspace);
    reports.change(chat, { immediate: true, touch: false, ...(marked && { turn: marked }) });
    if (hasMoved) this.#options.folderLeft();
  }

  async #select(current: ChatSelection, changes: ChatChanges): Promise<ChatSelection> {
    const agent = changes.agent === undefined ? current.agent : checkAgent(changes.agent);
    const isNew = agent !== current.agent;
    if (isNew && agent === "codex" && !changes.model) {
      throw new Error("Choose a Codex model when switching agents.");
    }
    const next: ChatSelection = { ...current, agent };
    const wanted = changes.model ?? (isNew ? defaultModelFor(agent ?? "zundra") : undefined);
    if (wanted !== undefined || changes.effort !== undefined) {
      const model = await chooseModel(
        agent ?? "zundra",
        wanted ?? current.model ?? "",
        this.#options.models,
      );
      next.model = model.id;
      if (changes.effort !== undefined) next.effort = checkEffort(changes.effort, model);
      // An effort that the new model doesn't know gives way to the model's own.
      else if (!model.efforts.includes(next.effort ?? "")) next.effort = model.defaultEffort;
    }
    if (changes.permission !== undefined) next.permission = checkPermission(changes.permission);
    if (changes.executionMode !== undefined) {
      next.executionMode = checkExecutionMode(changes.executionMode);
    }
    if (changes.customAgent) {
      checkCustomAgent(changes.customAgent, agent ?? "zundra", this.#options.canLead);
    }
    if (changes.customAgent !== undefined) next.customAgent = changes.customAgent || undefined;
    return next;
  }

  #rename(chat: ChatRecord, title: string): void {
    chat.title = textStart(title.trim(), maximumTitleLength).trimEnd() || "Untitled chat";
    chat.automaticTitle = false;
    delete chat.generatedTitle;
    this.#options.titled(chat);
  }

  #stage(chat: ChatRecord, changes: ChatChanges, selection: ChatSelection): void {
    if (!hasAny(changes, selectionFields)) return;
    this.#options.selections.stage(chat, selection);
  }

  #apply(
    chat: ChatRecord,
    changes: ChatChanges,
    selection: ChatSelection,
    workspace: Workspace,
  ): void {
    const { selections, forgetLoaded } = this.#options;
    if (hasAny(changes, selectionFields)) {
      selections.stage(chat, selection);
      selections.apply(chat);
    }
    if (hasAny(changes, workspaceFields)) {
      if (workspace.cwd !== chat.cwd) this.#leaveFolder(chat);
      Object.assign(chat, workspace);
      this.#leaveProject(chat);
      forgetLoaded(chat.id);
    }
    if (changes.archived !== undefined) chat.archived = changes.archived;
  }

  /** Our own engine's sessions belong to their folder. */
  #leaveFolder(chat: ChatRecord): void {
    delete chat.agentCommands;
    const kept = Object.entries(chat.agentSessions ?? {}).filter(
      ([key]) => key !== "zundra-acp" && !key.startsWith("zundra-acp-google-"),
    );
    if (chat.agentSessions) chat.agentSessions = Object.fromEntries(kept);
  }

  #leaveProject(chat: ChatRecord): void {
    if (!chat.projectId) return;
    const project = this.#options.projects.list(true).find(({ id }) => id === chat.projectId);
    if (!project || !chatInProject(chat, project)) delete chat.projectId;
  }
}

const hasAny = (changes: ChatChanges, names: readonly (keyof ChatChanges)[]) =>
  names.some((name) => changes[name] !== undefined);

/** What must still be the same after a wait. The items of a busy chat change all the time. */
function stateOf(chat: ChatRecord, store: ChatStore, wasBusy: boolean): string {
  if (wasBusy) return `${chat.turns.length} ${chat.turns.at(-1)?.id}`;
  return String(store.revision(chat.id));
}

function settleWorkspace(chat: ChatRecord, { scope, cwd }: ChatChanges): Workspace {
  const next = scope === undefined ? chat.scope : checkScope(scope);
  if (cwd !== undefined) return { scope: next, cwd: existingFolder(cwd) };
  return { scope: next, cwd: scope === "computer" ? homedir() : chat.cwd };
}
