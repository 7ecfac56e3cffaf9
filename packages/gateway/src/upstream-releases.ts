/** Newer releases of what the local gateways imitate, by name. They imitate nothing yet. */
export async function checkUpstreamReleases(): Promise<Record<string, unknown>> {
  return {};
}
