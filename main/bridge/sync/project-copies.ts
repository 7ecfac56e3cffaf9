import { existsSync, readdirSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { normalizeGitRemoteUrl } from "@zundra/protocol/git-remote";
import type { LocalCopy } from "@zundra/protocol/records/device-bridge";
import { run } from "@zundra/system/run";
import * as z from "zod/mini";
import { inBackground } from "../../in-background.ts";
import { agentChildEnvironment } from "../../workbench/agent-environment.ts";
import { gitProgram } from "../../workbench/git/git-program.ts";
import type { BridgeConnection } from "../connection.ts";
import { type BridgeContext, BridgeError, type MountRecord } from "../context.ts";
import { authorizeMount, isInPlace } from "../mount-admission.ts";
import type { Mounts } from "../mounts.ts";
import { workspaceIdPattern } from "../registry.ts";
import type { CloudFolders } from "./cloud-folders.ts";

const gitMs = 30_000;
const gitBytes = 1024 * 1024;

const bootstrapSchema = z.object({
  projects: z.array(
    z.object({
      id: z.string(),
      storageMode: z.nullish(z.string()),
      defaultWorkspaceId: z.nullish(z.string()),
      remoteUrl: z.nullish(z.string()),
      repoFingerprint: z.nullish(z.string()),
    }),
  ),
});

export interface ProjectCopiesOptions {
  context: BridgeContext;
  mounts: Mounts;
  connection: BridgeConnection;
  folders: CloudFolders;
}

/** Projects of the cloud on this computer: as a new folder, or in a copy of their repository that is here already. */
export class ProjectCopies {
  readonly #options: ProjectCopiesOptions;

  /** Where folders are noted that aren't whole yet. */
  readonly #unfinished: string;

  constructor(options: ProjectCopiesOptions) {
    this.#options = options;
    this.#unfinished = join(options.context.folder, "checkouts");
    inBackground(removeUnfinished(this.#unfinished));
  }

  async linkGit(projectId: string, folder: string): Promise<LocalCopy> {
    const { context, mounts, connection, folders } = this.#options;
    const { projects } = bootstrapSchema.parse(await context.api("/v1/workspace/bootstrap"));
    const project = projects.find(({ id }) => id === projectId);
    const { storageMode, defaultWorkspaceId: id, remoteUrl, repoFingerprint } = project ?? {};
    if (storageMode !== "git" || !id || !remoteUrl || !workspaceIdPattern.test(id)) {
      throw new BridgeError("git_project_required");
    }
    const grant = authorizeMount(folder);
    if (grant.cloudAllowed === false) throw new BridgeError("protected_directory");
    const wanted = normalizeGitRemoteUrl(remoteUrl);
    const origin = normalizeGitRemoteUrl(await originOf(grant.root));
    if (wanted === undefined || origin !== wanted) throw new BridgeError("git_remote_mismatch");

    const known = mounts.records.find(
      (record) => record.identity === grant.identity || record.id === id,
    );
    if (known) {
      const isLinked = known.identity === grant.identity && known.id === id;
      if (!isLinked) throw new BridgeError("folder_already_linked");
      await mounts.resolve(grant.root);
      await folders.run(id);
      return { path: grant.root, workspaceId: id };
    }
    await folders.orderOnce("link", {
      ...folders.placesFor(id),
      mount: { ...grant, policy: "cloud" },
    });
    if (!isInPlace(grant)) throw new BridgeError("mount_disconnected");
    const mount = mounts.replace({
      ...grant,
      policy: "cloud",
      id,
      projectId,
      base: null,
      remoteUrl,
      ...(repoFingerprint && { repoFingerprint }),
    });
    await connection.ensure(mount);
    await folders.run(id);
    return { path: grant.root, workspaceId: id };
  }

  async checkout(
    workspaceId: string,
    parent: string,
    name: string,
    projectId?: string | null,
  ): Promise<LocalCopy> {
    const { mounts, connection, folders } = this.#options;
    const isSound = workspaceIdPattern.test(workspaceId) && name !== "" && basename(name) === name;
    if (!isSound) throw new BridgeError("scope");
    const known = mounts.records.find(({ id }) => id === workspaceId);
    // One that was deleted here can be had again.
    if (known && existsSync(known.root)) {
      await mounts.resolve(known.root);
      return { path: known.root, workspaceId };
    }
    const { root, identity, base } = await folders.orderOnce("checkout", {
      ...folders.placesFor(workspaceId),
      parent: authorizeMount(parent),
      name,
      checkouts: this.#unfinished,
    });
    const record: MountRecord = {
      ...authorizeMount(root),
      identity,
      policy: "cloud",
      id: workspaceId,
      base,
      ...(projectId && { projectId }),
    };
    await connection.ensure(mounts.replace(record));
    await folders.run(workspaceId);
    return { path: root, workspaceId };
  }
}

/** What a killed program has left may hold secrets. Where a disk is missing, a later start removes it. */
async function removeUnfinished(notes: string): Promise<void> {
  if (!existsSync(notes)) return;
  for (const name of readdirSync(notes)) {
    const note = join(notes, name);
    const parent = await readFile(note, "utf8");
    if (!existsSync(parent)) continue;
    await rm(join(parent, name), { recursive: true, force: true });
    await rm(note);
  }
}

async function originOf(root: string): Promise<string> {
  const program = gitProgram();
  if (!program) throw new BridgeError("git_remote_mismatch");
  const { code, stdout } = await run(program, ["remote", "get-url", "origin"], {
    cwd: root,
    env: { ...agentChildEnvironment(), GIT_OPTIONAL_LOCKS: "0", GIT_TERMINAL_PROMPT: "0" },
    timeoutMs: gitMs,
    maximumBytes: gitBytes,
  });
  if (code !== 0) throw new BridgeError("git_remote_mismatch");
  return stdout.toString().trim();
}
