import type { Translate } from "@zundra/localization/strings";
import { isRecord } from "@zundra/protocol/values";
import type { IconName } from "../icons/icon-drawings.ts";
import {
  firstText,
  lastNamePart,
  splitToolName,
  toolDisplayName,
  truncateText,
} from "./tool-call.ts";
import { toolIconName } from "./tool-icons.ts";
import { isBuiltInToolName, toolKindIcons, toolKindOf } from "./tool-kinds.ts";

/** A row in a list of tools. */
export interface ToolCatalogEntry {
  /** The full name as it was given. */
  id: string;
  icon: IconName;
  title: string;
  description: string;
  /** The server, when it is not one of ours. */
  badge?: string;
}

const internalServer = new RegExp(
  "^(?:zundra[._-]?(?:tools|media|workspace)|gemini(?:[._-]?media)?|workspace|" +
    "default(?:[._-]?api)?|functions|tools|builtin|local)$",
  "i",
);

/** Whether a server is part of the program, so that its name would tell users nothing. */
export function isInternalServer(server: string): boolean {
  return internalServer.test(server);
}

/** How a tool, given by name or as a record, stands in a list; null without a name. */
export function toolCatalogEntry(given: unknown, t: Translate): ToolCatalogEntry | null {
  const tool = isRecord(given) ? given : { name: given };
  const id = firstText([tool.name ?? tool.tool ?? tool.id]);
  if (!id) return null;

  const split = splitToolName(id);
  const name = split.server ? split.tool : lastNamePart(split.tool);
  const server = firstText([tool.server, split.server]);
  const isInternal = !server || isInternalServer(server);
  const description = firstText([tool.description]);

  const kind = toolKindOf(id);
  const icon = kind === "tool" ? toolIconName(name, description) : toolKindIcons[kind];
  const key = `toolCatalog.${catalogKind(kind, name)}`;
  const isBuiltIn = kind !== "tool" && (isInternal || isBuiltInToolName(name));
  const title = firstText([tool.title]);
  const isReadable = title !== "" && !/[_/:]/.test(title);
  return {
    id,
    icon,
    title: isBuiltIn
      ? t(`${key}.title`)
      : (isReadable && title) || toolDisplayName(name) || t(`${key}.title`),
    description: isBuiltIn
      ? t(`${key}.desc`)
      : toolDescriptionSummary(description, t(`${key}.desc`)),
    ...(!isInternal && { badge: toolDisplayName(server) }),
  };
}

function catalogKind(kind: string, name: string): string {
  if (kind === "dashboard") return "chart";
  return name.toLowerCase() === "edit_image" ? "imageEdit" : kind;
}

/** What agents are told about a tool and users needn't know. */
const instruction = new RegExp(
  "^(?:use this|do not use|don't use|never|always|important:|note:|billing preference:|" +
    "after it returns|only authorized|uses the connected|when generating|parameters?:|returns?:|" +
    "if you|call this)",
  "i",
);

/** The first sentence of a tool's description that is meant for people. */
export function toolDescriptionSummary(description: string, fallback: string): string {
  const text = description
    .replace(/\s+/g, " ")
    .trim()
    .replace(/^This is a tool from the .*?\.(?: |$)/, "");
  if (/[[{]|mcp__/.test(text)) return fallback;
  const sentence = text.split(/(?<=[.!?]) /).find((part) => part && !instruction.test(part));
  const summary = sentence
    ?.replace(/\braster (?=images?\b)/g, "")
    .replace(" with Google code execution", "")
    .replace(/\.$/, "");
  return truncateText(summary ?? "", 120) || fallback;
}
