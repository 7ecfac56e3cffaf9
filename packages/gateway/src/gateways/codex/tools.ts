import { isRecord } from "@zundra/protocol/values";
import { functionName } from "../../gemini/tool-names.ts";
import { searchFunction } from "../../gemini/web-search.ts";
import type { AgentTool } from "../translation.ts";

type Item = Record<string, unknown>;

interface Declaration {
  name: string;
  description: string;
  parametersJsonSchema: unknown;
}

interface DeclaredTools {
  tools: Record<string, AgentTool>;
  declarations: Declaration[];
}

const oneText = {
  type: "object",
  properties: { input: { type: "string", description: "The whole text." } },
  required: ["input"],
};

/** Codex's tools as functions: single ones, those of a namespace, and those that take free text. */
export function toolsOf(listed: unknown, canSearch: boolean): DeclaredTools {
  const declared: DeclaredTools = { tools: {}, declarations: [] };
  for (const item of itemsIn(listed)) {
    if (item.type === "namespace") {
      for (const inner of itemsIn(item.tools)) declare(declared, inner, String(item.name));
    } else if (item.type !== "web_search") {
      declare(declared, item);
    } else if (canSearch) {
      declared.tools[searchFunction.name] = { name: searchFunction.name, isSearch: true };
      declared.declarations.push(searchFunction);
    }
  }
  return declared;
}

const itemsIn = (value: unknown): Item[] => (Array.isArray(value) ? value.filter(isRecord) : []);

function declare({ tools, declarations }: DeclaredTools, item: Item, namespace?: string): void {
  const { type, name, description, parameters, format } = item;
  const takesText = type === "custom";
  if (typeof name !== "string" || (type !== "function" && !takesText)) return;
  const known = functionName(name, namespace);
  if (Object.hasOwn(tools, known)) return;
  tools[known] = { name, namespace, takesText };
  const grammar = takesText && isRecord(format) ? format.definition : undefined;
  declarations.push({
    name: known,
    description: [description ?? name, grammar]
      .filter((text) => typeof text === "string")
      .join("\n\n"),
    parametersJsonSchema: takesText ? oneText : (parameters ?? { type: "object", properties: {} }),
  });
}
