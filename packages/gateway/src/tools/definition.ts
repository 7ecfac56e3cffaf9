/** A JSON schema, as agents read it. */
export interface JsonSchema {
  type?: string;
  description?: string;
  properties?: Readonly<Record<string, JsonSchema>>;
  [more: string]: unknown;
}

/** One of the program's own tools. */
export interface ToolDefinition {
  name: string;
  description: string;
  inputSchema: JsonSchema;
  /** What each answer holds, a failure too. */
  outputSchema?: JsonSchema;
}

export const text = (description: string, more: JsonSchema = {}): JsonSchema => ({
  type: "string",
  description,
  ...more,
});

export const choice = (description: string, values: readonly string[]): JsonSchema => ({
  type: "string",
  description,
  enum: values,
});

export const number = (description: string, more: JsonSchema = {}): JsonSchema => ({
  type: "number",
  description,
  ...more,
});

export const flag = (description: string): JsonSchema => ({ type: "boolean", description });

export const list = (
  description: string,
  items: JsonSchema,
  more: JsonSchema = {},
): JsonSchema => ({ type: "array", description, items, ...more });

export const texts = (description: string, more: JsonSchema = {}): JsonSchema =>
  list(description, { type: "string" }, more);

export const object = (
  properties: Readonly<Record<string, JsonSchema>> = {},
  more: JsonSchema = {},
): JsonSchema => ({ type: "object", properties, ...more });

export const mostBatchItems = 12;

/** Lets a tool do several things in one call. */
export const batch = list(
  "Several calls in one, in place of all other arguments.",
  object(
    {
      id: text("A name for this item, unlike the others.", { minLength: 1, maxLength: 100 }),
      arguments: { type: "object", description: "The arguments as for a single call." },
    },
    { required: ["id", "arguments"] },
  ),
  { minItems: 1, maxItems: mostBatchItems },
);

/** The lists that an answer has, empty ones too. */
export const answersWith = (...names: string[]): JsonSchema => ({
  type: "object",
  properties: Object.fromEntries(names.map((name) => [name, { type: "array" }])),
  required: names,
});
