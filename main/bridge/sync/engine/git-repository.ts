import { lstatSync } from "node:fs";
import { join } from "node:path";
import { sha256 } from "@zundra/system/sha256";
import { BridgeError, type MountGrant } from "../../context.ts";
import { runGit } from "../../worker/git-inspection.ts";
import type { FolderEntry } from "./entries.ts";
import { inRoot } from "../../worker/mount-folders.ts";

const longMs = 600_000;
const longestOutput = 512 * 1024 * 1024;
const hash = /^[0-9a-f]{40,64}$/;
/** Only what the user calls theirs: what others' servers have, each device learns for itself. */
const ownRefs = ["refs/heads", "refs/tags"];

/** A repository's branches and tags by their full names, and where it stands. */
export interface History {
  refs: Record<string, string>;
  /** Missing while no branch is checked out. */
  branch: string | null;
  /** Missing before the first commit. */
  head: string | null;
}

/** The git of one folder, which runs nothing but itself. */
export class GitRepository {
  readonly #mount: MountGrant;

  constructor(mount: MountGrant) {
    this.#mount = mount;
  }

  /** Whether the folder has a repository of its own, and not only a place in another one. */
  get exists(): boolean {
    const status = lstatSync(join(this.#mount.root, ".git"), { throwIfNoEntry: false });
    return status?.isDirectory() ?? false;
  }

  /** Nothing when git fails. */
  try(...args: string[]): string | undefined {
    return this.#run(args)?.toString().trim();
  }

  run(...args: string[]): string {
    const printed = this.try(...args);
    if (printed === undefined) throw new BridgeError("git_history_unavailable");
    return printed;
  }

  #run(args: readonly string[], input?: string, output?: number): Buffer | undefined {
    const { root } = this.#mount;
    const settings = [
      ["core.hooksPath", "/dev/null"],
      ["gc.auto", "0"],
    ] as const;
    return inRoot(this.#mount, () =>
      runGit(root, args, {
        timeoutMs: longMs,
        maximumBytes: longestOutput,
        settings,
        input,
        output,
      }),
    );
  }

  /** Writes objects into an open file, each with a line before that says what it is, and one that ends it. */
  printObjects(objects: readonly string[], output: number): void {
    const printed = this.#run(["cat-file", "--batch"], `${objects.join("\n")}\n`, output);
    if (!printed) throw new BridgeError("git_baseline_unavailable");
  }

  /** What a file held in a commit. */
  readFile(commit: string, { relPath, sha256: expected }: FolderEntry): Buffer {
    const bytes = this.#run(["cat-file", "blob", `${commit}:${relPath}`]);
    if (!bytes || sha256(bytes) !== expected) throw new BridgeError("git_baseline_changed");
    return bytes;
  }

  readHistory(): History {
    const listed = this.run("for-each-ref", "--format=%(objectname) %(refname)", ...ownRefs);
    const head = this.try("rev-parse", "--verify", "--quiet", "HEAD^{commit}") ?? "";
    return {
      refs: readRefs(listed),
      branch: this.try("symbolic-ref", "--quiet", "--short", "HEAD") || null,
      head: hash.test(head) ? head : null,
    };
  }

  /** A copy that was fetched without its past can't give it to others. */
  get isWhole(): boolean {
    return (
      this.try("rev-parse", "--is-shallow-repository") === "false" &&
      !this.try("config", "--get", "extensions.partialClone")
    );
  }

  isAncestor(older: string, newer: string): boolean {
    return this.try("merge-base", "--is-ancestor", older, newer) !== undefined;
  }

  /** Branches that further working trees of the repository have open. */
  get openElsewhere(): ReadonlySet<string> {
    const [, ...others] = this.run("worktree", "list", "--porcelain").split("\n\n");
    return new Set(others.flatMap((tree) => /^branch (.+)$/m.exec(tree)?.[1] ?? []));
  }

  /** Changes all of them, or none when one is no longer as it was. */
  updateRefs(
    changes: readonly { ref: string; from: string | undefined; to: string | undefined }[],
  ) {
    const lines = changes.map(({ ref, from, to }) => {
      if (to === undefined) return `delete ${ref} ${from}`;
      return from === undefined ? `create ${ref} ${to}` : `update ${ref} ${to} ${from}`;
    });
    if (lines.length === 0) return;
    const done = this.#run(["update-ref", "--stdin"], `${lines.join("\n")}\n`);
    if (!done) throw new BridgeError("git_history_unavailable");
  }
}

/** Lines with a hash and a full name. */
export function readRefs(listed: string): Record<string, string> {
  const refs: Record<string, string> = {};
  for (const line of listed.split("\n")) {
    const [, commit = "", ref = ""] =
      /^([0-9a-f]{40,64}) (refs\/(?:heads|tags)\/.+)$/.exec(line) ?? [];
    if (ref) refs[ref] = commit;
  }
  return refs;
}

/** The same for two repositories that have the same branches and tags and stand at the same place. */
export function historyIdentity({ refs, branch, head }: History): string {
  const sorted = Object.entries(refs).toSorted(([a], [b]) => (a < b ? -1 : 1));
  return sha256(JSON.stringify([branch, head, sorted]));
}
