import type { Translate } from "@zundra/localization/strings";
import { isRecord } from "@zundra/protocol/values";
import { toolDisplayName } from "../../../facts/tools/tool-call.ts";
import type { ValueRow } from "../../activity/value-rows.ts";
import { argumentRows, emptyValue, freeingKeys } from "./argument-rows.ts";

type Fields = Record<string, unknown>;

/** What an agent asks for beyond a single action. */
export interface AccessRequest {
  permissions?: unknown;
  additionalPermissions?: unknown;
  /** The host that a running command wants to reach. */
  networkApprovalContext?: unknown;
  /** A folder to which the agent could write from then on. */
  grantRoot?: unknown;
}

/** What would be open to the agent that is closed to it now. */
export function accessRows(request: AccessRequest, t: Translate): ValueRow[] {
  const { permissions, additionalPermissions, networkApprovalContext, grantRoot } = request;
  const wanted = permissions ?? additionalPermissions;
  const access = isRecord(wanted) ? { ...wanted, fileSystem: places(wanted.fileSystem) } : wanted;
  const freeing = Object.entries(request).filter(([key, value]) => value && freeingKeys.test(key));
  return [
    ...argumentRows(Object.fromEntries(freeing), t),
    ...[access, networkApprovalContext, { write: grantRoot }].flatMap((part) =>
      argumentRows(part, t, t("request.accessLabel")),
    ),
  ].filter(({ value }) => value !== emptyValue);
}

/** Codex names the access to each place; people read which places an access is for. */
function places(fileSystem: unknown): unknown {
  if (!isRecord(fileSystem)) return fileSystem;
  const { entries, ...lists } = fileSystem;
  if (!Array.isArray(entries)) return fileSystem;
  for (const { access, path } of entries.filter(isRecord)) {
    const known = lists[String(access)];
    const names = new Set<unknown>(Array.isArray(known) ? known : []);
    lists[String(access)] = [...names.add(placeName(path))];
  }
  return lists;
}

const specialPlaces = new Map<unknown, string>([
  ["root", "/"],
  ["slash_tmp", "/tmp"],
]);

function placeName(place: unknown): string {
  const { path, pattern, value }: Fields = isRecord(place) ? place : { path: place };
  const name = path ?? pattern;
  if (typeof name === "string") return name;
  const { kind, subpath }: Fields = isRecord(value) ? value : { kind: value };
  const folder = specialPlaces.get(kind) ?? toolDisplayName(String(kind));
  return typeof subpath === "string" ? `${folder}/${subpath}` : folder;
}
