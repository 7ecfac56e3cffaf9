import { useMenuHost } from "../workspace/kit/menus/menu-host.tsx";
import type { MenuItems, MenuRow } from "../workspace/kit/menus/menu-items.ts";
import { pause } from "./pause.ts";
import { Specimen, Specimens } from "./specimen.tsx";
import { store } from "./store.ts";

const nothing = () => {};

const chatMenu: MenuRow[] = [
  { id: "pin", label: "Pin", icon: "pin", shortcut: "P", action: nothing },
  { id: "rename", label: "Rename", icon: "pencil", action: nothing },
  {
    id: "move",
    label: "Move to project",
    icon: "folder",
    submenu: {
      title: "Move to project",
      items: [
        { id: "zundra", label: "zundra", icon: "folder", checked: true, action: nothing },
        { id: "notes", label: "Notes", icon: "cloud", checked: false, action: nothing },
        {
          id: "more",
          label: "More",
          submenu: { title: "More", items: [{ id: "old", label: "Old ones", action: nothing }] },
        },
      ],
    },
  },
  {
    id: "share",
    label: "Share",
    icon: "share",
    title: "Available when the device is online",
    disabled: true,
  },
  { separator: true },
  {
    id: "fail",
    label: "Fail",
    icon: "alert",
    action: () => Promise.reject(new Error("ENOENT: no such file")),
  },
  {
    id: "stop",
    label: "Stop half-way",
    icon: "stop",
    action: () => Promise.reject(new DOMException("", "AbortError")),
  },
  { id: "delete", label: "Delete", icon: "trash", tone: "danger", action: nothing },
];

const everyRow: MenuRow[] = [
  { heading: "Devices", headingIcon: "laptop", headingStatus: "online" },
  { info: true, icon: "info", label: "Two devices", description: "One is offline", badge: "2" },
  { id: "unseen", label: "Has news", unseenLabel: "New since you were here", action: nothing },
  { id: "dot", label: "Runs", statusDot: "running", statusLabel: "Running", action: nothing },
  { id: "tag", label: "Tagged", statusTag: "Beta", action: nothing },
  { id: "state", label: "Benachrichtigungen", badge: "Wird gerade synchronisiert" },
  { id: "diff", label: "server.ts", filePath: "server.ts", badge: "+120 -8", action: nothing },
  {
    id: "long",
    label: "quarterly-report-final-2026-01.pdf",
    filePath: "a.pdf",
    middleTruncate: true,
    action: nothing,
  },
  { heading: "Elsewhere", headingStatus: "offline", headingStatusLabel: "Offline" },
  {
    id: "source",
    webSource: { url: "https://www.example.org/tides?year=2026", label: "example.org" },
    action: nothing,
  },
  {
    id: "stacked",
    label: "Strict mode",
    description: "Blocks every frame that the page itself didn’t ask for",
    stackedDescription: true,
    checked: true,
    action: nothing,
  },
  { id: "nested", label: "Nested", indent: true, action: nothing },
  { emptyText: "Nothing else here" },
];

const nothingToChoose: MenuRow[] = [
  { info: true, icon: "info", label: "No devices yet" },
  { emptyText: "Nothing to choose" },
];

const projectNames = ["zundra", "Notes", "Website", "Recipes", "Garden", "Letters", "Taxes"];

const projects: MenuRow[] = [
  { heading: "Projects" },
  ...[...projectNames, ...projectNames.map((name) => `${name} 2025`)].map((name, index) => ({
    id: `project:${name}`,
    label: name,
    icon: "folder" as const,
    checked: index === 0,
    action: nothing,
  })),
  { separator: true },
  { id: "project:new", label: "New project", icon: "plus", action: nothing },
  { id: "project:none", label: "No project", icon: "folderOff", checked: false, action: nothing },
];

/** What is chosen in the menus that stay open. */
const chosen = { tab: "files", scope: "chat", effort: "medium", isAuto: false };

function choose(choice: Partial<typeof chosen>) {
  Object.assign(chosen, choice);
  // A change of the workspace is what draws an open menu again.
  store.setNotice(`Chosen: ${Object.values(choice).join()}`);
}

const switcher = (): MenuRow[] => [
  {
    segmented: {
      label: "What to show",
      value: chosen.tab,
      options: [
        { value: "files", label: "Files", count: 3 },
        { value: "changes", label: "Changes", count: 12 },
      ],
      onChange: (tab) => choose({ tab }),
      summary: { added: 120, removed: 8 },
      subfilter: {
        label: "Of what",
        value: chosen.scope,
        options: [
          { value: "chat", label: "Chat" },
          { value: "turn", label: "Last turn" },
        ],
        onChange: (scope) => choose({ scope }),
      },
    },
  },
  ...["report.md", "costs.xlsx", "deck.pptx"].map((name) => ({
    id: name,
    label: `${chosen.tab}/${name}`,
    filePath: name,
    checked: name === "report.md",
    action: nothing,
  })),
];

/** With a delay, in milliseconds, the slider's value follows late. */
const effort = (delay?: number) => (): MenuRow[] => [
  {
    slider: {
      label: "Thinking",
      value: chosen.effort,
      options: ["Low", "Medium", "High", "Highest"].map((label) => ({
        value: label.toLowerCase(),
        label,
      })),
      onChange: async (value) => {
        if (delay) await pause(delay);
        choose({ effort: value });
      },
      autoToggle: {
        checked: chosen.isAuto,
        label: "Automatic",
        tooltip: "Let the model decide",
        onToggle: (isAuto) => choose({ isAuto }),
      },
    },
  },
];

function MenuButton({
  name,
  items,
  className = "",
  above,
  end,
}: {
  name: string;
  items: MenuItems;
  className?: string;
  above?: boolean;
  end?: boolean;
}) {
  const { openMenu } = useMenuHost();
  return (
    <button
      className={`button ${className}`.trimEnd()}
      aria-haspopup="menu"
      aria-expanded="false"
      data-tooltip={`Opens “${name}”`}
      onClick={(event) => openMenu(event.currentTarget, items, above, end)}
    >
      {name}
    </button>
  );
}

export function Menus() {
  const { openMenu } = useMenuHost();
  return (
    <Specimens title="Menus">
      <Specimen name="Kinds">
        <MenuButton name="Chat menu" items={chatMenu} />
        <MenuButton name="Every row" items={everyRow} />
        <MenuButton name="Projects" items={projects} above />
        <MenuButton name="Switcher" className="canvas-switcher-btn" items={switcher} end />
        <MenuButton name="Thinking" items={effort()} />
        <MenuButton name="Thinking slowly" items={effort(120)} />
        <MenuButton name="Empty" items={nothingToChoose} />
      </Specimen>
      <Specimen name="At the pointer">
        <button
          className="button"
          aria-haspopup="menu"
          aria-expanded="false"
          onClick={(event) => openMenu(event.currentTarget, chatMenu)}
          onContextMenu={(event) => {
            event.preventDefault();
            const point = { x: event.clientX, y: event.clientY };
            openMenu(event.currentTarget, chatMenu, false, false, point);
          }}
        >
          Press the other mouse button
        </button>
      </Specimen>
    </Specimens>
  );
}
