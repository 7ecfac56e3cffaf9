import type { MenuRole } from "../desktop-shell.ts";
import type { LayerLabels } from "../in-page/overlay/labels.ts";
import type { KeyChord } from "../in-page/overlay/messages.ts";

type Modifier = Exclude<keyof KeyChord, "key">;

const modifiers: Readonly<Record<string, Modifier>> = {
  ctrl: "control",
  shift: "shift",
  alt: "alt",
  cmd: "meta",
  super: "meta",
};

/** Names that differ from those of `KeyboardEvent.key`. */
const keyNames: Readonly<Record<string, string>> = {
  plus: "+",
  up: "arrowup",
  down: "arrowdown",
  left: "arrowleft",
  right: "arrowright",
};

/** Reads an accelerator such as "CmdOrCtrl+Shift+N". */
export function parseAccelerator(text: string, platform: NodeJS.Platform): KeyChord {
  const chord: KeyChord = { key: "", control: false, shift: false, alt: false, meta: false };
  for (const part of text.toLowerCase().split("+")) {
    if (part === "cmdorctrl") {
      chord[platform === "darwin" ? "meta" : "control"] = true;
    } else if (modifiers[part]) {
      chord[modifiers[part]] = true;
    } else if (part && !chord.key) {
      chord.key = keyNames[part] ?? part;
    } else {
      throw new Error(`"${text}" is not an accelerator.`);
    }
  }
  if (!chord.key) throw new Error(`"${text}" is not an accelerator.`);
  return chord;
}

const macSigns: Readonly<Record<Modifier, string>> = {
  control: "⌃",
  alt: "⌥",
  shift: "⇧",
  meta: "⌘",
};

/** The accelerator as the user reads it in a menu. */
export function describeKeys(
  chord: KeyChord,
  labels: LayerLabels,
  platform: NodeJS.Platform,
): string {
  const pressed = (["control", "alt", "shift", "meta"] as const).filter((name) => chord[name]);
  const key = chord.key.charAt(0).toUpperCase() + chord.key.slice(1);
  if (platform === "darwin") return pressed.map((name) => macSigns[name]).join("") + key;
  const names = { ...labels, meta: labels.super };
  return [...pressed.map((name) => names[name]), key].join("+");
}

/** Keys that the page's browser gives their meaning by itself: they are shown, not taken. */
export const editingRoles: ReadonlySet<MenuRole> = new Set<MenuRole>([
  "undo",
  "redo",
  "cut",
  "copy",
  "paste",
  "paste-and-match-style",
  "delete",
  "select-all",
]);

const roleKeys: Partial<Record<MenuRole, string | { mac?: string; other?: string }>> = {
  hide: { mac: "Cmd+H" },
  "hide-others": { mac: "Cmd+Alt+H" },
  quit: "CmdOrCtrl+Q",
  close: "CmdOrCtrl+W",
  undo: "CmdOrCtrl+Z",
  redo: "CmdOrCtrl+Shift+Z",
  cut: "CmdOrCtrl+X",
  copy: "CmdOrCtrl+C",
  paste: "CmdOrCtrl+V",
  "paste-and-match-style": "CmdOrCtrl+Shift+V",
  "select-all": "CmdOrCtrl+A",
  reload: "CmdOrCtrl+R",
  "force-reload": "CmdOrCtrl+Shift+R",
  "developer-tools": { mac: "Cmd+Alt+I", other: "Ctrl+Shift+I" },
  "reset-zoom": "CmdOrCtrl+0",
  "zoom-in": "CmdOrCtrl+Plus",
  "zoom-out": "CmdOrCtrl+-",
  "full-screen": { mac: "Cmd+Ctrl+F", other: "F11" },
  minimize: "CmdOrCtrl+M",
};

export function roleAccelerator(role: MenuRole, platform: NodeJS.Platform): string | undefined {
  const keys = roleKeys[role];
  if (typeof keys !== "object") return keys;
  return platform === "darwin" ? keys.mac : keys.other;
}
