import { readFile, realpath } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { extname, isAbsolute, join } from "node:path";
import type { Settings } from "@zundra/protocol/settings";
import { isInside } from "../../files/inside.ts";
import { answerJson } from "./sign-in-answers.ts";

const contentTypes: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript",
  ".css": "text/css",
  ".svg": "image/svg+xml",
  ".woff2": "font/woff2",
  ".png": "image/png",
};

/** Answers with a file of the sign-in page's folder, and with none from anywhere else. */
export async function answerPageFile(
  response: ServerResponse,
  folder: string,
  name: string,
  contentPolicy: string,
): Promise<void> {
  const leadsElsewhere = name.includes("..") || name.includes("\\") || isAbsolute(name);
  const root = await realpath(folder);
  const file = leadsElsewhere ? root : await realpath(join(root, name));
  if (!isInside(root, file)) {
    answerJson(response, 403, { error: "Invalid path" });
    return;
  }
  const bytes = await readFile(file);
  response.writeHead(200, {
    "Content-Type": contentTypes[extname(file)] ?? "application/octet-stream",
    "Content-Security-Policy": contentPolicy,
    "Cross-Origin-Opener-Policy": "same-origin-allow-popups",
  });
  response.end(bytes);
}

/** What the page may load and reach: itself, and what its client for the identity platform needs. */
export function pagePolicy({ identity }: Pick<Settings, "identity">): string {
  const { clientScriptOrigin, clientApiOrigin, toolkitOrigin, tokenOrigin } = identity;
  return [
    "default-src 'none'",
    `script-src 'self' ${clientScriptOrigin}`,
    "style-src 'self'",
    "img-src 'self' data:",
    "font-src 'self'",
    `connect-src 'self' ${toolkitOrigin} ${tokenOrigin} ${clientApiOrigin}`,
    `frame-src https://${identity.webAuthDomain}`,
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join("; ");
}
