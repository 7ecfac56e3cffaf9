import { generateKeyPairSync } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { createServer } from "node:https";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { makeCertificate } from "../certificate.ts";

interface Release {
  version: string;
  /** The key that signs, as PEM; the host's own where none is named. */
  key?: string;
  /** Of a hundred computers. */
  rollout?: number;
}

/** What goes wrong with the answers for paths that end so. */
export interface BadLuck {
  /** Sends other bytes than were published. */
  change?: (bytes: Buffer) => Buffer;
  /** Sends the whole file where a part is asked for. */
  ignoresRanges?: boolean;
  /** Answers only when this is done. */
  hold?: Promise<unknown>;
  /** Breaks the line in the middle of the file. */
  breaksOff?: boolean;
}

export interface ReleaseHost {
  /** What programs under test are told, as JSON, in `ZUNDRA_TEST_RELEASES`. */
  releases: { origin: string; key: string };
  /** A file that programs under test name in `NODE_EXTRA_CA_CERTS`. */
  certificateFile: string;
  /** What was fetched, in its order: `GET /ui/stable/ui-manifest.json`, with ` bytes=0-99` behind it for a part. */
  requests: string[];
  /** How many bytes of files were sent. */
  sent: () => number;
  /** Signs the pages of a folder and offers them. */
  publish: (folder: string, release: Release) => Promise<void>;
  /** Holds until it is called again; without bad luck all is well. */
  spoil: (ending: string, luck?: BadLuck) => void;
  close: () => Promise<void>;
}

/** Offers newer pages as the maker's own host does: files behind HTTPS, and nothing else. */
export async function startReleaseHost(): Promise<ReleaseHost> {
  const home = mkdtempSync(join(tmpdir(), "zundra-releases-"));
  const { key, certificate } = makeCertificate("localhost");
  const certificateFile = join(home, "certificate.pem");
  writeFileSync(certificateFile, certificate);
  const maker = generateKeyPairSync("ed25519");
  const ownKey = maker.privateKey.export({ type: "pkcs8", format: "pem" }).toString();

  const published = join(home, "published");
  const requests: string[] = [];
  const spoiled = new Map<string, BadLuck>();
  let sent = 0;
  const server = createServer({ key, cert: certificate }, (request, response) => {
    const { method, url, headers } = request;
    requests.push([method, url, headers.range].filter(Boolean).join(" "));
    const luck = [...spoiled].find(([ending]) => url!.endsWith(ending))?.[1] ?? {};
    void answer(request, response, published, luck).then((size) => (sent += size));
  });
  const origin = `https://localhost:${await listenOnLoopback(server)}`;

  return {
    releases: {
      origin,
      key: maker.publicKey.export({ type: "spki", format: "pem" }).toString(),
    },
    certificateFile,
    requests,
    sent: () => sent,
    async publish(folder, release) {
      // Named only here, or every type check would read the build.
      const script = "../../../scripts/publish-pages.mjs";
      const { publishPages } = (await import(script)) as {
        publishPages: (options: object) => Promise<void>;
      };
      await publishPages({ folder, out: published, origin, key: ownKey, ...release });
    },
    spoil: (ending, luck) => {
      if (luck) spoiled.set(ending, luck);
      else spoiled.delete(ending);
    },
    async close() {
      await closeServer(server);
      rmSync(home, { recursive: true, force: true });
    },
  };
}

/** Resolves with how many bytes were sent. */
async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  folder: string,
  luck: BadLuck,
): Promise<number> {
  await luck.hold;
  const bytes = request.method === "GET" && readPublished(folder, request.url!);
  if (!bytes) {
    response.writeHead(404).end();
    return 0;
  }
  const content = luck.change?.(bytes) ?? bytes;
  const range = luck.ignoresRanges ? undefined : request.headers.range;
  const part = range === undefined ? { from: 0, to: content.length - 1 } : partOf(range, content);
  if (!part) {
    response.writeHead(416, { "content-range": `bytes */${content.length}` }).end();
    return 0;
  }
  const body = content.subarray(part.from, part.to + 1);
  response.writeHead(range === undefined ? 200 : 206, {
    "content-length": body.length,
    ...(range !== undefined && {
      "content-range": `bytes ${part.from}-${part.to}/${content.length}`,
    }),
  });
  if (luck.breaksOff) {
    const half = body.subarray(0, body.length >> 1);
    response.write(half, () => response.destroy());
    return half.length;
  }
  response.end(body);
  return body.length;
}

function readPublished(folder: string, path: string): Buffer | undefined {
  // Nothing but files of the one folder, by their exact names.
  if (!/^\/ui\/[\w-]+\/[\w-][\w.-]*$/.test(path)) return undefined;
  try {
    return readFileSync(join(folder, path));
  } catch {
    return undefined;
  }
}

function partOf(range: string, { length }: Buffer): { from: number; to: number } | undefined {
  const [, from, to] = /^bytes=(\d+)-(\d+)$/.exec(range) ?? [];
  if (!to || Number(from) > Number(to) || Number(from) >= length) return undefined;
  return { from: Number(from), to: Math.min(Number(to), length - 1) };
}
