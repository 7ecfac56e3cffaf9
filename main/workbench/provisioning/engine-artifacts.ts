import { runtimeCompatibilityFor } from "@zundra/gateway/compatibility";
import { settings } from "@zundra/protocol/settings";
import { desktopPlatformFor } from "../../platform/desktop-platform.ts";
// Each release fills in the sizes and digests of its official builds. While they are missing there is
// no engine: nothing is fetched, and no file on this computer is taken for one.
import officialBuilds from "./engine-artifacts.json";

export const ZUNDRA_ACP_VERSION = "1.5.9";

/** What an official executable of the engine looks like. */
export interface EngineBuild {
  version: string;
  executableSize: number;
  executableSha256: string;
}

/** The archive of the pinned build for one system. */
export interface EngineArtifact extends EngineBuild {
  /** Empty while no release host is set: nothing can be fetched then. */
  url: string;
  encoding: "br";
  compressedSize: number;
  compressedSha256: string;
  archiveSha512: string;
  entrypoint: string;
}

/** The pinned build by platform and processor, such as "darwin-arm64". */
export const ZUNDRA_ACP_ARTIFACTS: Readonly<Record<string, EngineArtifact>> = Object.fromEntries(
  Object.entries(officialBuilds.pinned).map(([target, build]) => [
    target,
    {
      ...build,
      version: ZUNDRA_ACP_VERSION,
      encoding: "br",
      url: archiveAddress(target, build.compressedSha256, build.entrypoint),
    },
  ]),
);

function archiveAddress(target: string, sha256: string, entrypoint: string): string {
  const { host } = settings.releases;
  const path = ["runtimes/zundra-acp", ZUNDRA_ACP_VERSION, target, sha256, `${entrypoint}.br`];
  return host && `https://${host}/${path.join("/")}`;
}

export const ZUNDRA_ACP_ARTIFACT = ZUNDRA_ACP_ARTIFACTS["darwin-arm64"] as EngineArtifact;

function isReleased({ executableSha256 }: EngineBuild): boolean {
  return executableSha256 !== "";
}

export function engineTarget(): string {
  return `${process.platform}-${process.arch}`;
}

/** Official builds that a user may have installed and that serve as well as the pinned one. */
export function localArtifacts(): EngineBuild[] {
  const builds: Record<string, EngineBuild[]> = officialBuilds.local;
  return (builds[engineTarget()] ?? []).filter(
    (build) =>
      isReleased(build) && runtimeCompatibilityFor("antigravity-cli-acp", build.version).allowed,
  );
}

/** Whether there is an engine for this system at all. */
export function zundraAcpDeliverySupportedPlatform(
  artifact = ZUNDRA_ACP_ARTIFACTS[engineTarget()],
): boolean {
  return (
    engineTarget() in ZUNDRA_ACP_ARTIFACTS &&
    artifact !== undefined &&
    isReleased(artifact) &&
    runtimeCompatibilityFor("antigravity-cli-acp", artifact.version).allowed
  );
}

/** Whether the engine can also use the user's own Google subscription from this computer. */
export function zundraAcpSupportedPlatform(): boolean {
  return (
    zundraAcpDeliverySupportedPlatform() &&
    desktopPlatformFor(process.platform).localGoogleSubscriptionSupported
  );
}
