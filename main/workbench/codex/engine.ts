import { randomUUID } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import type { Server } from "node:http";
import { join } from "node:path";
import { BUNDLED_CODEX_PROFILE, BUNDLED_CODEX_VERSION } from "@zundra/gateway/compatibility";
import { fileIdentity, readBinaryVersion } from "@zundra/gateway/executables";
import { UserError } from "@zundra/protocol/user-error";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import { atomicJson, replaceFile } from "@zundra/system/replace-file";
import type { CodexLine } from "../contracts/chat-routing.ts";
import type { InferenceGate } from "../inference-gate.ts";
import { CodexRpc } from "./app-server-connection.ts";
import { codexConfig, codexModelCatalog, toollessConfig } from "./config.ts";
import type { EngineCopy } from "./engine-bundle.ts";
import { guardGit } from "./git-guard.ts";
import { claimRuntimeVersion, codexRuntimeScope } from "./runtime-version.ts";

/** What the user has added to the tool. `extensions/` gives it. */
export interface CodexExtensions {
  /** Tool servers, as tables for the tool's configuration. */
  toolServers: () => string;
  /** Brings the copies of the user's skills in a home up to date. */
  syncSkills: (home: string, line: CodexLine) => void;
  /** Takes sign-ins of tool servers from one home to the other; whether something changed. */
  syncCredentials: () => boolean;
}

/** The road to Gemini, for the tool that works on it. */
export interface CodexGateway {
  gate: InferenceGate;
  /** Not yet listening; it takes requests that show `token`. */
  create: (token: string) => Server;
  /** A file that describes one model for the tool. */
  templatePath: string;
}

export interface CodexEngineOptions {
  line: CodexLine;
  /** The application-support folder. */
  root: string;
  /** The tool that passed its check; fails while there is none. */
  findBinary: () => Promise<string>;
  /** Without it the tool works on the user's own account. */
  gateway?: CodexGateway | undefined;
  /** Answers in the place of the maker's service. */
  makerUrl?: string | undefined;
  /** Variables through which the tool reaches the network. */
  environment?: (() => Promise<Record<string, string>>) | undefined;
  extensions?: CodexExtensions | undefined;
  /** A restart would break something off. */
  isBusy: () => boolean;
  /** Somebody needs the tool now. */
  onUse?: () => void;
  /** How long the copy that it runs from is there. */
  copy?: EngineCopy;
}

/** Which threads the running tool can go on with. */
export interface EngineBinding {
  namespace: string;
  /** Who answers in these threads. */
  provider: "zundra" | "openai";
  version: string;
}

/** What the user does in the browser, and the tool waits for. */
const signIns = new Set(["account/login/start", "mcpServer/oauth/login"]);
const longestSignInMs = 10 * 60_000;

const homeNames = { zundra: "codex", codex: "codex-native" } as const;

/**
 * One of the two Codex tools of the program: on Gemini, or on the user's own account. Each has a home of
 * its own, serves all its chats in one process, and starts when it is first needed.
 */
export class CodexEngine {
  readonly rpc = new CodexRpc();
  readonly line: CodexLine;
  readonly #options: CodexEngineOptions;
  /** What commands and other programs must not know. */
  readonly #token: string;
  #starting: Promise<void> | undefined;
  #resting: Promise<void> | undefined;
  /** When somebody began to sign in through the tool, which waits for the browser. */
  #signInAt = -Infinity;
  #binding: EngineBinding | undefined;
  #dataRoot: string;
  #gateway: { server: Server; port: number } | undefined;
  /** The tool's version, by the identity of its file. */
  readonly #versions = new Map<string, string>();
  #starts = 0;
  /** Raised by each stop; a start that was begun before gives up. */
  #stops = 0;

  constructor(options: CodexEngineOptions) {
    this.#options = options;
    this.line = options.line;
    this.#token = options.gateway ? randomUUID() : "";
    this.#dataRoot = options.root;
    this.rpc.on("message", ({ method = "" }) => {
      if (/login\/completed$/i.test(method)) this.#signInAt = -Infinity;
    });
  }

  /** Another number means another process, which knows nothing of the threads of the one before. */
  get starts(): number {
    return this.#starts;
  }

