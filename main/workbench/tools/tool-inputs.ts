import { MediaInputError } from "@zundra/gateway/interactions";

/** Characters. */
const longestText = 200_000;

/** A text that a tool can't do without. Fails with a sentence for the agent. */
export function requiredText(value: unknown, label: string): string {
  if (typeof value === "string" && value.trim() !== "" && value.length <= longestText) return value;
  throw new MediaInputError(`${label} must be nonempty text within the local size limit.`);
}
