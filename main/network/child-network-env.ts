import { accessSync, constants, statSync, type Stats } from "node:fs";
import {
  isLoopbackEndpointReachable,
  parseLoopbackProxyEndpoint,
  type LoopbackEndpoint,
} from "./loopback.ts";

export type Environment = Record<string, string | undefined>;
export type Probe = (endpoint: LoopbackEndpoint) => Promise<boolean>;

/** What a long-lived child was started with, to tell later whether it still holds. */
export interface NetworkEnvSnapshot {
  caFiles: string[];
  caDirs: string[];
  loopbackProxies: LoopbackEndpoint[];
  /** Names of the variables that were taken out. */
  removed: string[];
}

const caFileVariables = new Set([
  "ssl_cert_file",
  "codex_ca_certificate",
  "node_extra_ca_certs",
  "curl_ca_bundle",
  "requests_ca_bundle",
  "aws_ca_bundle",
  "git_ssl_cainfo",
  "grpc_default_ssl_roots_file_path",
  "pip_cert",
  "npm_config_cafile",
]);
const caFolderVariables = new Set(["ssl_cert_dir"]);
const proxyVariables = new Set(["https_proxy", "http_proxy", "all_proxy"]);

export function isUsableCaFile(path: string): boolean {
  return isReadable(path, (status) => status.isFile() && status.size > 0);
}

export function isUsableCaDirectory(path: string): boolean {
  return isReadable(path, (status) => status.isDirectory());
}

function isReadable(path: string, test: (status: Stats) => boolean): boolean {
  const trimmed = path.trim();
  try {
    accessSync(trimmed, constants.R_OK);
    return test(statSync(trimmed));
  } catch {
    return false;
  }
}

/**
 * Takes out the variables that name certificates which can't be read: a child would refuse every
 * secure connection because of them.
 */
export function sanitizeCaCertificateEnv(
  environment: Environment,
): Omit<NetworkEnvSnapshot, "loopbackProxies"> {
  const caFiles = new Set<string>();
  const caDirs = new Set<string>();
  const removed: string[] = [];
  for (const [name, value] of variablesIn(environment, caFileVariables, caFolderVariables)) {
    const namesFile = isIn(caFileVariables, name);
    if (namesFile ? isUsableCaFile(value) : isUsableCaDirectory(value)) {
      (namesFile ? caFiles : caDirs).add(value.trim());
    } else {
      delete environment[name];
      removed.push(name);
    }
  }
  return { caFiles: [...caFiles], caDirs: [...caDirs], removed };
}

/**
 * Makes a child's environment fit to go online: takes out unusable certificates, blank proxies and
 * proxies on this computer that don't answer. Proxies elsewhere are never asked.
 */
export async function sanitizeChildNetworkEnv(
  environment: Environment,
  { probe = isLoopbackEndpointReachable }: { probe?: Probe } = {},
): Promise<NetworkEnvSnapshot> {
  const { caFiles, caDirs, removed } = sanitizeCaCertificateEnv(environment);
  const remove = (name: string) => {
    delete environment[name];
    removed.push(name);
  };

  const endpoints = new Map<string, LoopbackEndpoint>();
  const keyOfVariable = new Map<string, string>();
  for (const [name, value] of variablesIn(environment, proxyVariables)) {
    const endpoint = parseLoopbackProxyEndpoint(value);
    if (value.trim() === "") {
      remove(name);
    } else if (endpoint) {
      const key = `${endpoint.host} ${endpoint.port}`;
      endpoints.set(key, endpoint);
      keyOfVariable.set(name, key);
    }
  }
  const alive = new Set<string>();
  await Promise.all(
    [...endpoints].map(async ([key, endpoint]) => {
      if (await probe(endpoint)) alive.add(key);
    }),
  );
  for (const [name, key] of keyOfVariable) if (!alive.has(key)) remove(name);
  const loopbackProxies = [...endpoints]
    .filter(([key]) => alive.has(key))
    .map(([, value]) => value);
  return { caFiles, caDirs, loopbackProxies, removed };
}

/** Whether a child started with `snapshot` should be started anew to get online again. */
export async function isNetworkEnvSnapshotStale(
  snapshot: NetworkEnvSnapshot | null,
  { probe = isLoopbackEndpointReachable }: { probe?: Probe } = {},
): Promise<boolean> {
  if (!snapshot) return false;
  if (!snapshot.caFiles.every(isUsableCaFile)) return true;
  if (!snapshot.caDirs.every(isUsableCaDirectory)) return true;
  const answers = await Promise.all(snapshot.loopbackProxies.map((endpoint) => probe(endpoint)));
  return answers.includes(false);
}

/**
 * Proxy variables for one rule as proxy scripts write it, such as "PROXY host:8080; DIRECT". Only its
 * first choice counts, since a variable can't hold a second one.
 */
export function proxyEnvFromRule(rule: string): Record<string, string> {
  const [kind = "", endpoint = ""] = (rule.split(";")[0] ?? "").trim().split(/\s+/);
  const scheme = { PROXY: "http", HTTPS: "https" }[kind.toUpperCase()];
  if (!scheme || !/^(?:[\w.-]+|\[[\da-f:]+\]):\d{1,5}$/i.test(endpoint)) return {};
  const address = `${scheme}://${endpoint}`;
  return {
    HTTP_PROXY: address,
    HTTPS_PROXY: address,
    http_proxy: address,
    https_proxy: address,
  };
}

/**
 * What to add to an agent's environment so that it uses the system's proxy. Nothing when the user has
 * set proxy variables that work: the agent inherits those.
 */
export async function resolveEngineProxyEnv(
  base: Environment,
  resolveRule: () => Promise<string>,
  options: { probe?: Probe } = {},
): Promise<Record<string, string>> {
  const explicit = Object.fromEntries(variablesIn(base, proxyVariables));
  await sanitizeChildNetworkEnv(explicit, options);
  if (Object.keys(explicit).length > 0) return {};
  try {
    return proxyEnvFromRule(await resolveRule());
  } catch {
    return {};
  }
}

function variablesIn(environment: Environment, ...sets: Set<string>[]): [string, string][] {
  return Object.entries(environment).filter(
    (entry): entry is [string, string] =>
      entry[1] !== undefined && sets.some((set) => isIn(set, entry[0])),
  );
}

function isIn(set: Set<string>, name: string): boolean {
  return set.has(name.toLowerCase());
}
