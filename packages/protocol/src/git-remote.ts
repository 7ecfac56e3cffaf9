import { parseAddress } from "./addresses.ts";

/** `git@host:path`, with or without the user. A single letter is a Windows drive. */
const shortForm = /^(?:[^@/\s]+@)?([\w.-]{2,}):(?!\/\/)(.+)$/;

/**
 * "host/path" for the address of a repository on a server: the same for one repository, whichever way leads
 * to it, and without names and passwords. Nothing for folders on this computer.
 */
export function normalizeGitRemoteUrl(remote: string): string | undefined {
  const text = remote.trim();
  const [, host, path] = shortForm.exec(text) ?? [];
  return host && path ? join(host, path) : fromAddress(text);
}

function fromAddress(text: string): string | undefined {
  const url = parseAddress(text);
  if (!url || !/^(?:https?|ssh|git|git\+ssh):$/.test(url.protocol)) return undefined;
  // The port of another protocol says nothing about the repository.
  return join(url.protocol.startsWith("http") ? url.host : url.hostname, url.pathname);
}

function join(host: string, path: string): string | undefined {
  const name = path.replace(/^\/+|\/+$/g, "").replace(/\.git$/, "");
  const isSound = host !== "" && /^[^\s?#\\]+$/.test(name) && !/(?:^|\/)\.{0,2}(?:\/|$)/.test(name);
  return isSound ? `${host.toLowerCase()}/${name}` : undefined;
}
