import { realpathSync } from "node:fs";
import { runtimeCompatibilityFor } from "@zundra/gateway/compatibility";
import { fileIdentity, isSameProgram, readBinaryVersion } from "@zundra/gateway/executables";
import { UserError } from "@zundra/protocol/user-error";
import { digestOfFile } from "../provisioning/file-digest.ts";
import { localAgentCandidates } from "../provisioning/local-agents.ts";
import type { ClaudeInstallation } from "./claude-agent.ts";
import { ClaudeEngineHome } from "./engine-home.ts";

/** Digests of the maker's own executables, by version. */
export type OfficialExecutables = Readonly<Record<string, string>>;

type Source = "bundled" | "local" | "private";

interface Candidate {
  path: string;
  source: Source;
}

/** The tool that was found good: this very file, and no other in its place. */
export interface ClaudeTool extends Candidate {
  /** What a shell starts: the file itself or a link to it. Beside it lies what the tool may need. */
  launcher: string;
  version: string;
  identity: string;
  home: ClaudeEngineHome;
}

export interface ClaudeInstallationsOptions {
  /** Where all versions have their homes. */
  runtime: string;
  /** The copy that came with the program, and the one that it has fetched. Both fail for a changed one. */
  included: () => string | undefined;
  managed: () => string | undefined;
  /** The user's own copies, in the order in which they count. */
  local?: () => readonly string[];
  /** What was found good is no longer there. */
  onChange?: () => void;
  /** Of the copy that the program can fetch, in bytes. */
  downloadBytes?: () => number;
  /** For this system. Without them, the user's copies are judged by the version that they tell. */
  official?: OfficialExecutables | undefined;
}

const messages = {
  missing: "Claude Code needs to be prepared in Settings.",
  included: "The included Claude Code runtime could not be verified.",
  unverified:
    "No installed Claude Code version passed verification. Existing installations were left unchanged.",
  metadata: "Claude runtime metadata could not be verified. Existing files were preserved.",
};

/**
 * Finds a Claude Code with which the program can work. The choice stands while its file stays as it was; whatever
 * lies there later is judged anew.
 */
export class ClaudeInstallations {
  readonly #options: ClaudeInstallationsOptions;
  #tool: ClaudeTool | undefined;
  #inspection: Promise<ClaudeInstallation> | undefined;
  /** Which official version a file is, by its identity. */
  readonly #officialVersions = new Map<string, string | undefined>();

  constructor(options: ClaudeInstallationsOptions) {
    this.#options = options;
  }

  /** Looks anew while nothing was found good, or what was found has changed. Changes nothing. */
  inspect(): Promise<ClaudeInstallation> {
    this.#inspection ??= this.#inspect().finally(() => {
      this.#inspection = undefined;
    });
    return this.#inspection;
  }

  /**
   * The program has updated the user's copy. Its publisher's installer leaves the old version beside the new one, and
   * chats go on with that while the new one is unknown.
   */
  async inspectUpdated(): Promise<ClaudeInstallation> {
    await this.#inspection;
    const before = this.#tool;
    this.#tool = undefined;
    const found = await this.inspect();
    if (found.allowed || !before || !this.#isSame(before)) return found;
    this.#tool = before;
    return approval(before);
  }

  /** Fails while there is none; then the user can have one fetched. */
  async require(): Promise<ClaudeTool> {
    await this.inspect();
    if (this.#tool) return this.#tool;
    const size = Math.ceil((this.#options.downloadBytes?.() ?? 0) / 1024 / 1024);
    throw new UserError("runtime.required", { components: "Claude Code", size });
  }

  /** The last look before the file is run. */
  checkUnchanged({ path, identity }: ClaudeTool): void {
    if (!isSameProgram(path, identity)) throw new UserError("agentManagement.error.changed");
  }

  async #inspect(): Promise<ClaudeInstallation> {
    if (this.#tool && this.#isSame(this.#tool)) return approval(this.#tool);
    if (this.#tool) this.#options.onChange?.();
    this.#tool = undefined;
    let included: string | undefined;
    let others: Candidate[];
    try {
      included = this.#options.included();
      others = included === undefined ? this.#others() : [];
    } catch {
      return refusal(messages.metadata, null);
    }
    if (included !== undefined) {
      return this.#choose([{ path: included, source: "bundled" }], messages.included);
    }
    if (others.length === 0) return { ...refusal(messages.missing, null), installed: false };
    return this.#choose(others, messages.unverified);
  }

  #isSame({ path, source, identity }: ClaudeTool): boolean {
    return (source !== "bundled" || this.#isIncluded(path)) && isSameProgram(path, identity);
  }

  #isIncluded(path: string): boolean {
    try {
      return this.#options.included() === path;
    } catch {
      return false;
    }
  }

  #others(): Candidate[] {
    const { local = () => localAgentCandidates("claude"), managed } = this.#options;
    const fetched = managed();
    return [
      ...local().map((path): Candidate => ({ path, source: "local" })),
      ...(fetched === undefined ? [] : [{ path: fetched, source: "private" } as const]),
    ];
  }

  async #choose(candidates: readonly Candidate[], otherwise: string): Promise<ClaudeInstallation> {
    let firstVersion: string | null = null;
    const note = (version: string) => (firstVersion ??= version);
    for (const candidate of candidates) {
      try {
        this.#tool = await this.#qualify(candidate, note);
      } catch {
        // It can't be read or run; the next one may be better.
      }
      if (this.#tool) return approval(this.#tool);
    }
    return refusal(otherwise, firstVersion);
  }

  async #qualify(
    candidate: Candidate,
    note: (version: string) => void,
  ): Promise<ClaudeTool | undefined> {
    const { source } = candidate;
    // A link may lead to another version tomorrow, with this one still there.
    const path = source === "local" ? realpathSync(candidate.path) : candidate.path;
    const { official, runtime } = this.#options;
    const identity = fileIdentity(path);
    const proven = official && source === "local" && (await this.#officialVersion(path, identity));
    if (official && source === "local" && !proven) return undefined;
    const version = await readBinaryVersion(path);
    note(version);
    const isTrue = !proven || proven === version;
    const { allowed } = runtimeCompatibilityFor("claude-code", version);
    if (!isTrue || !allowed || fileIdentity(path) !== identity) return undefined;
    const home = new ClaudeEngineHome(runtime, version);
    home.check();
    return { path, launcher: candidate.path, source, version, identity, home };
  }

  async #officialVersion(path: string, identity: string): Promise<string | undefined> {
    if (!this.#officialVersions.has(identity)) {
      const hex = await digestOfFile(path, "sha256", "hex");
      const entry = Object.entries(this.#options.official ?? {}).find(([, known]) => known === hex);
      this.#officialVersions.set(identity, entry?.[0]);
    }
    return this.#officialVersions.get(identity);
  }
}

const approval = ({ version, source }: ClaudeTool): ClaudeInstallation => ({
  installed: true,
  allowed: true,
  version,
  detail: runtimeCompatibilityFor("claude-code", version).detail,
  installedSource: source,
});

const refusal = (detail: string, version: string | null): ClaudeInstallation => ({
  installed: true,
  allowed: false,
  version,
  detail,
});
