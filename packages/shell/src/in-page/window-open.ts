export const windowOpenEvent = "shell:window-open";

/** Whether a link or call with this target changes a frame that is there, and opens no window. */
export function isOwnTarget(name: string): boolean {
  return ["_self", "_parent", "_top"].includes(name) || document.getElementsByName(name).length > 0;
}
