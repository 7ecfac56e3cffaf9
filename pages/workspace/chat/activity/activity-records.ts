import type { IconName } from "../../facts/icons/icon-drawings.ts";
import type { ToolCallItem } from "../../facts/tools/tool-call.ts";
import type { ValueRow } from "./value-rows.ts";

/** What of a turn's item tells how a tool call went. */
export interface ToolActivityItem extends ToolCallItem {
  type?: string | undefined;
  status?: string | undefined;
  result?: unknown;
  contentItems?: unknown;
  /** What our own tool service answered. */
  mediaResult?: unknown;
  error?: unknown;
  progressNote?: string | undefined;
  /** The skill to which a file belongs that was read. */
  skillReference?: unknown;
  internalSkillsDirectory?: boolean | undefined;
}

/** A tool call as one line. */
export interface ToolActivity {
  title: string;
  /** What it was about: a file, a query, a page. */
  subtitle: string;
  icon: IconName;
  /** How much, or where: lines, a count, a server. */
  badge?: string;
  /** What the call says, for an open card; worked out at each call. */
  fields?: () => ValueRow[];
  image?: ImageActivity;
}

/** What is known of an image that a tool makes or changes. */
export interface ImageActivity {
  prompt: string;
  /** Paths of the images that it starts from. */
  references: string[];
  editing: boolean;
  path?: string;
  format?: string;
  /** In bytes. */
  size?: number;
  source?: ImageSource;
}

/** Who made an image, and who paid. */
export interface ImageSource {
  label: string;
  details: string;
}
