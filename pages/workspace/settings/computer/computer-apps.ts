import { DEFAULT_COMPUTER_BLOCKED_APPS } from "@zundra/protocol/computer-tools";
import type { ComputerApp, ComputerStatus } from "@zundra/protocol/records/computer";
import type { WorkspaceApi } from "../../store/workspace-api.ts";

export type ComputerApi = NonNullable<WorkspaceApi["computer"]>;

/** What was read last, so that the page has something to show at once. */
const statuses = new WeakMap<ComputerApi, ComputerStatus>();
const lists = new WeakMap<ComputerApi, readonly ComputerApp[]>();

export const cachedStatus = (api: ComputerApi): ComputerStatus | undefined => statuses.get(api);
export const cachedApps = (api: ComputerApi): readonly ComputerApp[] | undefined => lists.get(api);

export function keepStatus(api: ComputerApi, status: ComputerStatus): ComputerStatus {
  statuses.set(api, status);
  return status;
}

export function keepApps(api: ComputerApi, apps: readonly ComputerApp[]): readonly ComputerApp[] {
  lists.set(api, apps);
  return apps;
}

export function prefetchComputerSettings(api: ComputerApi | undefined): void {
  if (!api) return;
  api.status?.().then(
    (status) => keepStatus(api, status),
    () => undefined,
  );
  api.listApps?.().then(
    (apps) => keepApps(api, apps),
    () => undefined,
  );
}

export const folded = (name: string): string => name.trim().toLowerCase();

/** They all open the same list of passwords. */
const systemPasswords = ["passwords", "apple passwords", "keychain access"];

/** Whether two names mean the same blocked application. */
export function sameBlockedApp(one: string, other: string): boolean {
  const names = [folded(one), folded(other)];
  if (names.includes("")) return false;
  return names[0] === names[1] || names.every((name) => systemPasswords.includes(name));
}

export const isUsualList = (names: readonly string[]): boolean =>
  names.length === DEFAULT_COMPUTER_BLOCKED_APPS.length &&
  DEFAULT_COMPUTER_BLOCKED_APPS.every((usual) =>
    names.some((name) => folded(name) === folded(usual)),
  );

/** The applications' own icons, by their names. */
export function iconsByName(apps: readonly ComputerApp[]): ReadonlyMap<string, string> {
  const icons = new Map<string, string>();
  for (const { name, iconDataUrl } of apps) {
    if (!iconDataUrl) continue;
    icons.set(folded(name), iconDataUrl);
    if (folded(name) === "passwords") icons.set("apple passwords", iconDataUrl);
  }
  return icons;
}

export interface AppChoices {
  running: readonly ComputerApp[];
  installed: readonly ComputerApp[];
}

/** Those that aren't blocked yet and fit what was typed. */
export function choicesOf(
  apps: readonly ComputerApp[],
  blocked: readonly string[],
  search: string,
): AppChoices {
  const wanted = folded(search);
  const fitting = apps.filter(
    ({ name }) =>
      name.toLowerCase().includes(wanted) && !blocked.some((other) => sameBlockedApp(name, other)),
  );
  return {
    running: fitting.filter(({ running }) => running),
    installed: fitting.filter(({ running }) => !running),
  };
}
