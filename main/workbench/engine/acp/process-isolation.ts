const isolator = "/usr/bin/sandbox-exec";

const securityServices = [
  "com.apple.SecurityServer",
  "com.apple.securityd",
  "com.apple.securityd.xpc",
  "com.apple.securityd.systemkeychain",
  "com.apple.security.agent",
  "com.apple.security.agent.login",
  "com.apple.authd",
];

/** Keeps the engine, and whatever it starts, away from the passwords of the signed-in user. */
export const ZUNDRA_KEYCHAIN_ISOLATION = [
  "(version 1)",
  "(allow default)",
  '(deny process-exec (literal "/usr/bin/security"))',
  "(deny mach-lookup",
  `${securityServices.map((name) => `  (global-name "${name}")`).join("\n")})`,
].join("\n");

export interface Invocation {
  binary: string;
  args: readonly string[];
}

/** How the engine is started on this system. What has been through here once comes back as it is. */
export function zundraProcessInvocation(
  binary: string,
  args: readonly string[],
  platform: NodeJS.Platform = process.platform,
): Invocation {
  const isIsolated =
    binary === isolator && args[0] === "-p" && args[1] === ZUNDRA_KEYCHAIN_ISOLATION;
  if (platform !== "darwin" || isIsolated) return { binary, args };
  return { binary: isolator, args: ["-p", ZUNDRA_KEYCHAIN_ISOLATION, binary, ...args] };
}
