import { execFileSync, spawn } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer, request } from "node:http";
import { createServer as createSafeServer } from "node:https";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";

/** The tool protocol's own server for tests. Without arguments it speaks over standard input. */
export const everythingServer = join(
  import.meta.dirname,
  "../../../node_modules/@modelcontextprotocol/server-everything/dist/index.js",
);

export interface SafeToolServer {
  url: string;
  /** Who trusts this, trusts the server. */
  certificate: string;
  close: () => Promise<void>;
}

/** The same server behind https, with a certificate of its own. */
export async function startSafeToolServer(): Promise<SafeToolServer> {
  const behind = await freePort();
  const child = spawn(process.execPath, [everythingServer, "streamableHttp"], {
    env: { ...process.env, PORT: String(behind) },
    stdio: ["ignore", "pipe", "pipe"],
  });
  await new Promise<void>((resolve) => {
    const look = (text: Buffer) => text.includes("listening") && resolve();
    child.stdout.on("data", look);
    child.stderr.on("data", look);
  });
  const { key, certificate } = makeCertificate();
  const server = createSafeServer({ key, cert: certificate }, (asked, response) => {
    const { url: path, method, headers } = asked;
    const call = request({ port: behind, path, method, headers, agent: false }, (answer) => {
      response.writeHead(answer.statusCode!, answer.headers);
      answer.pipe(response);
    });
    call.on("error", () => response.destroy());
    asked.pipe(call);
  });
  const port = await listenOnLoopback(server);
  return {
    url: `https://127.0.0.1:${port}/mcp`,
    certificate,
    close: () => {
      child.kill();
      return closeServer(server);
    },
  };
}

async function freePort(): Promise<number> {
  const probe = createServer();
  const port = await listenOnLoopback(probe);
  await closeServer(probe);
  return port;
}

function makeCertificate(): { key: string; certificate: string } {
  const folder = mkdtempSync(join(tmpdir(), "certificate-"));
  const [key, certificate] = [join(folder, "key.pem"), join(folder, "certificate.pem")];
  const names = ["-subj", "/CN=127.0.0.1", "-addext", "subjectAltName=IP:127.0.0.1"];
  const kind = ["req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2"];
  execFileSync("openssl", [...kind, ...names, "-keyout", key, "-out", certificate], {
    stdio: "ignore",
  });
  const made = { key: readFileSync(key, "utf8"), certificate: readFileSync(certificate, "utf8") };
  rmSync(folder, { recursive: true });
  return made;
}
