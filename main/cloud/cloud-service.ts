import type { CloudServiceAddresses } from "@zundra/protocol/page-api/groups/workspace-cloud";
import { settings, testSettings } from "@zundra/protocol/settings";
import { isLoopbackUrl } from "../network/loopback.ts";
import type { ProgramEnvironment } from "../start-up/environment.ts";

type Environment = Pick<ProgramEnvironment, "cloudUrl" | "testAddresses">;

/** Where the cloud service answers that this program works with. Nothing where none is configured. */
export function cloudServiceOf(environment: Environment): CloudServiceAddresses | undefined {
  const { cloudUrl, testAddresses } = environment;
  const { cloud, web } = testAddresses.blobs ? testSettings : settings;
  const origin = usableOrigin(cloudUrl ?? cloud.apiOrigin);
  if (!origin) return undefined;
  const { blobHostSuffix, previewOrigin, previewSandboxOrigin } = cloud;
  const streamOrigin = (!cloudUrl && usableOrigin(cloud.streamOrigin)) || origin;
  const { calendarHost } = web;
  return {
    origin,
    streamOrigin,
    blobHostSuffix,
    previewOrigin,
    previewSandboxOrigin,
    calendarHost,
  };
}

/** The account's token goes there, so nobody on the way may read along. */
function usableOrigin(address: string): string | undefined {
  if (!URL.canParse(address)) return undefined;
  const url = new URL(address);
  const isPrivate = url.protocol === "https:" || (url.protocol === "http:" && isLoopbackUrl(url));
  return isPrivate ? url.origin : undefined;
}