  get home(): string {
    return join(this.#dataRoot, "runtime", homeNames[this.line]);
  }

  /** Valid once the tool has started. */
  get binding(): EngineBinding {
    if (!this.#binding) throw new UserError("error.engineNotRunning");
    return this.#binding;
  }

  /** Settles when the tool runs. An outdated one is replaced as soon as it has nothing to do. */
  async start(): Promise<void> {
    this.#options.gateway?.gate.assertInferenceAvailable();
    this.#options.onUse?.();
    await this.#resting;
    if (!this.#starting && this.rpc.running && this.#options.isBusy()) return;
    this.#starting ??= this.#startUp().finally(() => {
      this.#starting = undefined;
    });
    await this.#starting;
  }

  request(method: string, params?: Record<string, unknown>, timeoutMs?: number): Promise<unknown> {
    if (signIns.has(method)) this.#signInAt = performance.now();
    this.#options.onUse?.();
    return this.rpc.request(method, params, timeoutMs);
  }

  /** Whether the tool still answers. */
  isAlive(timeoutMs: number): Promise<boolean> {
    const answer = this.rpc.request("thread/loaded/list", {}, timeoutMs);
    return answer.then(
      () => true,
      () => false,
    );
  }

  get #isUsed(): boolean {
    const isSigningIn = performance.now() - this.#signInAt < longestSignInMs;
    return Boolean(this.#starting) || this.#options.isBusy() || this.rpc.isAsked || isSigningIn;
  }

  /** The tool's process while nobody uses it. */
  get restingProcess(): number | undefined {
    return this.#isUsed ? undefined : this.rpc.pid;
  }

  /** Ends the tool if nobody uses it. A start that comes meanwhile waits, and begins anew. Tells whether it has ended. */
  async rest(): Promise<boolean> {
    if (this.#isUsed) return false;
    this.#resting ??= this.rpc
      .stop()
      .then(() => this.#closeGateway())
      .finally(() => (this.#resting = undefined));
    await this.#resting;
    return true;
  }

  /** Can be called twice; `start` then begins anew. */
  async stop(): Promise<void> {
    this.#stops += 1;
    await this.rpc.stop();
    await this.#starting?.catch(() => {});
    await this.#closeGateway();
  }

  /** The user has some that are on; each thread starts them for itself. */
  get hasToolServers(): boolean {
    return /^enabled = true$/m.test(this.#options.extensions?.toolServers() ?? "");
  }

  /** What a thread is told that only answers. */
  get toollessConfig(): Record<string, unknown> {
    return toollessConfig(this.#options.extensions?.toolServers() ?? "");
  }

  /** An agent may have written in its copies, or the user in a skill. The tool reads them anew in each turn. */
  syncSkills(): void {
    this.#options.extensions?.syncSkills(this.home, this.line);
  }

  /** Tells the tool of changed tool servers. Does nothing while it would not know where models come from. */
  writeConfig(): void {
    if (!existsSync(this.home) || (this.#options.gateway && !this.#gateway)) return;
    const path = join(this.home, "config.toml");
    const { makerUrl, extensions } = this.#options;
    const text = codexConfig({
      home: this.home,
      gateway: this.#gateway && { port: this.#gateway.port, modelCatalog: this.#catalogPath },
      makerUrl,
      toolServers: extensions?.toolServers() ?? "",
      previous: existsSync(path) ? readFileSync(path, "utf8") : "",
    });
    replaceFile(path, text);
  }

  get #catalogPath(): string {
    return join(this.home, "models.json");
  }

  async #startUp(): Promise<void> {
    const { gateway, findBinary, isBusy } = this.#options;
    const generation = gateway?.gate.generation;
    const stops = this.#stops;
    const checkStillWanted = () => {
      gateway?.gate.assertInferenceAvailable(generation);
      if (stops !== this.#stops) throw new Error("The workbench is stopping.");
    };
    const bin = await findBinary();
    if (this.rpc.running) {
      const isOutdated = this.rpc.hasBinaryChanged(bin) || (await this.rpc.hasStaleNetworkEnv());
      if (!isOutdated || isBusy()) return;
      await this.rpc.stop();
    }
    if (!existsSync(bin)) throw new UserError("error.engineMissing");
    const version = await this.#versionOf(bin);
    checkStillWanted();
    this.#claimData(version);
    await this.#closeGateway();
    try {
      if (gateway) await this.#openGateway(gateway);
      this.#prepareHome();
      const extraEnv = await this.#options.environment?.();
      checkStillWanted();
      await this.rpc.start({
        bin,
        codexHome: this.home,
        copy: this.#options.copy,
        token: this.#token,
        cwd: this.#options.root,
        firstPrograms: guardGit(this.home),
        ...(extraEnv && { extraEnv }),
      });
      this.#starts += 1;
    } catch (error) {
      await this.#closeGateway();
      throw error;
    }
  }

  async #versionOf(bin: string): Promise<string> {
    const identity = fileIdentity(bin);
    const version = this.#versions.get(identity) ?? (await readBinaryVersion(bin));
    this.#versions.set(identity, version);
    if (version !== BUNDLED_CODEX_VERSION) throw new UserError("error.engineMismatch");
    return version;
  }

  /** Another version of the tool may not understand what this one has stored. */
  #claimData(version: string): void {
    const { root, gateway } = this.#options;
    const profile = BUNDLED_CODEX_PROFILE;
    const scope = codexRuntimeScope(root, version, profile, BUNDLED_CODEX_VERSION);
    claimRuntimeVersion(scope.root, version, profile);
    this.#dataRoot = scope.root;
    const provider = gateway ? "zundra" : "openai";
    this.#binding = { namespace: scope.namespace, provider, version };
  }

  #prepareHome(): void {
    privateRuntimeDirectory(this.#dataRoot, ["runtime", homeNames[this.line]]);
    const { gateway, extensions } = this.#options;
    if (gateway) {
      const template: unknown = JSON.parse(readFileSync(gateway.templatePath, "utf8"));
      atomicJson(this.#catalogPath, codexModelCatalog(template));
    }
    extensions?.syncCredentials();
    this.syncSkills();
    this.writeConfig();
  }

  async #openGateway({ create }: CodexGateway): Promise<void> {
    const server = create(this.#token);
    this.#gateway = { server, port: await listenOnLoopback(server) };
  }

  async #closeGateway(): Promise<void> {
    const { server } = this.#gateway ?? {};
    this.#gateway = undefined;
    if (server) await closeServer(server);
  }
}
