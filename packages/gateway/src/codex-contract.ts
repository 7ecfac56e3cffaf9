import { createHash } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";

/** The requests and notifications of the Codex app-server that the program sends or reads. */
const usedMethods = new Set(
  `
  initialize initialized error warning account/read account/updated account/login/start
  account/login/cancel account/login/completed config/mcpServer/reload currentTime/read item/started
  item/completed item/tool/call item/tool/requestUserInput item/agentMessage/delta
  item/reasoning/textDelta item/reasoning/summaryTextDelta item/commandExecution/outputDelta
  item/commandExecution/requestApproval item/fileChange/requestApproval
  item/permissions/requestApproval marketplace/add marketplace/remove mcpServer/oauth/login
  mcpServer/oauthLogin/completed mcpServer/elicitation/request mcpServerStatus/list model/list
  plugin/list plugin/install plugin/uninstall review/start serverRequest/resolved skills/list
  skills/config/write thread/start thread/resume thread/fork thread/read thread/unsubscribe
  thread/name/set thread/compact/start thread/started thread/loaded/list thread/inject_items
  thread/settings/update thread/backgroundTerminals/list thread/backgroundTerminals/clean
  thread/tokenUsage/updated turn/start turn/steer turn/interrupt turn/started turn/completed
  turn/plan/updated
  `
    .trim()
    .split(/\s+/),
);

const messageKinds = ["ClientRequest", "ClientNotification", "ServerRequest", "ServerNotification"];

export interface ProtocolContract {
  version: string;
  /** For each method that the program uses, a digest of what is sent and answered. */
  methods: Record<string, string>;
}

export interface ContractComparison {
  /** Something that the program relies on has changed or gone. */
  requiresReview: boolean;
  /** The messages are the same, but nobody has tried this version. */
  liveQualificationRequired: boolean;
}

interface MessageSchema {
  oneOf: { properties: { method: { enum: string[] }; params?: { $ref?: string } } }[];
}

/** Reads the JSON schemas that the tool wrote into `folder` about itself. */
export function readProtocolContract(folder: string, version: string): ProtocolContract {
  const methods: Record<string, string> = {};
  for (const kind of messageKinds) {
    const schema = JSON.parse(readFileSync(join(folder, `${kind}.json`), "utf8")) as MessageSchema;
    for (const { properties } of schema.oneOf) {
      const method = properties.method.enum[0];
      if (method && usedMethods.has(method)) {
        methods[method] = digestOf(folder, properties.params?.$ref);
      }
    }
  }
  return { version, methods };
}

/** Methods that only the newer version has are no matter. */
export function compareContracts(
  baseline: ProtocolContract,
  live: ProtocolContract,
): ContractComparison {
  const isSame = ([method, digest]: [string, string]) => live.methods[method] === digest;
  return {
    requiresReview: !Object.entries(baseline.methods).every(isSame),
    liveQualificationRequired: baseline.version !== live.version,
  };
}

/** Digest of a message's parameters and, for a request, of its answer. */
function digestOf(folder: string, parameters = ""): string {
  const name = parameters.split("/").at(-1) ?? "";
  const hash = createHash("sha256");
  for (const schema of new Set([name, name.replace(/Params$/, "Response")])) {
    hash.update(`${schema}\n${schemaText(folder, schema)}\n`);
  }
  return hash.digest("hex");
}

function schemaText(folder: string, name: string): string {
  const path = ["", "v2", "v1"]
    .map((part) => join(folder, part, `${name}.json`))
    .find((candidate) => existsSync(candidate));
  return path ? JSON.stringify(JSON.parse(readFileSync(path, "utf8")), withoutComments) : "";
}

/** A property may be called "description" too; only a text is a comment. */
function withoutComments(key: string, value: unknown): unknown {
  return key === "description" && typeof value === "string" ? undefined : value;
}
