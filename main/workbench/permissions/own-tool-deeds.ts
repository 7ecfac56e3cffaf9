import { writtenEntries } from "@zundra/gateway/tools/written-arguments";
import type { DeedKind } from "@zundra/protocol/records/deeds";
import { isPeerToolName } from "@zundra/protocol/tool-names";
import { isRecord, trimmedText } from "@zundra/protocol/values";
import { isLoopbackHost } from "@zundra/protocol/web-hosts";
import type { Deed } from "./decide.ts";

const namesIn = (text: string) => text.split(" ");

/** What the program's own tools do. Any other, such as one that the cloud lends for a turn, acts for the user. */
const kinds: ReadonlyMap<string, DeedKind> = new Map(
  Object.entries({
    toolLook:
      "list_tools web_search search_images search_video search_audio search_places read_url read_images " +
      "inspect_images inspect_audio inspect_video read_document render_chart render_dashboard " +
      "browser_open browser_snapshot browser_handover computer_windows computer_snapshot computer_handover " +
      "workspace_read_file workspace_list_files workspace_search_project",
    // Computer use asks for each application by itself.
    toolMake:
      "generate_image edit_image generate_podcast computer_act " +
      "workspace_write_file workspace_edit_file workspace_run_command workspace_manage_command",
  }).flatMap(([kind, names]) => namesIn(names).map((name) => [name, kind as DeedKind] as const)),
);

/** Tools that only look in some of their actions. */
const readingActions: ReadonlyMap<string, readonly string[]> = new Map([
  ["schedule_task", ["list"]],
  ["google_workspace", ["drive_search", "drive_read", "calendar_list", "tasks_list"]],
]);

/** They, or the models that they ask, open addresses. */
const openingTools = /^(?:web_search|search_|read_(?:url|document)|inspect_|browser_open)/;

/** What a call of one of the program's own tools does. `tool` is its bare name. */
export function ownToolDeed(tool: string, args: unknown): Deed {
  // Whoever writes to another chat is asked about by the message, once that is known.
  if (isPeerToolName(tool)) return { kind: "read" };
  const action = isRecord(args) ? trimmedText(args.action) : "";
  if (readingActions.get(tool)?.includes(action)) return { kind: "toolLook" };
  const kind = kinds.get(tool) ?? "toolAct";
  const addresses = openingTools.test(tool) ? addressesIn(args) : [];
  if (addresses.length > 0) return { kind: "openTold", addresses, ...inOneServer(addresses) };
  // Before anything final, the browser asks by itself.
  return { kind, ...(tool.startsWith("browser_") && { askedOnceAs: "clicks" }) };
}

/** Whoever builds a page looks at it again and again, and a server of this computer carries nothing away. */
function inOneServer([first = "", ...more]: readonly string[]): Pick<Deed, "askedOnceAs"> {
  const url = more.length === 0 && URL.canParse(first) ? new URL(first) : undefined;
  return url && isLoopbackHost(url.hostname) ? { askedOnceAs: url.origin } : {};
}

/**
 * Wherever they stand: calls can be batches of others, tools also take lists that are written as a text, and a model
 * that searches or reads opens what its question names.
 */
function addressesIn(value: unknown, name = ""): string[] {
  if (typeof value === "string") {
    const written = listIn(value);
    if (written) return addressesIn(written, name);
    // The tools read a text as a list in just this way. As one address, its end could hide behind a "#".
    const isAddress = /urls?$/i.test(name) || /^\s*https?:\S+\s*$/i.test(value);
    if (isAddress) return writtenEntries(value);
    const named = value.match(/https?:\/\/[^\s<>"']+/gi) ?? [];
    return named
      .flatMap(writtenEntries)
      .map((address) => address.replace(/(?<![.,;:!?)\]}])[.,;:!?)\]}]+$/, ""));
  }
  if (Array.isArray(value)) return value.flatMap((each) => addressesIn(each, name));
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([key, each]) => addressesIn(each, key));
}

function listIn(text: string): unknown {
  if (!/^\s*[[{]/.test(text)) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
