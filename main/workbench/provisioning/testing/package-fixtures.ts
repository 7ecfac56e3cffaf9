import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { onTestFinished } from "vitest";
import { codexRuntimeEntrypoint } from "../local-agents.ts";
import pinnedAgents from "../pinned-agents.json";

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "zundra-provisioning-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

export interface PackedEntry {
  path: string;
  content?: string;
  /** As the tar format numbers them: "0" a file, "1" and "2" links, "5" a folder. */
  type?: string;
  /** What the header claims, if not the truth. */
  size?: number;
}

function octal(value: number, digits: number): string {
  return value.toString(8).padStart(digits, "0");
}

export function packageArchive(entries: PackedEntry[]): Buffer {
  const blocks = entries.flatMap(({ path, content = "", type = "0", size }) => {
    const bytes = Buffer.from(content);
    const header = Buffer.alloc(512);
    header.write(path, 0, 100);
    header.write(octal(0o755, 7), 100);
    header.write(octal(size ?? bytes.length, 11), 124);
    header.write("        ", 148);
    header.write(type, 156);
    header.write(
      octal(
        header.reduce((sum, byte) => sum + byte, 0),
        6,
      ),
      148,
    );
    return [header, bytes, Buffer.alloc((512 - (bytes.length % 512)) % 512)];
  });
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(1024)]));
}

export interface Answer {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array;
  /** The connection breaks after the body instead of ending. */
  breaks?: boolean;
  /** Where redirects led. */
  url?: string;
}

/** Stands in for the server of an archive. `change` spoils the answer to each request. */
export class ArchiveHost {
  readonly requests: (string | undefined)[] = [];
  readonly #archive: Buffer;
  readonly #change: (answer: Answer, request: number) => Answer;

  constructor(
    archive: Buffer,
    change: (answer: Answer, request: number) => Answer = (answer) => answer,
  ) {
    this.#archive = archive;
    this.#change = change;
  }

  readonly fetch: typeof fetch = async (_address, init) => {
    const range = new Headers(init?.headers).get("range") ?? undefined;
    this.requests.push(range);
    const answer = this.#change(this.#answer(range), this.requests.length);
    const body = new ReadableStream<Uint8Array>({
      start(controller) {
        if (answer.body.length > 0) controller.enqueue(answer.body);
        if (!answer.breaks) controller.close();
      },
      pull(controller) {
        if (answer.breaks) controller.error(new TypeError("terminated"));
      },
    });
    const response = new Response(body, answer);
    if (answer.url) Object.defineProperty(response, "url", { value: answer.url });
    return response;
  };

  #answer(range: string | undefined): Answer {
    const total = this.#archive.length;
    if (!range) {
      return { status: 200, headers: { "content-length": `${total}` }, body: this.#archive };
    }
    const [start = 0, end = 0] = range.replace("bytes=", "").split("-").map(Number);
    return {
      status: 206,
      headers: { "content-range": `bytes ${start}-${end}/${total}` },
      body: this.#archive.subarray(start, end + 1),
    };
  }
}

export function integrityOf(archive: Buffer): string {
  return `sha512-${createHash("sha512").update(archive).digest("base64")}`;
}

/** What a package of the pinned Codex holds, cut down to a tool that only knows its version. */
export function codexEntries(): PackedEntry[] {
  const { version } = pinnedAgents.codex;
  const packageVersion = `${version}-${process.platform}-${process.arch}`;
  const description = JSON.stringify({ name: "@openai/codex", version: packageVersion });
  return [
    { path: "package/package.json", content: description },
    {
      path: `package/${codexRuntimeEntrypoint()}`,
      content: `#!/bin/sh\necho codex-cli ${version}\n`,
    },
  ];
}

/** The folder of installation manifests that a build would have made for this Codex archive. */
export function resourcesFor(archive: Buffer, changes: Record<string, unknown> = {}): string {
  const resources = join(temporaryFolder(), "resources", "runtime-install");
  const { version } = pinnedAgents.codex;
  const { platform, arch } = process;
  const manifest = {
    format: 1,
    version,
    packageName: "@openai/codex",
    packageVersion: `${version}-${platform}-${arch}`,
    entrypoint: codexRuntimeEntrypoint(),
    platform,
    arch,
    url: "https://registry.npmjs.org/@openai/codex/-/codex.tgz",
    integrity: integrityOf(archive),
    downloadBytes: archive.length,
    ...changes,
  };
  mkdirSync(resources, { recursive: true });
  writeFileSync(join(resources, "codex.json"), JSON.stringify(manifest));
  return resources;
}
