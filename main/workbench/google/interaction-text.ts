import type { Interaction } from "@zundra/gateway/interactions";

/** What the model said, in one piece. */
export function interactionText({ output_text: text, steps = [] }: Interaction): string {
  if (text) return text;
  const said = steps.filter(({ type }) => type === "model_output");
  const parts = said.flatMap(({ content = [] }) => content);
  return parts.map((part) => (typeof part.text === "string" ? part.text : "")).join("");
}
