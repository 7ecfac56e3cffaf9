/** The first installed browser that can show our windows. */
export function installedBrowser(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
): string | undefined;
