import { readFileSync, realpathSync } from "node:fs";
import { join } from "node:path";
import { compareContracts, readProtocolContract } from "@zundra/gateway/codex-contract";
import type { ProtocolContract } from "@zundra/gateway/codex-contract";
import { BUNDLED_CODEX_PROFILE, BUNDLED_CODEX_VERSION } from "@zundra/gateway/compatibility";
import {
  CODEX_APP_BINARIES,
  fileIdentity,
  readBinaryVersion,
  runProbe,
} from "@zundra/gateway/executables";
import { settings } from "@zundra/protocol/settings";
import { run } from "@zundra/system/run";
import { checkOnce } from "./passed-check.ts";
import { inProbeFolder } from "./probe-folder.ts";
import type { StartupCheck } from "./startup-check.ts";

/** What the qualification needs to know of Codex tools; a test hands in another. */
export const codexGateway = {
  BUNDLED_CODEX_VERSION,
  BUNDLED_CODEX_PROFILE,
  CODEX_APP_BINARIES,
  fileIdentity,
  readBinaryVersion,
  runProbe,
  readProtocolContract,
  compareContracts,
  verifyInstalledSignature,
};
export type CodexGateway = typeof codexGateway;

export interface CodexQualification {
  /** Of the very file that was qualified. */
  identity: string;
  version: string;
  profileId: string;
}

export interface QualificationRequest {
  executable: string;
  /** Whether the user installed it; it must then be signed by its publisher. */
  installed: boolean;
  gateway: CodexGateway;
  /** Remembers which executable has passed. */
  root: string;
  /** The folder with the protocol that the program was written for. */
  resources: string;
  signal: AbortSignal;
  /** Starts the tool as a chat would; fails when that doesn't work. */
  startupCheck: StartupCheck;
  onVersion: (version: string) => void;
}

/** Proves that the program can work with a Codex executable: version, protocol and a real start. */
export async function qualifyCodex(request: QualificationRequest): Promise<CodexQualification> {
  const { executable, gateway, signal } = request;
  const identity = gateway.fileIdentity(executable);
  if (request.installed) await gateway.verifyInstalledSignature(executable, signal);
  const version = await gateway.readBinaryVersion(executable, signal);
  request.onVersion(version);
  signal.throwIfAborted();
  if (version !== gateway.BUNDLED_CODEX_VERSION) {
    throw new Error(`Local Codex ${version} has no verified workbench adapter.`);
  }
  await checkOnce(request.root, executable, protocolIn(request.resources), async () => {
    const hasSameProtocol = await inProbeFolder("zundra-core-probe-", (folder) =>
      speaksOurProtocol(request, version, folder),
    );
    if (!hasSameProtocol || gateway.fileIdentity(executable) !== identity) {
      throw new Error("The Codex protocol or binary changed during verification.");
    }
    await request.startupCheck(executable, signal);
  });
  if (gateway.fileIdentity(executable) !== identity) {
    throw new Error("The engine changed during startup verification.");
  }
  return { identity, version, profileId: gateway.BUNDLED_CODEX_PROFILE };
}

const protocolIn = (resources: string) => join(resources, "codex-protocol.json");

async function speaksOurProtocol(
  { executable, gateway, resources, signal }: QualificationRequest,
  version: string,
  folder: string,
): Promise<boolean> {
  const schema = join(folder, "schema");
  await gateway.runProbe(
    executable,
    ["app-server", "generate-json-schema", "--experimental", "--out", schema],
    { cwd: folder, timeout: 30_000, signal },
  );
  signal.throwIfAborted();
  const baseline = JSON.parse(readFileSync(protocolIn(resources), "utf8")) as ProtocolContract;
  const { requiresReview, liveQualificationRequired } = gateway.compareContracts(
    baseline,
    gateway.readProtocolContract(schema, version),
  );
  return !requiresReview && !liveQualificationRequired;
}

/** Fails on macOS when the file isn't signed by the publisher of Codex. */
async function verifyInstalledSignature(executable: string, signal: AbortSignal): Promise<void> {
  if (process.platform !== "darwin") return;
  const publisher = `certificate leaf[subject.OU] = "${settings.agents.codexTeamId}"`;
  const requirement = `-R=anchor apple generic and ${publisher}`;
  const failure = "The installed Codex executable failed signature verification.";
  const { code } = await run(
    "/usr/bin/codesign",
    ["--verify", "--strict", requirement, realpathSync(executable)],
    { env: {}, timeoutMs: 5000, maximumBytes: 64 * 1024, signal },
  ).catch((cause: unknown) => {
    throw new Error(failure, { cause });
  });
  if (code !== 0) throw new Error(failure);
}
