import { FileIcon } from "../../../kit/icons/file-icon.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import type { IconName } from "../../../kit/icons/icon.tsx";

/** What services are for says more than their marks, which belong to others. */
const icons = new Map<string, IconName>([
  ["google-slides", "slides"],
  ["google-drive", "folder"],
  ["google-calendar", "clock"],
  ["google-tasks", "listCheck"],
  ["google-maps", "mapPin"],
  ["gmail", "mail"],
  ["google", "globe"],
]);

const files = new Map([
  ["google-docs", "docx"],
  ["google-sheets", "xlsx"],
]);

/** The sign of an outside service. */
export function BrandMark({ name }: { name: string }) {
  const kind = files.get(name);
  if (kind) return <FileIcon filePath="" kind={kind} />;
  return <Icon name={icons.get(name) ?? "audio"} />;
}
