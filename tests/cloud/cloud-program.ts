import { startWorkspaceService } from "../doubles/workspace-service/workspace-service.ts";

/** Believes a token of the program's own sign-in, which has other tests. */
export async function readIdToken(token: string): Promise<{ uid: string }> {
  const [, payload = ""] = token.split(".");
  const { sub } = JSON.parse(Buffer.from(payload, "base64url").toString()) as { sub: string };
  return { uid: sub };
}

/** The workspace service, and what a real program must be started with to find it. */
export async function startCloud() {
  const service = await startWorkspaceService({ verifyIdToken: readIdToken });
  const environment = {
    ZUNDRA_CLOUD_URL: service.url,
    ZUNDRA_TEST_BLOBS: JSON.stringify(service.blobs),
  };
  return { service, environment };
}
