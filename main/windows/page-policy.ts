import type { CloudServiceAddresses } from "@zundra/protocol/page-api/groups/workspace-cloud";

/**
 * What the program's pages may load and reach. Only the stream of cloud chats and the store of their
 * files are reached by pages themselves; everything else goes through the main process.
 */
export function pagePolicy(cloud?: CloudServiceAddresses): string {
  const reached = cloud
    ? [
        cloud.streamOrigin.replace(/^http/, "ws"),
        ...(cloud.blobHostSuffix ? [`https://*${cloud.blobHostSuffix}`] : []),
      ]
    : [];
  return [
    "default-src 'none'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "style-src 'self'",
    "font-src 'self'",
    "img-src 'self' data: blob: https: http:",
    "media-src 'self' data: blob: https: http:",
    "worker-src 'self' blob:",
    ["connect-src 'self' data: blob:", ...reached].join(" "),
    "frame-src 'self' blob: https: http:",
  ].join("; ");
}
