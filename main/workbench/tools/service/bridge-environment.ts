import { legacyZundra } from "@zundra/protocol/engine-identity";

export const endpointVariable = "ZUNDRA_MEDIA_ENDPOINT";
export const tokenVariable = "ZUNDRA_MEDIA_TOKEN";

/** What could pay, or lead the bridge's requests elsewhere. */
const emptied = [
  "GEMINI_API_KEY",
  "GOOGLE_API_KEY",
  "OPENAI_API_KEY",
  "ANTHROPIC_API_KEY",
  "ANTHROPIC_AUTH_TOKEN",
  "CLAUDE_CODE_OAUTH_TOKEN",
  "GOOGLE_APPLICATION_CREDENTIALS",
  "ZUNDRA_KEY",
  legacyZundra.keyEnv,
  "HTTP_PROXY",
  "HTTPS_PROXY",
  "ALL_PROXY",
  "http_proxy",
  "https_proxy",
  "all_proxy",
  "NODE_OPTIONS",
];

const secretName = /key|token|auth|credential|secret|password/i;
const ordinaryName = /^[A-Za-z_]\w*$/;

/**
 * What is laid over the agent's environment where it starts the bridge: the token of the turn's lease is the
 * only secret in it.
 */
export function mediaMcpEnvironment(
  endpoint: string,
  token: string,
  environment: NodeJS.ProcessEnv = process.env,
): Record<string, string> {
  const secrets = Object.keys(environment).filter(
    (name) => secretName.test(name) && ordinaryName.test(name),
  );
  return {
    ...Object.fromEntries([...emptied, ...secrets].map((name) => [name, ""])),
    [endpointVariable]: endpoint,
    [tokenVariable]: token,
    NO_PROXY: "127.0.0.1,localhost,::1",
    no_proxy: "127.0.0.1,localhost,::1",
  };
}

/** Leaves a bridge nothing but its own token, whatever the agent gave it. */
export function scrubMediaChildEnvironment(environment: NodeJS.ProcessEnv = process.env): void {
  for (const name of Object.keys(environment)) {
    if (name !== tokenVariable && secretName.test(name)) delete environment[name];
  }
}
