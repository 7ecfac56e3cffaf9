import type { Translate } from "@zundra/localization/strings";
import type { IconName } from "../../../kit/icons/icon.tsx";
import type { WorkflowMode } from "../../../store/snapshot.ts";
import type { WorkspaceApi } from "../../../store/workspace-api.ts";

/** A command that the composer proposes while one types it. */
export interface SlashCommand {
  id: "plan" | WorkflowMode;
  /** What the next message is for, once it is chosen. The others act at once. */
  workflow?: WorkflowMode;
  aliases?: readonly string[];
  icon: IconName;
  /** Keys of texts. */
  label: string;
  description: string;
}

const slashCommands: readonly SlashCommand[] = [
  {
    id: "plan",
    icon: "listCheck",
    label: "execution.plan",
    description: "execution.planShort",
  },
  {
    id: "side",
    workflow: "side",
    aliases: ["btw"],
    icon: "message",
    label: "workflow.side",
    description: "workflow.sideDesc",
  },
  {
    id: "goal",
    workflow: "goal",
    icon: "rocket",
    label: "workflow.goal",
    description: "workflow.goalDesc",
  },
  {
    id: "schedule",
    workflow: "schedule",
    icon: "clock",
    label: "workflow.schedule",
    description: "workflow.scheduleDesc",
  },
  {
    id: "review",
    icon: "eye",
    label: "chatMenu.review",
    description: "chatMenu.reviewShort",
  },
];

export const slashCommandOf = (mode: SlashCommand["id"]): SlashCommand | undefined =>
  slashCommands.find(({ id }) => id === mode);

/** What follows the "/" when the draft is nothing but the beginning of a command. */
export const slashQueryOf = (draft: string): string | undefined =>
  /^\/([\w-]*)$/.exec(draft)?.[1]?.toLowerCase();

interface Surroundings {
  t: Translate;
  api: WorkspaceApi | undefined;
  /** The agent works. */
  isBusy: boolean;
}

/** Those that fit what was typed, of what can be done now. */
export function slashCommandsFor(
  query: string,
  { t, api, isBusy }: Surroundings,
): readonly SlashCommand[] {
  const isThere: Partial<Record<SlashCommand["id"], boolean>> = {
    side: Boolean(api?.agentTasks?.sideQuestion),
    goal: Boolean(api?.goals?.start),
    schedule: Boolean(api?.schedules?.createText),
    review: !isBusy,
  };
  return slashCommands.filter(({ id, label, aliases = [] }) => {
    const names = [id, t(label).toLowerCase(), ...aliases];
    return isThere[id] !== false && names.some((name) => name.includes(query));
  });
}
