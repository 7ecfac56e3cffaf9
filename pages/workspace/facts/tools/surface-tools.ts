import type { IconName } from "../icons/icon-drawings.ts";

/** Tools that work in the browser, in app windows and across the workspace: text key and icon. */
export const surfaceTools = new Map<string, readonly [key: string, icon: IconName]>([
  ["browser_open", ["browserOpen", "globe"]],
  ["browser_snapshot", ["browserSnapshot", "eye"]],
  ["browser_act", ["browserAct", "hand"]],
  ["browser_upload", ["browserUpload", "paperclip"]],
  ["browser_handover", ["browserHandover", "user"]],
  ["computer_windows", ["computerWindows", "window"]],
  ["computer_snapshot", ["computerSnapshot", "eye"]],
  ["computer_act", ["computerAct", "hand"]],
  ["computer_handover", ["computerHandover", "user"]],
  ["workspace_overview", ["workspaceOverview", "layers"]],
  ["search_workspace_history", ["workspaceHistory", "search"]],
  ["inspect_or_act_on_project", ["projectTask", "folder"]],
  ["queue_device_wake_task", ["deviceWake", "clock"]],
  ["remember_playbook", ["rememberPlaybook", "bulb"]],
]);
