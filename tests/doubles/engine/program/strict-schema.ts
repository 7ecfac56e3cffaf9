import schema from "../../../../node_modules/@agentclientprotocol/sdk/schema/v1/schema.json";

interface Schema {
  $ref?: string;
  type?: string | string[];
  properties?: Record<string, Schema>;
  required?: string[];
  additionalProperties?: boolean | Schema;
  items?: Schema;
  anyOf?: Schema[];
  oneOf?: Schema[];
  allOf?: Schema[];
  not?: Schema;
  const?: unknown;
  enum?: unknown[];
  minimum?: number;
  maximum?: number;
  minLength?: number;
  "x-method"?: string;
}

interface Finding {
  faults: string[];
  /** The members that the schema speaks of. */
  known: Set<string>;
}

const definitions = schema.$defs as unknown as Record<string, Schema>;

/** The published schema of a method's `params` or `result`. */
function definitionOf(method: string, kind: "Request" | "Response" | "Notification") {
  return Object.entries(definitions).find(
    ([name, definition]) => definition["x-method"] === method && name.endsWith(kind),
  )?.[1];
}

/**
 * What is wrong with a message. The schema itself lets unknown members pass, for the sake of later
 * versions; here each one is a mistake.
 */
export function faultsOf(
  method: string,
  kind: "Request" | "Response" | "Notification",
  value: unknown,
): string[] {
  const definition = definitionOf(method, kind);
  const place = kind === "Response" ? "result" : "params";
  return definition ? inspect(definition, value, place) : [`${method} has no ${place}`];
}

function inspect(rule: Schema, value: unknown, place: string): string[] {
  const { faults, known } = look(rule, value, place);
  if (faults.length > 0 || !isObject(value)) return faults;
  return Object.keys(value)
    .filter((name) => !known.has(name))
    .map((name) => `${place}.${name} is unknown`);
}

function look(rule: Schema, value: unknown, place: string): Finding {
  const found: Finding = { faults: lookAlone(rule, value, place), known: new Set() };
  const add = ({ faults, known }: Finding) => {
    found.faults.push(...faults);
    for (const name of known) found.known.add(name);
  };
  if (rule.$ref) add(look(definitions[rule.$ref.slice("#/$defs/".length)]!, value, place));
  for (const part of rule.allOf ?? []) add(look(part, value, place));
  for (const choices of [rule.anyOf, rule.oneOf]) {
    if (choices) add(lookForOne(choices, value, place));
  }
  if (rule.not && look(rule.not, value, place).faults.length === 0) {
    found.faults.push(`${place} is of an excluded form`);
  }
  if (isObject(value)) add(lookInside(rule, value, place));
  if (Array.isArray(value) && rule.items) {
    const { items } = rule;
    found.faults.push(
      ...value.flatMap((item, index) => inspect(items, item, `${place}[${index}]`)),
    );
  }
  return found;
}

/** The choice that fits, or else the one that comes nearest. */
function lookForOne(choices: Schema[], value: unknown, place: string): Finding {
  const findings = choices.map((choice) => look(choice, value, place));
  const fitting = findings.filter(({ faults }) => faults.length === 0);
  if (fitting.length === 0) {
    return findings.toSorted((one, other) => one.faults.length - other.faults.length)[0]!;
  }
  return { faults: [], known: new Set(fitting.flatMap(({ known }) => [...known])) };
}

/** A rule with none of these says nothing about an object's members: any may come. */
const bindings = ["$ref", "allOf", "anyOf", "oneOf", "properties", "additionalProperties"] as const;

function lookInside(rule: Schema, value: Record<string, unknown>, place: string): Finding {
  const { properties = {}, required = [], additionalProperties } = rule;
  const faults = required
    .filter((name) => !(name in value))
    .map((name) => `${place}.${name} is missing`);
  const isOpen = !bindings.some((binding) => binding in rule);
  const known = new Set<string>(isOpen ? Object.keys(value) : []);
  for (const [name, member] of Object.entries(value)) {
    const own = properties[name] ?? (additionalProperties || undefined);
    if (!own) continue;
    known.add(name);
    if (own !== true) faults.push(...inspect(own, member, `${place}.${name}`));
  }
  return { faults, known };
}

function lookAlone(rule: Schema, value: unknown, place: string): string[] {
  const faults: string[] = [];
  const types = rule.type === undefined ? [] : [rule.type].flat();
  if (types.length > 0 && !types.some((type) => isOfType(value, type))) {
    faults.push(`${place} is not ${types.join(" or ")}`);
  }
  if ("const" in rule && value !== rule.const)
    faults.push(`${place} is not "${String(rule.const)}"`);
  if (rule.enum && !rule.enum.includes(value)) faults.push(`${place} is none of its values`);
  if (typeof value === "number") {
    const { minimum = -Infinity, maximum = Infinity } = rule;
    if (value < minimum || value > maximum) faults.push(`${place} is out of range`);
  }
  if (typeof value === "string" && value.length < (rule.minLength ?? 0)) {
    faults.push(`${place} is too short`);
  }
  return faults;
}

function isOfType(value: unknown, type: string): boolean {
  if (type === "null") return value === null;
  if (type === "array") return Array.isArray(value);
  if (type === "object") return isObject(value);
  if (type === "integer") return Number.isSafeInteger(value);
  return typeof value === type;
}

export function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
