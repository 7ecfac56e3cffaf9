import { isRecord, textOf } from "@zundra/protocol/values";

/** A way to allow something, in the words of the agent that asks. */
export interface PermissionOption {
  id: string;
  name: string;
  kind: string;
}

/** What can be allowed; ways to refuse are left out, since there is a button for that. */
export function permissionOptions({ acpOptions }: Record<string, unknown>): PermissionOption[] {
  if (!Array.isArray(acpOptions)) return [];
  return acpOptions.filter(isRecord).flatMap(({ id, name, kind }) => {
    const option = { id: textOf(id), name: textOf(name), kind: textOf(kind) };
    return !option.id || option.kind.startsWith("reject") ? [] : [option];
  });
}

/** The one that reaches least far. */
export const defaultOption = (options: readonly PermissionOption[]): PermissionOption | undefined =>
  options.find(({ kind }) => kind === "allow_once") ?? options[0];
