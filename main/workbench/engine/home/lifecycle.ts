import { randomBytes } from "node:crypto";
import { chmodSync, lstatSync, readdirSync, rmSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { join } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { readCheckedFile } from "@zundra/system/read-file";
import { readBody } from "@zundra/system/request-body";
import { matchesLoopbackToken } from "../../../platform/desktop-platform.ts";
import client from "./hook-client.ts?script";
import { changePrivateJson, engineFolders } from "./private-files.ts";
import type { HookEvent, HookName, OnHook } from "./records.ts";

/** Each costs the engine the start of a program, so what nobody needs to know isn't asked for. */
const hookNames: readonly HookName[] = [
  "PreInvocation",
  "PostInvocation",
  "PreToolUse",
  "PostToolUse",
  "Stop",
];

/** The part of the engine's hooks that belongs to the program. */
const ownKey = "zundra-session-lifecycle";
const problems = {
  redirected: "The Zundra hooks file was redirected.",
  invalid: "The Zundra hooks file is invalid.",
};
const clientName = /^\.zundra-hook-[\da-f]{16}\.cjs$/;

/** As long as a line of the engine's protocol: whatever a tool is told there, it is also told here. */
const largestBody = 64 * 1024 * 1024;

/** Seconds for which the engine waits. For some the user is asked, who may be away for days. */
const patience = { long: 7 * 24 * 60 * 60, short: 6 };

interface Installed {
  path: string;
  entry: object;
  /** What else stood there. */
  before: unknown;
  existed: boolean;
  mode: number;
}

/**
 * Lets the program decide at fixed points of one engine process's work. The engine runs a small program there, which
 * asks here; when it reaches nobody, nothing is allowed.
 */
export class ZundraAcpLifecycle {
  readonly #onEvent: OnHook;
  readonly #token = randomBytes(32).toString("hex");
  readonly #script = client.replaceAll("HOOK_TOKEN", this.#token);
  #server: Server | undefined;
  #client: string | undefined;
  #installed: Installed | undefined;

  constructor(onEvent: OnHook) {
    this.#onEvent = onEvent;
  }

  /** After a failure, `stop` takes back what was done. */
  async start(home: string): Promise<void> {
    removeLeftovers(home);
    const path = join(home, `.zundra-hook-${randomBytes(8).toString("hex")}.cjs`);
    await writeFile(path, this.#script, { flag: "wx", mode: 0o600 });
    this.#client = path;
    this.#server = createServer((request, response) => void this.#answer(request, response));
    const port = await listenOnLoopback(this.#server);
    await this.#install(join(home, engineFolders.config, "hooks.json"), port);
  }

  /** Can be called at any time, and undoes only what is still as it was made. */
  async stop(): Promise<void> {
    const [server, path, installed] = [this.#server, this.#client, this.#installed];
    this.#server = undefined;
    this.#client = undefined;
    this.#installed = undefined;
    if (server) await closeServer(server);
    if (path && isUnchanged(path, this.#script)) rmSync(path, { force: true });
    // What can no longer be understood was written by somebody else, and stays.
    if (installed) await restore(installed).catch(() => undefined);
  }

  async #install(path: string, port: number): Promise<void> {
    const status = lstatSync(path, { throwIfNoEntry: false });
    const entry = this.#entry(port);
    let before: unknown;
    await changePrivateJson(
      path,
      (hooks) => {
        before = isLeftover(hooks[ownKey]) ? undefined : hooks[ownKey];
        return { ...hooks, [ownKey]: entry };
      },
      problems,
    );
    const mode = status ? status.mode & 0o777 : 0o600;
    this.#installed = { path, entry, before, existed: status !== undefined, mode };
  }

  #entry(port: number): object {
    const words = [process.execPath, this.#client ?? "", `http://127.0.0.1:${port}/`];
    const command = words.map((word) => `'${word.replaceAll("'", String.raw`'\''`)}'`).join(" ");
    const hooks = hookNames.map((name) => {
      const isLong = name === "PreToolUse" || name === "Stop";
      const timeout = isLong ? patience.long : patience.short;
      const handler = { type: "command", timeout, command: `${command} ${name}` };
      const isForTools = name.endsWith("ToolUse");
      return [name, [isForTools ? { matcher: "*", hooks: [handler] } : handler]];
    });
    return { enabled: true, ...Object.fromEntries(hooks) };
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const supplied = (request.headers.authorization ?? "").replace(/^Bearer /, "");
    const isKnown = matchesLoopbackToken(supplied, this.#token);
    if (request.method !== "POST" || request.url !== "/" || !isKnown) {
      request.resume();
      response.writeHead(403).end();
      return;
    }
    const gone = new AbortController();
    response.once("close", () => {
      if (!response.writableFinished) gone.abort();
    });
    try {
      const event = checkedEvent(JSON.parse((await readBody(request, largestBody)).toString()));
      const decision = (await this.#onEvent(event, gone.signal)) ?? {};
      response.writeHead(200, { "content-type": "application/json" });
      response.end(JSON.stringify(decision));
    } catch {
      // The engine's words stay out of every log, and what failed can hold them.
      if (response.headersSent) response.destroy();
      else response.writeHead(400).end();
    }
  }
}

function checkedEvent(value: unknown): HookEvent {
  const { event, conversationId, callId } = isRecord(value) ? value : {};
  const isValid =
    hookNames.some((name) => name === event) &&
    typeof conversationId === "string" &&
    /^[\w-]{1,128}$/.test(conversationId) &&
    (callId === undefined || (typeof callId === "string" && callId.length <= 512));
  if (!isValid) throw new Error("Invalid hook event.");
  return value as HookEvent;
}

/** One engine works in a home at a time: what lies there was left by a program that was killed. */
function removeLeftovers(home: string): void {
  for (const name of readdirSync(home)) {
    if (clientName.test(name)) rmSync(join(home, name), { force: true });
  }
}

const isLeftover = (entry: unknown) =>
  /\.zundra-hook-[\da-f]{16}\.cjs/.test(JSON.stringify(entry) ?? "");

function isUnchanged(path: string, script: string): boolean {
  try {
    const { bytes } = readCheckedFile(path, { maximumBytes: 1024 * 1024, singleLink: true });
    return bytes.toString() === script;
  } catch {
    return false;
  }
}

async function restore({ path, entry, before, existed, mode }: Installed): Promise<void> {
  let left: object | undefined;
  await changePrivateJson(path, (hooks) => {
    const { [ownKey]: present, ...others } = hooks;
    const isOurs = JSON.stringify(present) === JSON.stringify(entry);
    left = isOurs ? { ...others, ...(before !== undefined && { [ownKey]: before }) } : undefined;
    return left;
  });
  if (!left) return;
  if (!existed && Object.keys(left).length === 0) rmSync(path, { force: true });
  else chmodSync(path, mode);
}
