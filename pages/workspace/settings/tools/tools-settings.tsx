import { AgentIcon } from "../../kit/icons/agent-icon.tsx";
import type { IconName } from "../../kit/icons/icon.tsx";
import { SettingsGroup } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import type { WorkspaceApi } from "../../store/workspace-api.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { ToolCompactGrid } from "./tool-compact-grid.tsx";

type Capability = readonly [
  icon: IconName,
  titleKey: string,
  descKey: string,
  /** Without it, it is always there. */
  isThere?: IsThere,
];
type IsThere = ((api: WorkspaceApi) => unknown) | undefined;

const own = (icon: IconName, name: string, isThere?: IsThere): Capability => [
  icon,
  `tools.${name}`,
  `tools.${name}Desc`,
  isThere,
];

const core: readonly Capability[] = [
  ["globe", "models.search", "models.searchDesc"],
  ["image", "models.images", "models.imagesDesc"],
  own("film", "videoAndAudio"),
  own("file", "documentUnderstanding"),
  own("audio", "podcastAndTts"),
  own("pin", "placesAndMaps"),
  own("chart", "dataAndCharts"),
  own("fileDiff", "filesAndCode"),
  own("terminal", "terminal"),
  own("artifacts", "canvasPreview"),
  ["globe", "settings.browserUse", "tools.builtInBrowserDesc", ({ browser }) => browser?.open],
  ["window", "settings.computerUse", "tools.computerUseDesc", ({ computer }) => computer?.status],
  own("clock", "zundra.schedules", ({ schedules }) => schedules?.create),
  own("layers", "subagents"),
  own("question", "questions"),
  own("undo", "checkpoints"),
];

const agents = [
  {
    id: "zundra",
    label: "Zundra",
    capabilities: [
      own("film", "zundra.multimodal"),
      own("sparkle", "zundra.autoThinking"),
      own("branch", "zundra.branchSubagents"),
      own("users", "zundra.matesCloud", ({ workspaceCloud }) => workspaceCloud?.request),
    ],
  },
  {
    id: "codex",
    label: "Codex",
    capabilities: [
      own("listCheck", "codex.taskPlan"),
      own("eye", "codex.reviewAudit"),
      own("shieldCheck", "codex.sandbox"),
      own("user", "codex.nativeAccount"),
    ],
  },
  {
    id: "claude",
    label: "Claude Code",
    capabilities: [
      own("listCheck", "claude.planMode"),
      own("branch", "claude.worktree"),
      own("code", "claude.notebooks"),
      own("terminal", "claude.backgroundTasks"),
    ],
  },
] as const;

/** What the program and each agent can do by themselves. */
export function ToolsSettings() {
  const { t } = useTranslation();
  return (
    <>
      <SettingsGroup note={t("tools.builtInNote")}>
        <Capabilities all={core} />
      </SettingsGroup>
      {agents.map(({ id, label, capabilities }) => (
        <SettingsGroup
          key={id}
          title={
            <span className="tool-agent">
              <AgentIcon agent={id} />
              {label}
            </span>
          }
        >
          <Capabilities all={capabilities} />
        </SettingsGroup>
      ))}
    </>
  );
}

function Capabilities({ all }: { all: readonly Capability[] }) {
  const { store } = useWorkspace();
  const { api = {} } = store;
  const there = all.filter(([, , , isThere]) => !isThere || isThere(api));
  return (
    <ToolCompactGrid
      items={there.map(([icon, titleKey, descKey]) => ({ icon, titleKey, descKey }))}
    />
  );
}
